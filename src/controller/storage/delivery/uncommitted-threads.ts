import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";

const PREFIX = "thread.uncommitted:";

/**
 * Where the changes of a thread's copy are still to go: into a commit, which may have been refused, or into a folder without
 * a repository.
 */
export type LeftInCopy = "uncommitted" | "refused" | "unapplied";

const JSON_OF: Record<LeftInCopy, string> = { uncommitted: "true", refused: '"refused"', unapplied: '"unapplied"' };

/** Holds for the threads whose copy had changes of one of these kinds when somebody last looked. */
export const hasLeft = (...kinds: readonly LeftInCopy[]) =>
  `EXISTS (SELECT 1 FROM settings WHERE key = '${PREFIX}' || threads.id
           AND json IN (${kinds.map((left) => `'${JSON_OF[left]}'`).join(", ")}))`;

/** Remembers it for lists, since a look at every copy would take too long. */
export class UncommittedThreads {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /** Tells whether that is news. */
  set(threadId: string, left: LeftInCopy | null): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `INSERT INTO settings (key, json, updated_at)
         SELECT :key, :json, :now WHERE :json <> 'false' OR EXISTS (SELECT 1 FROM settings WHERE key = :key)
         ON CONFLICT (key) DO UPDATE SET json = excluded.json, updated_at = excluded.updated_at
           WHERE json <> excluded.json`,
      )
      .run({ key: PREFIX + threadId, json: left ? JSON_OF[left] : "false", now: new Date().toISOString() });
    return changes > 0;
  }
}
