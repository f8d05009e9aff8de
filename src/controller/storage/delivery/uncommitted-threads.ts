import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";

const PREFIX = "thread.uncommitted:";

/** Holds for the threads whose copy had changes that no commit has, when somebody last looked. */
export const IS_UNCOMMITTED = `EXISTS (SELECT 1 FROM settings WHERE key = '${PREFIX}' || threads.id AND json = 'true')`;

/** Remembers it for lists, since a look at every copy would take too long. */
export class UncommittedThreads {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /** Tells whether that is news. */
  set(threadId: string, isUncommitted: boolean): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `INSERT INTO settings (key, json, updated_at)
         SELECT :key, :json, :now WHERE :json = 'true' OR EXISTS (SELECT 1 FROM settings WHERE key = :key)
         ON CONFLICT (key) DO UPDATE SET json = excluded.json, updated_at = excluded.updated_at
           WHERE json <> excluded.json`,
      )
      .run({ key: PREFIX + threadId, json: String(isUncommitted), now: new Date().toISOString() });
    return changes > 0;
  }
}
