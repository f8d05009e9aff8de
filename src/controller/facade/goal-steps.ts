import { UnavailableOperation } from "#ipc/envelope.ts";

/**
 * What accepting a run does to its thread's standing goal. The steps join the transaction that stores the run, and undo
 * it by throwing.
 */
export type GoalSteps = {
  /** Carries out the `/goal` command of a new prompt; a prompt without one changes nothing. */
  acceptPrompt(threadId: string, runId: string, prompt: string): void;
  /** Takes the thread's stopped goal up again with this run. */
  resumeWithRun(threadId: string, runId: string): void;
  pursuing(goalId: string): boolean;
};

const GOAL_COMMAND = /(?<!\S)\/goal(?!\S)/i;

/** Stands in for the goals while nothing keeps them: whatever needs one is refused, and no thread pursues any. */
export const noGoals: GoalSteps = {
  acceptPrompt(_threadId, _runId, prompt) {
    if (GOAL_COMMAND.test(prompt)) refuse();
  },
  resumeWithRun: refuse,
  pursuing: () => false,
};

function refuse(): never {
  throw new UnavailableOperation("Standing goals are not available in Tarnwick yet.");
}
