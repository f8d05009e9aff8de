import type { AlertKind } from "#lib/notifications/push/alert-policy.ts";
import { budgetReason } from "#shared/product/api-budget.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";

type Copy = { title: string; body: string };
type Thread = { title: string; projectName: string | null };

/** The thread's title in quotes, or what stands for it. */
const subjectOf = ({ title }: Thread, fallback: string) => (title ? `"${title}"` : fallback);

/** Where a question was asked, to follow "your question". */
function questionContext({ title, projectName }: Thread): string {
  if (title) return ` in "${title}"${projectName ? ` (${projectName})` : ""}`;
  return projectName ? ` in ${projectName}` : "";
}

/** What the person is told when a run waits for them. */
export function runBlockedCopy(thread: Thread, ask: "question" | "permission"): Copy {
  const subject = subjectOf(thread, "A run");
  return ask === "permission"
    ? { title: "Tarn needs your approval", body: `${subject} is waiting for a decision.` }
    : { title: "Tarn has a question", body: `${subject} is waiting for your answer.` };
}

const needs: Record<AttentionNeed, { title: string; otherwise: string }> = {
  reply: { title: "Tarn has a question", otherwise: "is waiting for your answer." },
  action: { title: "Tarn needs you to act", otherwise: "is waiting on a step only you can take." },
  review: {
    title: "Tarn — finished with a caveat",
    otherwise: "finished, but part of it wasn't confirmed. Open it to see what to check.",
  },
};

/** A summary as it stands in an alert: a sentence with its beginning and its end. */
function sentence(text: string): string {
  const trimmed = text.trim();
  const [first = "", ...rest] = trimmed;
  return `${first.toUpperCase()}${rest.join("")}${/[.!?…]$/.test(trimmed) ? "" : "."}`;
}

export type RunOutcome = {
  status: "done" | "error";
  isQuestion: boolean;
  need: AttentionNeed | null;
  summary: string | null;
  /** Why the run failed. */
  problem: string | null;
  thread: Thread;
};

/** What the person is told of a run that has ended, and how urgent that is. */
export function runOutcomeAlert({
  status,
  isQuestion,
  need,
  summary,
  problem,
  thread,
}: RunOutcome): Copy & { alert: AlertKind } {
  const subject = subjectOf(thread, "Your run");
  const completed = (title: string, body: string) => ({ title, body, alert: "completed" as const });
  const budget = status === "error" ? budgetReason(problem) : null;
  if (budget) return completed("Tarn — API work is paused", `${subject} could not go on: ${budget}.`);
  if (status === "error") {
    return isQuestion
      ? completed("Tarn — question failed", `Tarn could not answer your question${questionContext(thread)}.`)
      : completed("Tarn — run failed", `${subject} hit an error.`);
  }
  if (need) {
    const { title, otherwise } = needs[need];
    const body = summary ? `${subject}: ${sentence(summary)}` : `${subject} ${otherwise}`;
    return { title, body, alert: need === "review" ? "completed" : "response_needs_you" };
  }
  return isQuestion
    ? completed("Tarn — answer ready", `Your question${questionContext(thread)} has an answer.`)
    : completed("Tarn — run finished", `${subject} is done.`);
}
