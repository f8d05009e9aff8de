import type { RunStatus } from "#ipc/runs.ts";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import type { ThreadAttention, ThreadSummary } from "../../base/thread-summary.ts";

type LatestRun = NonNullable<LocalThreadSummary["latestRun"]>;
type Explanation = ThreadSummary["boardExplanation"];

const asks: Record<NonNullable<LatestRun["pendingAsk"]>, Explanation> = {
  question: { reason: "The agent asked a question and waits.", nextStep: "Answer it, and the run goes on." },
  permission: { reason: "The agent waits for your approval.", nextStep: "Approve or deny what it asks for." },
};

const needs: Record<AttentionNeed, Explanation> = {
  reply: { reason: "The latest answer asks you something.", nextStep: "Reply in the thread." },
  action: { reason: "The latest run needs a step that only you can take.", nextStep: "Take the step, then say so." },
  review: { reason: "The latest result was not confirmed.", nextStep: "Check the result." },
};

const statuses: Partial<Record<RunStatus, { state: ThreadBoardState; reason: string }>> = {
  queued: { state: "queued", reason: "The latest prompt waits to start." },
  preparing: { state: "working", reason: "The latest run is being prepared." },
  running: { state: "working", reason: "The latest run is at work." },
  error: { state: "problematic", reason: "The latest run failed." },
  cancelled: { state: "problematic", reason: "The latest run was cancelled." },
};

/** Where the thread stands on the board, why, and what it asks of the person. */
export function boardStanding(
  run: LatestRun | null,
): Pick<ThreadSummary, "boardState" | "boardExplanation" | "attention"> {
  if (run?.pendingAsk) {
    const attention: ThreadAttention = { kind: run.pendingAsk, runId: run.pendingAskRunId ?? run.id };
    return { boardState: "waiting-on-you", boardExplanation: asks[run.pendingAsk], attention };
  }
  if (run?.status === "done" && run.attention) {
    const attention: ThreadAttention = { kind: "response", runId: run.id, need: run.attention };
    return { boardState: "waiting-on-you", boardExplanation: needs[run.attention], attention };
  }
  const { state, reason } = (run && statuses[run.status]) ?? {
    state: "conversation",
    reason: "A conversation on this device.",
  };
  return { boardState: state, boardExplanation: { reason, nextStep: null }, attention: null };
}
