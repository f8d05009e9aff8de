import type { SandboxSecret, SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import type { SandboxSecretRequest } from "#shared/events/asks.ts";
import { validateSecretName } from "#shared/product/secret-name.ts";
import { Refusal } from "#shared/refusal.ts";
import type { AppsConfig, SecretHints } from "../definition/apps-config.ts";

/** Declines what is wrong with a secret, or with the way that it took. */
export class SandboxSecretRefused extends Refusal {}

/** The secrets that a repository's apps file declares: for all its apps, and for each alone. */
export type DeclaredSecrets = {
  /** Its folder, "." for the root. */
  repo: string;
  secrets: SecretHints;
  apps: { name: string; secrets: SecretHints }[];
};

export function declaredSecrets(
  dir: string | null,
  { secrets, apps }: Pick<AppsConfig, "secrets" | "apps">,
): DeclaredSecrets {
  return { repo: dir ?? ".", secrets, apps: apps.map((app) => ({ name: app.name, secrets: app.secrets })) };
}

/** Whom a saved value belongs to; without an app, to all those of the repository. */
export type SecretOwner = { repo: string; app: string | null; name: string };

/** Who is to receive values: an app with its repository. */
export type SecretReceiver = { name: string; repo: string };

/** Finds where a value for an app is to be kept. `repo` is needed only when there are several repositories. */
export function secretOwner(
  declared: readonly DeclaredSecrets[],
  { app, name, repo }: { app: string; name: string; repo?: string | undefined },
): SecretOwner {
  const verdict = validateSecretName(name);
  if (!verdict.ok) throw new SandboxSecretRefused(verdict.message);
  if (repo === undefined && declared.length !== 1)
    throw new SandboxSecretRefused("Choose the repository this value belongs to.");
  const owner = repo === undefined ? declared[0]! : declared.find((candidate) => candidate.repo === repo);
  if (!owner) throw new SandboxSecretRefused("That repository is not part of this project.");
  if (!owner.apps.some((candidate) => candidate.name === app))
    throw new SandboxSecretRefused(
      declared.length === 1
        ? `This thread's apps.yml does not define app ${app}.`
        : `${owner.repo} does not define app ${app} in this thread. Choose the repository that runs it.`,
    );
  return { repo: owner.repo, app: Object.hasOwn(owner.secrets, name) ? null : app, name };
}

/** Which of several values an app gets: its own before that of all, and among those the thread's before the project's. */
function rankOf({ app, scope }: SavedSecret): number {
  return (app === null ? 0 : 2) + (scope === "thread" ? 1 : 0);
}

/**
 * Those of the saved values that any of the apps receives. They count wherever the apps file declares them now: an older
 * branch may have them in another place.
 */
export function receivedSecrets<Saved extends SavedSecret>(
  apps: readonly SecretReceiver[],
  saved: readonly Saved[],
): Saved[] {
  const inOrder = saved.filter(({ name }) => validateSecretName(name).ok).sort((a, b) => rankOf(a) - rankOf(b));
  const received = apps.flatMap((receiver) => {
    const own = inOrder.filter(({ app, repo }) => repo === receiver.repo && (app === null || app === receiver.name));
    return [...new Map(own.map((secret) => [secret.name, secret])).values()];
  });
  return [...new Set(received)];
}

/** Gives each app the values that are for it. */
export function layerSandboxSecrets(
  apps: readonly SecretReceiver[],
  saved: readonly SandboxSecret[],
): { env: Record<string, Record<string, string>>; notices: string[] } {
  const isShared = ({ name }: SecretReceiver) =>
    new Set(apps.flatMap((app) => (app.name === name ? app.repo : []))).size > 1;
  const env = apps
    .filter((app) => !isShared(app))
    .map((app): [string, Record<string, string>] => {
      const values = receivedSecrets([app], saved);
      return [app.name, Object.fromEntries(values.map(({ name, value }) => [name, value]))];
    });
  const unclear = new Set(apps.filter(isShared).map(({ name }) => name));
  return {
    env: Object.fromEntries(env.filter(([, values]) => Object.keys(values).length > 0)),
    notices: Array.from(
      unclear,
      (name) =>
        `App ${name} is defined in more than one repository, so it received no saved secrets. Rename one app so each app name is unique in this project.`,
    ),
  };
}

/** What a run is told that asked for a secret, once the person has saved its value. */
export function sandboxSecretReceipt({ app, name }: SandboxSecretRequest, scope: SandboxSecret["scope"]): string {
  const reach =
    scope === "project"
      ? "It is saved for this project, so every new thread receives it."
      : "It is saved for this thread only; new threads will not receive it until it is added to the project.";
  return `${name} saved to the ${app} sandbox environment. ${reach} The value was not sent to chat. Restart the app to use it in an already-running process. Never print or read back the value.`;
}
