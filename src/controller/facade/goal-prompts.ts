import { parseGoalCommand } from "#lib/goals/goal-command.ts";
import { parseGoalSlashCommand } from "#lib/goals/slash-command.ts";
import { GoalConflict } from "../storage/goal-conflict.ts";
import { ActiveGoalExists } from "../storage/goals/goal.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import type { Run } from "../storage/runs/run.ts";

/**
 * Sets or resumes the goal that a new prompt asks for; a prompt without a `/goal` command changes nothing. It joins the
 * transaction that stores the run, and undoes it by throwing. Never call it for a repeated request.
 */
export function acceptGoalPrompt(goals: LocalGoals, threadId: string, runId: string, prompt: string): void {
  const slashCommand = parseGoalSlashCommand(prompt);
  if (!slashCommand) return;
  const command = parseGoalCommand(slashCommand.args);
  switch (command.kind) {
    case "set":
      return setGoal(goals, { id: runId, threadId, ...command });
    case "resume":
      return void goals.resumeWithRun(threadId, runId, false);
    case "error":
      throw new GoalConflict(command.message);
    default:
      throw new GoalConflict("A new thread goal must include an objective.");
  }
}

/**
 * Lets a goal follow the waiting prompt that set it, when the person changes that prompt or, with null, deletes it. It
 * joins the transaction of the change, and undoes it by throwing.
 */
export function changeGoalPrompt(goals: LocalGoals, { id, threadId, intent }: Run, prompt: string | null): void {
  const asked = parseGoalSlashCommand(intent.prompt)?.args;
  if (prompt !== null && parseGoalSlashCommand(prompt)?.args === asked) return;
  goals.withdraw(id);
  if (prompt !== null) acceptGoalPrompt(goals, threadId, id, prompt);
}

function setGoal(goals: LocalGoals, goal: Parameters<LocalGoals["create"]>[0]): void {
  try {
    goals.create(goal);
  } catch (error) {
    if (!(error instanceof ActiveGoalExists)) throw error;
    throw new GoalConflict("This thread already has a live goal. End it before starting another.");
  }
}
