import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { GoalRows } from "./goal-rows.ts";

/** The turns that a goal has taken, and whether they still lead anywhere. */
export class GoalTurns {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #rows: GoalRows;

  constructor({ database, rows }: { database: Database; rows: GoalRows }) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#rows = rows;
  }

  /** Counts the run as a turn, however often it is told. Gives the turns so far. */
  incrementTurns(goalId: string, runId: string): number {
    return this.#database.atomically(() => {
      const { changes } = this.#sqlite
        .prepare(
          "INSERT OR IGNORE INTO goal_turn_accounting (goal_id, run_id) SELECT id, ? FROM thread_goals WHERE id = ?",
        )
        .run(runId, goalId);
      if (changes === 1) this.#rows.change("turns_used = turns_used + 1", { where: "id = :goalId" }, { goalId });
      return this.#rows.find("id = ?", goalId)?.turnsUsed ?? 0;
    });
  }

  /** Without a fingerprint the last one stays. */
  recordLoopProgress({
    goalId,
    noProgressTurns,
    diffFingerprint,
  }: {
    goalId: string;
    noProgressTurns: number;
    diffFingerprint: string | null;
  }): void {
    this.#rows.change(
      `no_progress_turns = :noProgressTurns,
       last_diff_fingerprint = ifnull(:diffFingerprint, last_diff_fingerprint)`,
      { where: "id = :goalId" },
      { goalId, noProgressTurns, diffFingerprint },
    );
  }
}
