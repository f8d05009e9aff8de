import type { OperationRequest } from "#ipc/operations.ts";
import type { ReadyEnvironment } from "./environment-client.ts";

export type SecretScope = OperationRequest<"sandboxSecrets.save">["scope"];

/** A secret that an apps file declares, or that was saved without. What its value is, no window ever learns. */
export type EnvironmentSecret = {
  key: string;
  label: string;
  hint: string | null;
  name: string;
  /** Absent for the repository at the root. */
  repo: string | undefined;
  /** Null for one that all apps of the repository share. */
  app: string | null;
  /** An app that gets the value; null while there is none. */
  receiver: string | null;
  /** For whom values are saved; the thread's own wins. */
  saved: SecretScope[];
};

export function environmentSecrets(status: ReadyEnvironment): EnvironmentSecret[] {
  const appsOf = (repo = ".") =>
    status.repositories?.find(({ dir }) => dir === repo)?.apps ?? status.apps.map(({ name }) => name);
  return (status.secrets ?? []).map(({ repo, app, name, hint, projectValue, sandboxValue, unused }) => ({
    key: `${repo ?? "."}:${app ?? ""}:${name}`,
    label: [repo, app, name].filter(Boolean).join(" / "),
    hint,
    name,
    repo,
    app,
    receiver: unused ? null : (app ?? appsOf(repo)[0] ?? null),
    saved: [...(sandboxValue ? (["thread"] as const) : []), ...(projectValue ? (["project"] as const) : [])],
  }));
}
