import { parseGoalCommand } from "#lib/goals/goal-command.ts";
import { parseGoalSlashCommand } from "#lib/goals/slash-command.ts";
import { GoalConflict } from "../storage/goal-conflict.ts";
import { ActiveGoalExists } from "../storage/goals/goal.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";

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

export function goalSteps(goals: LocalGoals): GoalSteps {
  return {
    acceptPrompt: (threadId, runId, prompt) => acceptGoalPrompt(goals, threadId, runId, prompt),
    resumeWithRun: (threadId, runId) => void goals.resumeWithRun(threadId, runId, false),
    pursuing: (goalId) => goals.pursuing(goalId),
  };
}

/** Sets or resumes the goal that a new prompt asks for. Never call it for a repeated request. */
export function acceptGoalPrompt(goals: LocalGoals, threadId: string, runId: string, prompt: string): void {
  const slashCommand = parseGoalSlashCommand(prompt);
  if (!slashCommand) return;
  const command = parseGoalCommand(slashCommand.args);
  switch (command.kind) {
    case "set":
      return setGoal(goals, { threadId, ...command });
    case "resume":
      return void goals.resumeWithRun(threadId, runId, false);
    case "error":
      throw new GoalConflict(command.message);
    default:
      throw new GoalConflict("A new thread goal must include an objective.");
  }
}

function setGoal(goals: LocalGoals, goal: Parameters<LocalGoals["create"]>[0]): void {
  try {
    goals.create(goal);
  } catch (error) {
    if (!(error instanceof ActiveGoalExists)) throw error;
    throw new GoalConflict("This thread already has a live goal. End it before starting another.");
  }
}
