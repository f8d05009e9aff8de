import { randomBytes } from "node:crypto";
import type { InstallationSecretName } from "#ipc/host-messages.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import type { Connection } from "../storage/connection.ts";
import type { Database } from "../storage/database.ts";

const NO_KEYCHAIN =
  "The keychain is not reachable from this process, so this installation’s Supabase secret cannot be used.";

/** 32 random bytes that stay the same for an installation, or why they can't be had, in words for the person. */
export type InstallationSecret =
  /** `isNew` when it took the place of one that can never be opened again. */
  { ok: true; secret: Buffer; isNew?: true } | { ok: false; reason: string };

type InstallationSecretsOptions = {
  database: Database;
  /** Main's keychain; empty where no main is there to ask. */
  keychain: Partial<Pick<KeychainFunctions, "sealInstallationSecret" | "unlockInstallationSecret">>;
};

/** Secrets that the installation makes for itself on first use. Only main can open what is stored of them. */
export class InstallationSecrets {
  readonly #keychain: InstallationSecretsOptions["keychain"];
  readonly #sqlite: Connection;
  /** Those that are known or being asked for. A refusal is asked for anew. */
  readonly #answers = new Map<InstallationSecretName, Promise<InstallationSecret>>();
  /** What main opens in the place of a stored one, to see whether it can open anything. */
  readonly #trials = new Map<InstallationSecretName, string>();

  constructor({ database, keychain }: InstallationSecretsOptions) {
    this.#keychain = keychain;
    this.#sqlite = database.sqlite;
  }

  get(name: InstallationSecretName): Promise<InstallationSecret> {
    const known = this.#answers.get(name);
    if (known) return known;
    const answer = this.#resolve(name);
    this.#answers.set(name, answer);
    const forget = () => this.#answers.delete(name);
    answer.then(({ ok }) => ok || forget(), forget);
    return answer;
  }

  /** The sealed secret, which only main can open. */
  sealed(name: InstallationSecretName): { sealed: string } {
    const trial = this.#trials.get(name);
    const row = trial === undefined ? this.#find(name) : { sealed: trial };
    if (!row) throw new Error("No such installation secret.");
    return row;
  }

  #find(name: InstallationSecretName): { sealed: string } | undefined {
    const row = this.#sqlite.prepare("SELECT sealed FROM installation_secrets WHERE name = ?").get(name);
    return row as { sealed: string } | undefined;
  }

  async #resolve(name: InstallationSecretName): Promise<InstallationSecret> {
    const { sealInstallationSecret: seal, unlockInstallationSecret: unlock } = this.#keychain;
    if (!seal || !unlock) return { ok: false, reason: NO_KEYCHAIN };
    if (!this.#find(name)) {
      const secret = randomBytes(32);
      const answer = await seal(name, secret.toString("hex"));
      if (!answer.ok) return answer;
      const { changes } = this.#sqlite
        .prepare("INSERT OR IGNORE INTO installation_secrets (name, sealed, created_at) VALUES (?, ?, ?)")
        .run(name, answer.sealed, new Date().toISOString());
      if (changes > 0) return { ok: true, secret };
    }
    const answer = await unlock(name);
    if (answer.ok) return { ok: true, secret: Buffer.from(answer.secret, "hex") };
    return (await this.#replaced(name, seal, unlock)) ?? answer;
  }

  /**
   * Makes another secret when the keychain opens what it seals now, and not what is stored: it was reset since, and nobody
   * could enter this one anew. Null while it opens nothing, since it may only be locked.
   */
  async #replaced(
    name: InstallationSecretName,
    seal: KeychainFunctions["sealInstallationSecret"],
    unlock: KeychainFunctions["unlockInstallationSecret"],
  ): Promise<InstallationSecret | null> {
    const secret = randomBytes(32);
    const made = await seal(name, secret.toString("hex"));
    if (!made.ok) return null;
    this.#trials.set(name, made.sealed);
    try {
      const opened = await unlock(name);
      if (!opened.ok || opened.secret !== secret.toString("hex")) return null;
    } finally {
      this.#trials.delete(name);
    }
    this.#sqlite.prepare("UPDATE installation_secrets SET sealed = ? WHERE name = ?").run(made.sealed, name);
    return { ok: true, secret, isNew: true };
  }
}
