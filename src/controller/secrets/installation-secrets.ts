import { randomBytes } from "node:crypto";
import type { InstallationSecretName } from "#ipc/host-messages.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import type { Connection } from "../storage/connection.ts";
import type { Database } from "../storage/database.ts";

const NO_KEYCHAIN =
  "The keychain is not reachable from this process, so this installation’s Supabase secret cannot be used.";

/** 32 random bytes that stay the same for an installation, or why they can't be had, in words for the person. */
export type InstallationSecret = { ok: true; secret: Buffer } | { ok: false; reason: string };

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
    const row = this.#find(name);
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
    return answer.ok ? { ok: true, secret: Buffer.from(answer.secret, "hex") } : answer;
  }
}
