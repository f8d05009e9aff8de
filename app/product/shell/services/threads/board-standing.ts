import type { LocalThreadSummary } from "#ipc/threads.ts";
import { type BoardStateInput, deriveBoardStateDetails } from "#shared/product/board-state/board-state.ts";
import type { ThreadAttention, ThreadSummary } from "../../base/thread-summary.ts";

type LatestRun = NonNullable<LocalThreadSummary["latestRun"]>;

/** Where the thread stands on the board, why, and what it asks of the person. */
export function boardStanding({
  delivered = [],
  isUncommitted,
  isUnapplied,
  latestRun: run,
  goesOn,
}: Pick<LocalThreadSummary, "delivered" | "goesOn" | "isUncommitted" | "isUnapplied" | "latestRun">): Pick<
  ThreadSummary,
  "boardState" | "boardExplanation" | "attention"
> {
  const attention = attentionOf(run);
  const { state, explanation } = deriveBoardStateDetails({
    attention,
    responseAttentionSummary: run?.attentionSummary,
    ...statusFacts(run, goesOn === "working"),
    isUncommitted,
    isUnapplied,
    repos: delivered.map(({ pullRequest, ...repo }) => ({ ...repo, prStatus: pullRequest?.status ?? null })),
  });
  return {
    boardState: state,
    // The list does not tell what a thread did, only that nothing is left to do.
    boardExplanation:
      state === "conversation" ? { reason: "A conversation on this device.", nextStep: null } : explanation,
    attention,
  };
}

function attentionOf(run: LatestRun | null): ThreadAttention | null {
  if (run?.pendingAsk) return { kind: run.pendingAsk, runId: run.pendingAskRunId ?? run.id };
  if (run?.status === "done" && run.attention) return { kind: "response", runId: run.id, need: run.attention };
  return null;
}

/** What follows an answer, such as its commit, is work as well. */
function statusFacts(
  run: LatestRun | null,
  isWorking: boolean,
): Pick<BoardStateInput, "latestStatus" | "hasActiveRun" | "hasActiveTopLevelRun"> {
  if (run?.status === "preparing" || run?.status === "running")
    return { latestStatus: "streaming", hasActiveRun: true };
  // Whoever merged the work made do without what had failed.
  const status = run?.isMergedSince ? "done" : (run?.status ?? null);
  return { latestStatus: status, hasActiveRun: isWorking, hasActiveTopLevelRun: false };
}
