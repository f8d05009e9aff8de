import { randomUUID } from "node:crypto";
import type { SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import type { SecretOwner } from "#sandbox/secrets/declared-secrets.ts";
import type { Connection } from "../storage/connection.ts";
import type { Database } from "../storage/database.ts";

/** What a value is kept under. Without a thread it is for the whole project. */
export type SecretKey = SecretOwner & { projectId: string; threadId: string | null };

export type SealedSecret = SavedSecret & { ciphertext: string };

const KEY = `project_id = :projectId AND repo = :repo AND thread_id IS :threadId AND app IS :app AND name = :name`;
const KEY_OR_APPS = KEY.replace("app IS :app", "(:app IS NULL OR app IS :app)");

/** The values that the person gave the apps of sandboxes, as main sealed them. */
export class SandboxSecretStore {
  readonly #database: Database;
  readonly #sqlite: Connection;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
  }

  /** What the project's values are and, with a thread, that thread's, the newest first, but not the values. */
  saved(projectId: string, threadId: string | null): SavedSecret[] {
    return this.ciphertexts(projectId, threadId).map(({ ciphertext: _, ...saved }) => saved);
  }

  /** The same with the sealed values, which only main can open; with `only`, that one alone. */
  ciphertexts(projectId: string, threadId: string | null, only?: SavedSecret): SealedSecret[] {
    const sealed = this.#sqlite
      .prepare(
        `SELECT iif(thread_id IS NULL, 'project', 'thread') AS scope, repo, app, name, ciphertext
         FROM sandbox_secrets WHERE project_id = ? AND (thread_id IS NULL OR thread_id = ?)
         ORDER BY updated_at DESC, rowid DESC`,
      )
      .all(projectId, threadId) as SealedSecret[];
    return only ? sealed.filter((secret) => isSameSecret(secret, only)) : sealed;
  }

  /** Keeps a value in place of the one under the same key. */
  upsert(key: SecretKey, ciphertext: string, sealedAt = new Date().toISOString()): void {
    this.#sqlite
      .prepare(
        `INSERT INTO sandbox_secrets (id, project_id, repo, thread_id, app, name, ciphertext, created_at, updated_at)
         VALUES (:id, :projectId, :repo, :threadId, :app, :name, :ciphertext, :sealedAt, :sealedAt)
         ON CONFLICT (project_id, repo, ifnull(thread_id, ''), ifnull(app, ''), name)
         DO UPDATE SET ciphertext = excluded.ciphertext, updated_at = excluded.updated_at`,
      )
      .run({ ...keyOf(key), id: randomUUID(), ciphertext, sealedAt });
  }

  /** What goes for all apps goes for each: an older value that one of them had alone would come back. */
  remove(key: SecretKey): boolean {
    return this.#sqlite.prepare(`DELETE FROM sandbox_secrets WHERE ${KEY_OR_APPS}`).run(keyOf(key)).changes > 0;
  }

  /** Keeps a value for the whole project, and no other one for the thread. */
  saveForProject(key: SecretKey, ciphertext: string, sealedAt?: string): void {
    this.#database.atomically(() => {
      this.upsert({ ...key, threadId: null }, ciphertext, sealedAt);
      this.remove(key);
    });
  }

  /** Makes a thread's value the project's, for each app that has one of its own, too; false when the thread has none. */
  promote(key: SecretKey & { threadId: string }): boolean {
    return this.#database.atomically(() => {
      const row = this.#sqlite
        .prepare(`SELECT ciphertext, updated_at FROM sandbox_secrets WHERE ${KEY}`)
        .get(keyOf(key));
      if (!row) return false;
      const isSame = ({ name, repo }: SavedSecret) => name === key.name && repo === key.repo;
      const others = key.app === null ? this.saved(key.projectId, key.threadId).filter(isSame) : [];
      for (const app of new Set([key.app, ...others.map((other) => other.app)]))
        this.saveForProject({ ...key, app }, row["ciphertext"] as string, row["updated_at"] as string);
      return true;
    });
  }
}

export function isSameSecret(a: SavedSecret, b: SavedSecret): boolean {
  return a.scope === b.scope && a.repo === b.repo && a.app === b.app && a.name === b.name;
}

/** Nothing beside the key: a statement takes no other names. */
function keyOf({ projectId, threadId, repo, app, name }: SecretKey): SecretKey {
  return { projectId, threadId, repo, app, name };
}
