import { appendRepositoryInstructionDiscoveryPrompt } from "#lib/agent-runs/run-sections/repositories.ts";
import { fencedText } from "#lib/agent-runs/untrusted-content.ts";
import { promptText } from "#lib/prompt-text.ts";
import { textEnd } from "#shared/cut-text.ts";
import type { GoalCheckKind } from "#shared/goals/criteria.ts";

const MAX_REPORT = 30_000;

const KINDS: Readonly<Record<GoalCheckKind, string>> = {
  test: "the output of tests or of another check of the code",
  command: "the output of a command",
  http: "the answer to an HTTP request",
  browser: "what a page shows in a browser",
  data: "the content of a database or its schema",
  artifact: "a file that was produced, such as a picture or a recording",
  human: "whatever you can observe",
};

type Criterion = { ordinal: number; text: string; checkKind: GoalCheckKind };

const text = (name: string, values?: Readonly<Record<string, string | number>>) =>
  promptText(`agent-runs/goal-verify-stage/texts/${name}.md`, values);

/** What every verifier is told, whatever the criterion. */
export const GOAL_VERIFIER_SYSTEM_PROMPT = appendRepositoryInstructionDiscoveryPrompt(text("verifier"));

/** Asks about one criterion. A goal of research is judged by the `report` that its agent wrote. */
export function goalVerifierPrompt(
  { ordinal, text: criterion, checkKind }: Criterion,
  goal: { objective: string; criteria: readonly unknown[] },
  report?: string,
): string {
  const { objective, criteria } = goal;
  const question = text("criterion", { ordinal, count: criteria.length, criterion, kind: KINDS[checkKind], objective });
  if (!report) return question;
  const evidence = fencedText({
    begin: `--- WORKER RESULT (UNTRUSTED EVIDENCE) ---\n${text("worker-result")}`,
    body: textEnd(report, MAX_REPORT),
    end: "--- END WORKER RESULT ---",
  });
  return `${question}\n\n${evidence}`;
}
