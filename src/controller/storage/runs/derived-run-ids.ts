import { createHash } from "node:crypto";

/** The id of the one run that may be queued for the findings of a review. */
export function reviewFixRunId(reviewRunId: string): string {
  return derivedId(`tarn-local:review-fix:${reviewRunId}`);
}

/** The id of the one turn with which a standing goal may go on after a finished turn. */
export function goalContinuationRunId(runId: string): string {
  return derivedId(`tarn-local:goal-continuation:${runId}`);
}

/** An id in the form of a version 5 UUID, always the same for the same text. */
function derivedId(text: string): string {
  const hex = createHash("sha256").update(text).digest("hex");
  const variant = (8 + (Number.parseInt(hex[16]!, 16) & 3)).toString(16);
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-5${hex.slice(13, 16)}-${variant}${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}
