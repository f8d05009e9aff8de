import type { GoalDraftCriteria } from "#lib/goals/goal-command.ts";
import { GoalConflict } from "../goal-conflict.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";
import type { Goal } from "./goal.ts";
import { GoalCriteria } from "./goal-criteria.ts";
import { IS_STOPPED_GOAL } from "./goal-records.ts";

export type GoalSettings = {
  threadId: string;
  goalId: string;
  objective: string;
  criteria: GoalDraftCriteria;
  maxTurns: number;
  budgetUsd: number | null;
};

/**
 * Each thread's standing goal. It stands on two floors: `GoalRecords` moves goals along their states, `GoalCriteria`
 * keeps what is to be proven. Here a stopped goal is edited and taken up again, while nothing else works on its thread.
 */
export class LocalGoals extends GoalCriteria {
  /** Changes a stopped goal. `busy` tells that a goal check or another stage holds the thread. */
  update({ threadId, goalId, objective, criteria, maxTurns, budgetUsd, busy }: GoalSettings & { busy: boolean }): void {
    this.atomically(() => {
      const goal = this.find(`id = ? AND thread_id = ? AND ${IS_STOPPED_GOAL}`, goalId, threadId);
      if (!goal) throw new GoalConflict("Pause this goal before editing it.");
      if (busy || this.#hasLiveRun(threadId))
        throw new GoalConflict("Wait for the current work to stop before changing the goal.");
      // What was proven for another objective proves nothing for this one.
      if (goal.objective !== objective || !isSameList(goal.criteria, criteria)) this.writeCriteria(goalId, criteria);
      this.change(
        `objective = :objective, budget_usd = :budgetUsd, max_turns = :maxTurns, no_progress_turns = 0,
         last_diff_fingerprint = NULL`,
        { where: "id = :goalId" },
        { goalId, objective, budgetUsd, maxTurns },
      );
    });
  }

  /** Takes the thread's stopped goal up again with the run that the same transaction accepts. */
  resumeWithRun(threadId: string, runId: string, busy: boolean): Goal {
    return this.atomically(() => {
      const goal = this.find(`thread_id = ? AND ${IS_STOPPED_GOAL}`, threadId);
      if (!goal) throw new GoalConflict("No paused goal to resume.");
      if (busy || this.#hasLiveRun(threadId, runId))
        throw new GoalConflict("Wait for the current work to stop before resuming the goal.");
      const { budgetUsd, maxTurns, startedAt, turnsUsed } = goal;
      if (turnsUsed >= maxTurns || (budgetUsd !== null && this.spendUsd(threadId, startedAt) >= budgetUsd))
        throw new GoalConflict("Adjust the goal limits before resuming.");
      return this.resume(threadId)!;
    });
  }

  #hasLiveRun(threadId: string, exceptId = ""): boolean {
    const live = this.sqlite.prepare(`SELECT 1 FROM runs WHERE thread_id = ? AND id <> ? AND ${IS_LIVE}`);
    return live.get(threadId, exceptId) !== undefined;
  }
}

function isSameList(stored: GoalDraftCriteria, edited: GoalDraftCriteria): boolean {
  return (
    stored.length === edited.length &&
    stored.every(({ text, checkKind }, index) => text === edited[index]!.text && checkKind === edited[index]!.checkKind)
  );
}
