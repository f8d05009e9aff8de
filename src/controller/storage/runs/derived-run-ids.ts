import { createHash } from "node:crypto";

/** The id of the one run that may be queued for the findings of a review. */
export function reviewFixRunId(reviewRunId: string): string {
  return derivedId(`tarn-local:review-fix:${reviewRunId}`);
}

/** The id of the one turn with which a standing goal may go on after a finished turn. */
export function goalContinuationRunId(runId: string): string {
  return derivedId(`tarn-local:goal-continuation:${runId}`);
}

const MAX_STAGE_KEY = 255;

/** The id of the run that a worker has under the main run that started it. */
export function workerRunId(parentRunId: string, workerId: string): string {
  const stage = `implementer:${workerId}`.slice(0, MAX_STAGE_KEY);
  return derivedId(`${parentRunId}\n${stage}`, 8);
}

/** The id of the run in which a worker of Tarn gets one message, however often it is sent. */
export function steeringRunId(scopeKey: string, threadId: string, requestKey: string): string {
  return derivedId(JSON.stringify(["tarn-steering", scopeKey, threadId, requestKey]), 4, "a");
}

/** The id of the run that a wake-up or a schedule starts when it fires for that time, counted from 1. */
export function wakeupRunId(wakeupId: string, occurrence: number): string {
  return derivedId(`tarn-thread-wakeup\n${wakeupId}\n${occurrence}`, 4);
}

/** An id in the form of a UUID, always the same for the same text. */
function derivedId(text: string, version: 4 | 5 | 8 = 5, fixedVariant?: string): string {
  const hex = createHash("sha256").update(text).digest("hex");
  const variant = fixedVariant ?? (8 + (Number.parseInt(hex[16]!, 16) & 3)).toString(16);
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-${version}${hex.slice(13, 16)}-${variant}${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}
