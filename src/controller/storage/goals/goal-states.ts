import { randomUUID } from "node:crypto";
import type { GoalDraftCriteria } from "#lib/goals/goal-command.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { GoalConflict } from "../goal-conflict.ts";
import type { Goal, GoalState, WholeGoal } from "./goal.ts";
import { ActiveGoalExists } from "./goal.ts";
import type { GoalRows } from "./goal-rows.ts";
import { IS_LIVE_GOAL, IS_STOPPED_GOAL } from "./goal-rows.ts";

const DEFAULT_MAX_TURNS = 25;

export type NewGoal = {
  /** Of the run whose prompt sets the goal; without one the goal gets an id of its own. */
  id?: string;
  threadId: string;
  objective: string;
  criteria: GoalDraftCriteria;
  budgetUsd?: number | null;
  maxTurns?: number;
  startedAt?: string;
};

/** How goals begin, move along their states and end. */
export class GoalStates {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #rows: GoalRows;

  constructor({ database, rows }: { database: Database; rows: GoalRows }) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#rows = rows;
  }

  create(goal: NewGoal): WholeGoal {
    const { id = randomUUID(), threadId, objective, criteria, budgetUsd = null, maxTurns, startedAt } = goal;
    return this.#database.atomically(() => {
      const live = this.#live(threadId);
      if (live) throw new ActiveGoalExists(live);
      if (budgetUsd !== null && !(budgetUsd > 0 && Number.isFinite(budgetUsd)))
        throw new GoalConflict("The budget of a goal must be more than $0.");
      const now = new Date().toISOString();
      const { changes } = this.#sqlite
        .prepare(
          `INSERT INTO thread_goals (id, thread_id, objective, budget_usd, max_turns, started_at, created_at, updated_at)
           SELECT ?, id, ?, ?, ?, ?, ?, ? FROM threads WHERE id = ?`,
        )
        .run(id, objective, budgetUsd, maxTurns ?? DEFAULT_MAX_TURNS, startedAt ?? now, now, now, threadId);
      if (changes === 0) throw new Error("Thread not found.");
      this.#rows.writeCriteria(id, criteria);
      return this.#live(threadId)!;
    });
  }

  pause(threadId: string, reason = "user_paused"): Goal | null {
    return this.#rows.change(
      "state = 'paused', stop_reason = :reason",
      { where: "thread_id = :threadId AND state = 'pursuing'" },
      { threadId, reason },
    );
  }

  /** Takes a stopped goal up again. `resumeWithRun` asks first whether it may go on. */
  resume(threadId: string): Goal | null {
    return this.#rows.change(
      "state = 'pursuing', stop_reason = NULL",
      { where: `thread_id = :threadId AND ${IS_STOPPED_GOAL}` },
      { threadId },
    );
  }

  /** Ends the thread's goal unmet. */
  clear(threadId: string): Goal | null {
    return this.#rows.change(
      "state = 'unmet', stop_reason = 'user_cleared', ended_at = :now",
      { where: `thread_id = :threadId AND ${IS_LIVE_GOAL}` },
      { threadId },
    );
  }

  /** Removes the goal that the prompt of this run had set, as if it had never been sent. */
  withdraw(runId: string): void {
    this.#sqlite.prepare("DELETE FROM thread_goals WHERE id = ?").run(runId);
  }

  /** Moves a goal, if need be only out of the expected state. Null when it was in another. */
  markState(goalId: string, state: GoalState, stopReason: string | null, expected?: GoalState): Goal | null {
    return this.#rows.change(
      `state = :state, stop_reason = :stopReason, ended_at = iif(:state IN ('achieved','unmet'), :now, ended_at)`,
      { where: "id = :goalId AND state = ifnull(:expected, state)" },
      { goalId, state, stopReason, expected: expected ?? null },
    );
  }

  /** Takes a goal off its thread's strip, once. It goes on as before. */
  dismiss(goalId: string): boolean {
    const { changes } = this.#sqlite
      .prepare("UPDATE thread_goals SET dismissed_at = ? WHERE id = ? AND dismissed_at IS NULL")
      .run(new Date().toISOString(), goalId);
    return changes === 1;
  }

  /** Puts the objective of a goal that is being pursued in other words. */
  summarize(goalId: string, threadId: string, objective: string): Goal | null {
    return this.#rows.change(
      "objective = :objective",
      { where: "id = :goalId AND thread_id = :threadId AND state = 'pursuing'" },
      { goalId, threadId, objective },
    );
  }

  #live(threadId: string): WholeGoal | null {
    return this.#rows.find(`thread_id = ? AND ${IS_LIVE_GOAL}`, threadId);
  }
}
