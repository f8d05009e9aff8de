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

/**
 * The app under which a repository's values of that name are kept, null for all its apps. Saving, showing and launching
 * go by it, so that a declaration that moved leaves no old value in use.
 */
function keeperOf({ secrets }: Pick<DeclaredSecrets, "secrets">, app: string, name: string): string | null {
  return Object.hasOwn(secrets, name) ? null : app;
}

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
  return { repo: owner.repo, app: keeperOf(owner, app, name), name };
}

/** Whether a saved value is for the app. */
function isFor({ repo, app, name }: SecretOwner, receiver: SecretReceiver, declared: readonly DeclaredSecrets[]) {
  if (repo !== receiver.repo) return false;
  const secrets = declared.find((candidate) => candidate.repo === repo)?.secrets ?? {};
  return app === keeperOf({ secrets }, receiver.name, name);
}

/** Those of the saved values that any of the apps receives. A thread's own value stands in for the project's. */
export function receivedSecrets<Saved extends SavedSecret>(
  apps: readonly SecretReceiver[],
  saved: readonly Saved[],
  declared: readonly DeclaredSecrets[],
): Saved[] {
  const inOrder = [...saved].sort((a, b) => Number(a.scope === "thread") - Number(b.scope === "thread"));
  const inForce = new Map(inOrder.map((secret) => [JSON.stringify([secret.repo, secret.app, secret.name]), secret]));
  return Array.from(inForce.values()).filter(
    (secret) => validateSecretName(secret.name).ok && apps.some((app) => isFor(secret, app, declared)),
  );
}

/** Gives each app the values that are for it. */
export function layerSandboxSecrets(
  apps: readonly SecretReceiver[],
  saved: readonly SandboxSecret[],
  declared: readonly DeclaredSecrets[],
): { env: Record<string, Record<string, string>>; notices: string[] } {
  const isShared = ({ name }: SecretReceiver) =>
    new Set(apps.flatMap((app) => (app.name === name ? app.repo : []))).size > 1;
  const env = apps
    .filter((app) => !isShared(app))
    .map((app): [string, Record<string, string>] => {
      const values = receivedSecrets([app], saved, declared);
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
