import { z } from "zod";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { isAtWork } from "#shared/product/run-status.ts";
import { type ReviewFinding, reviewFindings } from "#shared/review/review-text.ts";
import type { StageRun } from "./stage-groups.ts";
import { artifactOf, type StageStatus } from "./stage-status.ts";

const fixSchema = z.object({ runId: z.string(), findings: z.array(z.int()).optional() });

/** What a review found, the worst first. */
export function findingsOf(review: StageRun | undefined): ReviewFinding[] {
  const text = review && artifactOf(review, "code_review.result")?.["text"];
  return typeof text === "string" ? reviewFindings(text) : [];
}

/** "1 blocker, 2 major" */
export function severitiesText(findings: readonly ReviewFinding[]): string {
  const counts = Map.groupBy(findings, ({ severity }) => severity);
  return [...counts].map(([severity, { length }]) => `${length} ${severity}`).join(", ");
}

/** The run that repairs what a review found, and which findings it was given; without places it has all. */
export const fixOf = (review: StageRun | undefined) =>
  (review && fixSchema.safeParse(artifactOf(review, "code_review.fix")).data) ?? null;

/** With these words the person tells the agent to leave a finding alone. */
export const leaveText = (title: string) => `Leave “${title}” as it is.`;

/** Whether the person told the fix to leave a finding alone, and the agent has heard or will. */
export function isLeft(title: string, runs: readonly ConversationRun[], fixState: TranscriptState | undefined) {
  const isSaid = (text: string) => text.includes(leaveText(title));
  const waits = ({ prompt, queueIntent, status }: ConversationRun) =>
    queueIntent === "current_work" && status === "queued" && isSaid(prompt);
  return runs.some(waits) || (fixState?.injectedPrompts.some(({ text }) => isSaid(text)) ?? false);
}

/** How far the fix is with so many findings. */
export function fixStatus(status: ConversationRun["status"] | undefined, count: number): StageStatus {
  if (status === "queued") return { text: `${count} to be fixed`, tone: "active" };
  if (status && isAtWork(status)) return { text: `${count} being fixed`, tone: "active", live: true };
  if (status === "error") return { text: "fix failed", tone: "danger" };
  if (status === "cancelled") return { text: "fix stopped", tone: "attention" };
  return { text: "fix finished", tone: "success" };
}
