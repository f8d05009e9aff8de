import { parseGoalCommand } from "#lib/goals/goal-command.ts";
import { parseGoalSlashCommand } from "#lib/goals/slash-command.ts";
import { plainWords } from "../goal/goal-texts.ts";

/** What keeps a prompt from beginning a thread with the goal that it sets; null when it sets one in order, or none. */
export function goalError(prompt: string): string | null {
  const command = parseGoalSlashCommand(prompt);
  const goal = command && parseGoalCommand(command.args);
  if (!goal || goal.kind === "set") return null;
  return goal.kind === "error" ? plainWords(goal.message) : "A new thread goal must include an objective.";
}
