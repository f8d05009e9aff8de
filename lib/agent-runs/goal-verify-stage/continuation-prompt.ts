import { indentContinuationLines, type PromptGoal } from "#lib/agent-runs/run-sections/goal-section.ts";
import { promptText } from "#lib/prompt-text.ts";
import { cutText } from "#shared/cut-text.ts";
import { evidenceOf } from "#shared/goals/verdict.ts";

const MAX_EXCERPT = 500;

type CheckedGoal = Omit<PromptGoal, "criteria"> & {
  criteria: readonly (PromptGoal["criteria"][number] & { evidence: Readonly<Record<string, unknown>> | null })[];
};

/** Sends the agent on toward a goal that is not met, with what the last check found missing. */
export function goalContinuationPrompt({ budgetUsd, criteria, maxTurns, objective, turnsUsed }: CheckedGoal): string {
  const unproven = criteria
    .filter(({ status }) => status !== "proven")
    .flatMap(({ agentDone, evidence, id, ordinal, status, text }) => {
      const found = excerptOf(evidence?.["text"]);
      const failure = excerptOf(evidence?.["error"]);
      return [
        `${ordinal}. [${status}] ${indentContinuationLines(text)} — id: ${id}; agent tracking: ${agentDone ? "done" : "remaining"}`,
        ...(found ? [`   Verifier: ${found}`] : failure ? [`   Could not be checked: ${failure}`] : []),
      ];
    });
  return promptText("agent-runs/goal-verify-stage/texts/continuation.md", {
    objective,
    criteria: `${unproven.join("\n")}\n`,
    turns_used: turnsUsed,
    max_turns: maxTurns,
    budget: budgetUsd ? ` (budget $${budgetUsd})` : "",
  });
}

/** What a verifier found, on one line. */
function excerptOf(answer: unknown): string {
  if (typeof answer !== "string") return "";
  return cutText(evidenceOf(answer).replace(/\s+/g, " ").trim(), MAX_EXCERPT);
}
