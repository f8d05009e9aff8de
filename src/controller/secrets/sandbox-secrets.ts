import type { SandboxSecret, SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import type { DeclaredSecrets, SecretReceiver } from "#sandbox/secrets/declared-secrets.ts";
import { layerSandboxSecrets, receivedSecrets, secretOwner } from "#sandbox/secrets/declared-secrets.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import { isSameSecret, type SandboxSecretStore, type SecretKey } from "./sandbox-secret-store.ts";

const NO_KEYCHAIN = "The keychain is not reachable from this process, so saved secrets could not be given to the apps.";

/** A declared secret, and whether it has a value for the project and for the thread. */
export type SecretStatus = {
  /** Null for one that all apps of the repository share. */
  app: string | null;
  name: string;
  hint: string | null;
  projectValue: boolean;
  threadValue: boolean;
  /** Absent for the repository at the root. */
  repo?: string;
};

/** `unused` when none of the thread's apps gets the value. */
export type UndeclaredSecret = SecretStatus & { unused?: true };

/** The values as their apps receive them, by app, and what the person should know of those that have none. */
export type LaunchSecrets = {
  env: Record<string, Record<string, string>>;
  notices: string[];
  /** None could be opened. */
  unread?: true;
  /** Then, the names of those that are saved, by app. */
  saved?: Record<string, string[]>;
};

type SandboxSecretsOptions = {
  store: SandboxSecretStore;
  /** Has main open the sealed values; absent where no main is there to ask. */
  unlock?: KeychainFunctions["unlockSandboxSecrets"];
};

/** The secrets that apps files declare. Their values are open for the launch that asks for them, and never stored. */
export class SandboxSecrets {
  readonly #options: SandboxSecretsOptions;
  readonly store: SandboxSecretStore;

  constructor(options: SandboxSecretsOptions) {
    this.#options = options;
    this.store = options.store;
  }

  /** Tells which declared secrets have values, and never the values. */
  status(projectId: string, threadId: string | null, declared: readonly DeclaredSecrets[]): SecretStatus[] {
    const saved = this.store.saved(projectId, threadId);
    return declared.flatMap(({ repo, secrets, apps }) =>
      [{ name: null, secrets }, ...apps].flatMap(({ name: app, secrets }) =>
        Object.entries(secrets).map(([name, hint]) => {
          const has = (scope: SandboxSecret["scope"]) =>
            saved.some((secret) => isSameSecret(secret, { scope, repo, app, name }));
          const status = { app, name, hint, projectValue: has("project"), threadValue: has("thread") };
          return repo === "." ? status : { ...status, repo };
        }),
      ),
    );
  }

  /** Tells the same of what was saved without being declared, or is so no longer. Apps may get it all the same. */
  undeclared(projectId: string, threadId: string, declared: readonly DeclaredSecrets[]): UndeclaredSecret[] {
    const isDeclared = new Set(this.status(projectId, threadId, declared).map(ownerKey));
    const saved = this.store.saved(projectId, threadId).filter((secret) => !isDeclared.has(ownerKey(secret)));
    const apps = declared.flatMap(({ repo, apps }) => apps.map(({ name }) => ({ name, repo })));
    return Array.from(Map.groupBy(saved, ownerKey))
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([, values]) => {
        const { repo, app, name } = values[0]!;
        const has = (scope: SandboxSecret["scope"]) => values.some((value) => value.scope === scope);
        return {
          ...(repo !== "." && { repo }),
          app,
          name,
          hint: null,
          projectValue: has("project"),
          threadValue: has("thread"),
          ...(receivedSecrets(apps, values).length === 0 && { unused: true }),
        };
      });
  }

  /** Keeps a value that main sealed, for an app of the thread. */
  save(secret: {
    projectId: string;
    threadId: string;
    repo?: string | undefined;
    app: string;
    name: string;
    scope: SandboxSecret["scope"];
    ciphertext: string;
    declared: readonly DeclaredSecrets[];
  }): { repo: string; app: string | null } {
    const { projectId, threadId, scope, ciphertext, declared } = secret;
    const found = secretOwner(declared, secret);
    const isSame = ({ name, repo }: SavedSecret) => name === found.name && repo === found.repo;
    const all = this.store.saved(projectId, threadId).filter(isSame);
    // Another thread may declare it for all apps: what all of them have is replaced for all.
    const isOwn = declared.some(
      ({ repo, apps }) => repo === found.repo && apps.some(({ secrets }) => Object.hasOwn(secrets, found.name)),
    );
    const owner = !isOwn && all.some(({ app }) => app === null) ? { ...found, app: null } : found;
    const saved = owner.app === null ? all : [];
    // An app's own older value would win over the new one for all.
    for (const app of new Set([owner.app, ...saved.map((other) => other.app)])) {
      const key: SecretKey = { ...owner, app, projectId, threadId };
      if (scope === "project") this.store.saveForProject(key, ciphertext);
      else this.store.upsert(key, ciphertext);
    }
    return { repo: owner.repo, app: owner.app };
  }

  /** Opens the values for apps that are about to start. It never fails: apps start without what can't be opened. */
  async forLaunch(projectId: string, threadId: string, apps: readonly SecretReceiver[]): Promise<LaunchSecrets> {
    const saved = this.store.saved(projectId, threadId);
    const received = new Set(receivedSecrets(apps, saved));
    const needed = saved.filter((secret) => received.has(secret));
    if (needed.length === 0) return { env: {}, notices: [] };
    const { unlock } = this.#options;
    const unread = (reason: string): LaunchSecrets => {
      const { env } = layerSandboxSecrets(
        apps,
        needed.map((secret) => ({ ...secret, value: "" })),
      );
      const names = Object.entries(env).map(([app, values]) => [app, Object.keys(values)]);
      return { env: {}, notices: [reason], unread: true, saved: Object.fromEntries(names) };
    };
    if (!unlock) return unread(NO_KEYCHAIN);
    const all = await unlock(projectId, threadId);
    if (all.ok) return layerSandboxSecrets(apps, all.secrets);

    // One that was sealed by another keychain has them all refused, and must not keep the others from the apps.
    const opened: SandboxSecret[] = [];
    const missing: SavedSecret[] = [];
    let failures = 0;
    for (const secret of needed) {
      const answer = failures < MOST_FAILURES ? await unlock(projectId, threadId, secret) : null;
      failures = answer?.ok ? 0 : failures + 1;
      if (answer?.ok) opened.push(...answer.secrets);
      else missing.push(secret);
    }
    if (opened.length === 0) return unread(all.reason);
    const { env, notices } = layerSandboxSecrets(apps, opened);
    return { env, notices: missing.length > 0 ? [notUnlocked(missing), ...notices] : notices };
  }
}

function ownerKey({ repo = ".", app, name }: Pick<SecretStatus, "repo" | "app" | "name">): string {
  return JSON.stringify([repo, app, name]);
}

/**
 * After so many in a row no older one opens either: the keychain is another one since, or the person does not unlock it
 * and would be asked for each.
 */
const MOST_FAILURES = 2;

function notUnlocked(secrets: readonly SavedSecret[]): string {
  const names = secrets.map(({ app, name }) => (app === null ? name : `${name} of ${app}`));
  return `The keychain could not unlock some saved secrets, so the apps started without them: ${names.join(", ")}. Enter them again.`;
}
