import { hash } from "node:crypto";
import type { OnePasswordSettings, OnePasswordVault } from "#ipc/onepassword.ts";
import type { BoundRepository, BoundSecrets } from "#sandbox/secrets/bound-secrets.ts";
import { resolveSecretBindings, secretSourcesOf } from "#sandbox/secrets/bound-secrets.ts";
import { matchOnePasswordItem, namesNoItem, onePasswordPayload } from "#sandbox/secrets/one-password-items.ts";
import { Refusal } from "#shared/refusal.ts";
import { inTime } from "#shared/waiting.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import { logToStandardError } from "../base/log.ts";
import type { OnePasswordClient } from "./one-password-client.ts";
import { connectOnePassword } from "./one-password-client.ts";
import type { OnePasswordSettingsStore } from "./one-password-store.ts";

const NOT_CONFIGURED = "1Password is not configured for this project.";
const NO_KEYCHAIN = "The keychain is not reachable from this process, so the 1Password token cannot be used.";
const NOT_CONNECTED = "Could not read this project’s 1Password vaults. Check its connection and access.";

/** Apps that are to start wait for their secrets. */
const RESOLVE_TIMEOUT_MS = 30_000;

export class OnePasswordRefused extends Refusal {}

type OnePasswordOptions = {
  store: OnePasswordSettingsStore;
  /** Has main open a project's token; absent where no main is there to ask. */
  unlock?: KeychainFunctions["unlockOnePasswordToken"];
  connect?: (token: string) => Promise<OnePasswordClient>;
  resolveTimeoutMs?: number;
};

/** The projects' 1Password vaults. A token is open only for the one use that asks for it. */
export class LocalOnePassword {
  readonly #options: OnePasswordOptions;

  constructor(options: OnePasswordOptions) {
    this.#options = options;
  }

  settings(projectId: string): OnePasswordSettings {
    const { ciphertext, vaultId } = this.#options.store.get(projectId);
    return { projectId, onePasswordConfigured: ciphertext !== null, onePasswordVaultId: vaultId };
  }

  /** Changes with the token and the vault that are read from; null while there is none. */
  access(projectId: string): string | null {
    const { ciphertext, vaultId } = this.#options.store.get(projectId);
    return ciphertext === null || vaultId === null ? null : hash("sha256", `${ciphertext}\0${vaultId}`);
  }

  /** Absent keeps what is stored, null clears it. The vault goes with its token. */
  update({
    projectId,
    ...change
  }: {
    projectId: string;
    ciphertext?: string | null | undefined;
    vaultId?: string | null | undefined;
  }): OnePasswordSettings {
    const { store } = this.#options;
    let access = store.get(projectId);
    if (change.ciphertext !== undefined) {
      const ciphertext = change.ciphertext || null;
      access = { ciphertext, vaultId: ciphertext && access.vaultId };
    }
    if (change.vaultId !== undefined) access = { ...access, vaultId: change.vaultId?.trim() || null };
    store.put(projectId, access);
    return this.settings(projectId);
  }

  /** The sealed token, which only main can open. */
  ciphertext(projectId: string): { ciphertext: string } {
    const { ciphertext } = this.#options.store.get(projectId);
    if (ciphertext === null) throw new OnePasswordRefused(NOT_CONFIGURED);
    return { ciphertext };
  }

  /** The vaults that the token can read. */
  async vaults(projectId: string): Promise<OnePasswordVault[]> {
    if (!this.settings(projectId).onePasswordConfigured) return [];
    const client = await this.#connect(projectId);
    const vaults = await answered(client.vaults.list());
    return vaults.map(({ id, title }) => ({ id, title })).sort((a, b) => a.title.localeCompare(b.title));
  }

  /** The variables of the items that the repositories' apps files name. `injected` holds what the sandbox sets. */
  async resolve(
    projectId: string,
    repos: readonly BoundRepository[],
    injected: Readonly<Record<string, string>>,
  ): Promise<BoundSecrets> {
    if (repos.flatMap(secretSourcesOf).length === 0) return {};
    const { store, resolveTimeoutMs = RESOLVE_TIMEOUT_MS } = this.#options;
    const { ciphertext, vaultId } = store.get(projectId);
    if (ciphertext === null || vaultId === null) throw new OnePasswordRefused(NOT_CONFIGURED);
    return inTime(this.#resolve(projectId, vaultId, repos, injected), resolveTimeoutMs, () => {
      throw new OnePasswordRefused("1Password did not answer in time.");
    });
  }

  async #resolve(
    projectId: string,
    vaultId: string,
    repos: readonly BoundRepository[],
    injected: Readonly<Record<string, string>>,
  ): Promise<BoundSecrets> {
    const { items } = await this.#connect(projectId);
    let listed: ReturnType<typeof items.list> | undefined;
    return resolveSecretBindings(repos, injected, async ({ item, as }) => {
      if (namesNoItem(item)) return null;
      listed ??= items.list(vaultId);
      const active = (await answered(listed)).filter(({ state }) => state === "active");
      const { id } = matchOnePasswordItem(item, active);
      return onePasswordPayload(await answered(items.get(vaultId, id)), as);
    });
  }

  async #connect(projectId: string): Promise<OnePasswordClient> {
    const { unlock, connect = connectOnePassword } = this.#options;
    const answer = (await unlock?.(projectId)) ?? { ok: false, reason: NO_KEYCHAIN };
    if (!answer.ok) throw new OnePasswordRefused(answer.reason);
    return answered(connect(answer.token));
  }
}

/** What 1Password answers. Its errors are for developers, and may hold what was sent. */
async function answered<Result>(request: Promise<Result>): Promise<Result> {
  try {
    return await request;
  } catch (error) {
    const { code, name } = error as NodeJS.ErrnoException;
    logToStandardError(`1Password could not be asked: ${code ?? name}`);
    throw new OnePasswordRefused(NOT_CONNECTED);
  }
}
