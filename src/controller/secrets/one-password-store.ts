/*
 * Keeps one row per project with the sealed 1Password token and the vault id, and reads it back as
 * a pair. It stores what it is given without checking that the two fit together, so callers decide
 * that.
 */
import type { Connection } from "../storage/connection.ts";
import type { Database } from "../storage/database.ts";

/** A service account's token as main sealed it, and the vault that the project's apps files name items of. */
export type OnePasswordAccess = { ciphertext: string | null; vaultId: string | null };

export class OnePasswordSettingsStore {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Pick<Database, "sqlite">) {
    this.#sqlite = sqlite;
  }

  get(projectId: string): OnePasswordAccess {
    const row = this.#sqlite
      .prepare(
        "SELECT token_ciphertext AS ciphertext, vault_id AS vaultId FROM project_onepassword WHERE project_id = ?",
      )
      .get(projectId);
    // A project without a row reads the same as one whose token and vault were both cleared.
    return (row as OnePasswordAccess | undefined) ?? { ciphertext: null, vaultId: null };
  }

  /**
   * Writes both columns each time, so a caller who changes one must pass the other as get returned
   * it.
   */
  put(projectId: string, { ciphertext, vaultId }: OnePasswordAccess): void {
    this.#sqlite
      .prepare(
        `INSERT INTO project_onepassword (project_id, token_ciphertext, vault_id, updated_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (project_id) DO UPDATE SET
           token_ciphertext = excluded.token_ciphertext, vault_id = excluded.vault_id, updated_at = excluded.updated_at`,
      )
      .run(projectId, ciphertext, vaultId, new Date().toISOString());
  }
}
