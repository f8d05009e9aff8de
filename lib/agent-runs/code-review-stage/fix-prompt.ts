import { promptText } from "#lib/prompt-text.ts";
import { fitFindingsToBudget } from "./fit-findings.ts";

/** Asks the thread's agent to repair what the review of its work found. */
export function buildReviewFixPrompt(findings: string): string {
  return promptText("agent-runs/code-review-stage/texts/fix.md", { findings: fitFindingsToBudget(findings) });
}
