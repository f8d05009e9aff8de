import { parseGoalSlashCommand } from "../goals/slash-command.ts";
import { deepTestPromptForModel } from "./payload/deep-test-prompt.ts";

/** What a command asks for is prepared together with a run of its own; an engine at work would read its bare words. */
export function needsOwnTurn(prompt: string): boolean {
  return parseGoalSlashCommand(prompt) !== null || deepTestPromptForModel(prompt) !== prompt;
}
