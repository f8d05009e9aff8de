import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";

const PREFIX = "goal.check:";

/** Remembers after which turns a goal is being checked, so that a restart takes up what was cut off. */
export class BegunChecks {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  add(threadId: string, turnId: string): void {
    this.#sqlite
      .prepare("INSERT OR REPLACE INTO settings (key, json, updated_at) VALUES (?, json_quote(?), ?)")
      .run(PREFIX + threadId, turnId, new Date().toISOString());
  }

  remove(threadId: string): void {
    this.#sqlite.prepare("DELETE FROM settings WHERE key = ?").run(PREFIX + threadId);
  }

  /** Gives the turns, and forgets them. */
  take(): string[] {
    return this.#sqlite
      .prepare(`DELETE FROM settings WHERE key GLOB '${PREFIX}*' RETURNING json ->> '$' AS turnId`)
      .all()
      .map(({ turnId }) => turnId as string);
  }
}
