import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Criterion, WholeGoal } from "./goal.ts";
import type { GoalRows } from "./goal-rows.ts";
import { IS_LIVE_GOAL } from "./goal-rows.ts";

/** Finds goals, and what they have cost. */
export class GoalFinder {
  readonly #sqlite: Connection;
  readonly #rows: GoalRows;

  constructor({ database, rows }: { database: Database; rows: GoalRows }) {
    this.#sqlite = database.sqlite;
    this.#rows = rows;
  }

  find(goalId: string): WholeGoal | null {
    return this.#rows.find("id = ?", goalId);
  }

  /** The thread's goal that has not ended. */
  live(threadId: string): WholeGoal | null {
    return this.#rows.find(`thread_id = ? AND ${IS_LIVE_GOAL}`, threadId);
  }

  /** The goal that the thread shows: its newest one in any state that the person has not dismissed. */
  panel(threadId: string): WholeGoal | null {
    return this.#rows.find(
      "thread_id = ? AND dismissed_at IS NULL ORDER BY created_at DESC, rowid DESC LIMIT 1",
      threadId,
    );
  }

  criteria(goalId: string): Criterion[] {
    return this.#rows.criteria(goalId);
  }

  pursuing(goalId: string): boolean {
    const found = this.#sqlite.prepare("SELECT 1 FROM thread_goals WHERE id = ? AND state = 'pursuing'").get(goalId);
    return found !== undefined;
  }

  /** What the thread's runs that began since then have cost, stages included. */
  spendUsd(threadId: string, since: string): number {
    const spent = this.#sqlite
      .prepare(
        `SELECT total(billable_cost) AS dollars FROM runs JOIN run_cost_snapshots ON run_id = id
         WHERE thread_id = ? AND started_at >= ?`,
      )
      .get(threadId, since);
    return spent!["dollars"] as number;
  }
}
