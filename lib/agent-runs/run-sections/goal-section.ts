/*
 * Adds a section on the thread's goal to a system prompt. The objective and each criterion are
 * indented to stay within their list items, then filled into a stored text along with turns and
 * budget. A goal without criteria gets a text on agreeing them instead, picked by the channel
 * through which the run asks questions.
 */
import type { QuestionChannel } from "#lib/agent-runs/run-surface.ts";
import { text } from "./texts.ts";

export type PromptGoal = {
  id: string;
  objective: string;
  state: string;
  budgetUsd?: number | null | undefined;
  maxTurns: number;
  turnsUsed: number;
  criteria: readonly {
    id: string;
    ordinal: number;
    text: string;
    checkKind: string;
    status: string;
    agentDone: boolean;
  }[];
};

/** Keeps a text of several lines inside its list item. */
export function indentContinuationLines(text: string): string {
  // " Sell\nshoes " becomes "Sell", a line break and "  shoes".
  return text.trim().replaceAll("\n", "\n  ");
}

/** Tells a run what its thread's goal is, while that is pursued. */
export function appendGoalSystemPrompt(
  systemPrompt: string,
  goal: PromptGoal,
  questionChannel: QuestionChannel = "AskUser",
): string {
  if (goal.state !== "pursuing") return systemPrompt;
  // Each question channel needs a stored text under its own name.
  const criteria = goal.criteria.length > 0 ? criteriaLines(goal) : text(`goal-approval-${questionChannel}`);
  const section = text("goal", {
    id: goal.id,
    objective: indentContinuationLines(goal.objective),
    criteria: `${criteria}\n`,
    turns_used: goal.turnsUsed,
    max_turns: goal.maxTurns,
    budget: goal.budgetUsd ? `; budget $${goal.budgetUsd}` : "",
  });
  return `${systemPrompt}\n\n${section}`;
}

function criteriaLines({ criteria }: PromptGoal): string {
  // Within this callback `text` is the criterion's wording and hides the imported function.
  const lines = criteria.map(({ id, ordinal, text, checkKind, status, agentDone }) => {
    // The agent's own tracking is shown apart from the status in brackets, and the two may
    // disagree.
    const tracking = agentDone ? "done" : "remaining";
    const criterion = indentContinuationLines(text);
    return `  ${ordinal}. [${status}] ${criterion} (check: ${checkKind}) — id: ${id}; agent tracking: ${tracking}`;
  });
  return [text("goal-criteria-intro"), ...lines, text("goal-criteria-change")].join("\n");
}
