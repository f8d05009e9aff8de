import type { GoalDraftCriteria } from "#lib/goals/goal-command.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { GoalConflict } from "../goal-conflict.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";
import type { Goal } from "./goal.ts";
import type { GoalFinder } from "./goal-finder.ts";
import type { GoalRows } from "./goal-rows.ts";
import { IS_LIVE_GOAL, IS_STOPPED_GOAL } from "./goal-rows.ts";
import type { GoalStates } from "./goal-states.ts";

export type GoalSettings = {
  threadId: string;
  goalId: string;
  objective: string;
  criteria: GoalDraftCriteria;
  maxTurns: number;
  budgetUsd: number | null;
};

type StoppedGoalsOptions = { database: Database; rows: GoalRows; finder: GoalFinder; states: GoalStates };

/** A stopped goal is edited and taken up again, while nothing else works on its thread. */
export class StoppedGoals {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #rows: GoalRows;
  readonly #finder: GoalFinder;
  readonly #states: GoalStates;

  constructor({ database, rows, finder, states }: StoppedGoalsOptions) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#rows = rows;
    this.#finder = finder;
    this.#states = states;
  }

  /** Changes a stopped goal. `busy` tells that a goal check or another stage holds the thread. */
  update({ threadId, goalId, objective, criteria, maxTurns, budgetUsd, busy }: GoalSettings & { busy: boolean }): void {
    this.#database.atomically(() => {
      const goal = this.#rows.find(`id = ? AND thread_id = ? AND ${IS_STOPPED_GOAL}`, goalId, threadId);
      if (!goal) throw new GoalConflict("Pause this goal before editing it.");
      if (busy || this.#hasLiveRun(threadId))
        throw new GoalConflict("Wait for the current work to stop before changing the goal.");
      // What was proven for another objective proves nothing for this one.
      if (goal.objective !== objective || !isSameList(goal.criteria, criteria))
        this.#rows.writeCriteria(goalId, criteria);
      this.#rows.change(
        `objective = :objective, budget_usd = :budgetUsd, max_turns = :maxTurns, no_progress_turns = 0,
         last_diff_fingerprint = NULL`,
        { where: "id = :goalId" },
        { goalId, objective, budgetUsd, maxTurns },
      );
    });
  }

  /**
   * Takes the thread's goal up again with the run that the same transaction accepts: one that was stopped, or one that is
   * pursued but on which nothing works any more.
   */
  resumeWithRun(threadId: string, runId: string, busy: boolean): Goal {
    return this.#database.atomically(() => {
      const goal = this.#rows.find(`thread_id = ? AND ${IS_LIVE_GOAL}`, threadId);
      const isAtWork = busy || this.#hasLiveRun(threadId, runId);
      if (!goal || (goal.state === "pursuing" && isAtWork)) throw new GoalConflict("No paused goal to resume.");
      if (isAtWork) throw new GoalConflict("Wait for the current work to stop before resuming the goal.");
      const { budgetUsd, maxTurns, startedAt, turnsUsed } = goal;
      if (turnsUsed >= maxTurns || (budgetUsd !== null && this.#finder.spendUsd(threadId, startedAt) >= budgetUsd))
        throw new GoalConflict("Adjust the goal limits before resuming.");
      return goal.state === "pursuing" ? goal : this.#states.resume(threadId)!;
    });
  }

  #hasLiveRun(threadId: string, exceptId = ""): boolean {
    const live = this.#sqlite.prepare(`SELECT 1 FROM runs WHERE thread_id = ? AND id <> ? AND ${IS_LIVE}`);
    return live.get(threadId, exceptId) !== undefined;
  }
}

function isSameList(stored: GoalDraftCriteria, edited: GoalDraftCriteria): boolean {
  return (
    stored.length === edited.length &&
    stored.every(({ text, checkKind }, index) => text === edited[index]!.text && checkKind === edited[index]!.checkKind)
  );
}
