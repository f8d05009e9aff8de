import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_MAIN_RUN } from "../runs/run-kinds.ts";

/** Remembers of which ended runs the work was delivered, or needed no delivery, so that a restart misses none. */
export class LookedAtRuns {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  has(runId: string): boolean {
    const isLookedAt = "SELECT 1 FROM runs WHERE id = ? AND delivery_checked = 1";
    return this.#sqlite.prepare(isLookedAt).get(runId) !== undefined;
  }

  /** Adds all of the thread's that have ended. */
  addEnded(threadId: string): void {
    this.#sqlite
      .prepare(
        `UPDATE runs SET delivery_checked = 1
         WHERE thread_id = ? AND delivery_checked = 0 AND status IN ('done', 'error', 'cancelled')`,
      )
      .run(threadId);
  }

  /** The threads with work that was done since then and not looked at. */
  threadsLeft(since: string): string[] {
    return this.#sqlite
      .prepare(
        `SELECT DISTINCT thread_id AS id FROM runs
         WHERE delivery_checked = 0 AND status = 'done' AND ended_at >= ? AND ${IS_MAIN_RUN}`,
      )
      .all(since)
      .map(({ id }) => id as string);
  }
}
