import type { ReviewModelChoice } from "#ipc/review.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type ReviewRequest = { reviewerKeys: readonly string[]; reviewerModel?: ReviewModelChoice | undefined };
export type ReviewService = ReturnType<typeof createReviewService>;

/** Has other agents read what a thread changed, and the thread's agent repair what they find. */
export function createReviewService(bridge: Pick<WindowBridge, "invoke">) {
  return {
    nextStep: (threadId: string, options?: { signal?: AbortSignal | undefined }) =>
      callOperation(bridge, "review.nextStep", { threadId }, options),
    run: (threadId: string, { reviewerKeys, reviewerModel }: ReviewRequest) =>
      callOperation(bridge, "review.run", {
        threadId,
        reviewerKeys: [...reviewerKeys],
        ...(reviewerModel && { reviewerModel }),
      }),
    /** Repairs the findings at these places of the review's list. */
    fix: (threadId: string, stageRunId: string, findings: readonly number[]) =>
      callOperation(bridge, "review.fix", { threadId, stageRunId, findings: [...findings] }),
    /** The model of all later reviews; null for that of the reviewed work. */
    setModel: (reviewerModel: ReviewModelChoice | null) => callOperation(bridge, "review.setModel", { reviewerModel }),
  };
}
