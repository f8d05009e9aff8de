import type { WholeGoal } from "../../storage/goals/goal.ts";
import type { Run } from "../../storage/runs/run.ts";

/** The look at a thread's goal that follows a turn. */
export type GoalCheck = {
  goal: WholeGoal;
  turn: Run;
  /** Aborts with a sentence when something else than the person ends the check. */
  stop: AbortController;
  /** The runs of its verifiers that have not ended. */
  verifierIds: Set<string>;
};
