import { promptText } from "#lib/prompt-text.ts";
import { quoted } from "#lib/quoted.ts";

/** Asks the agent to resolve the conflicts that an update from the base left in the thread's copy. */
export function buildPrConflictResolutionPrompt(conflictMessage: string, target: string): string {
  const output = quoted(conflictMessage.trim());
  return promptText("agent-runs/texts/conflict-resolution.md", { target, output });
}
