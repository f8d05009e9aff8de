import type { PredefinedReviewer } from "#lib/bots/review-dimensions.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Place } from "../../workspace/records.ts";
import type { StageEnd } from "../stage-engine.ts";
import type { ReviewerEngine } from "./reviewer-engine.ts";

/** The run under which a review stands. */
export const REVIEW_BOT_SLUG = "code_reviewer";
/** What a review's run says when it ends well. */
export const REVIEW_COMPLETE = "review complete";

/** What reviews leave at their runs, by the names under which the window and the next start look for it. */
export const REVIEW_ARTIFACTS = {
  request: "code_review.request",
  result: "code_review.result",
  summary: "code_review.summary",
  fix: "code_review.fix",
  fixSkipped: "code_review.fix_skipped",
} as const;

/** A review reads once. */
export const ONE_PASS = { iteration: 1, maxLoops: 1 };

/** A review under way. */
export type LiveReview = {
  run: Run;
  /** The run whose work it reads. */
  reviewedRunId: string;
  place: Place;
  engine: ReviewerEngine;
  reviewers: readonly PredefinedReviewer[];
  /** Aborts with a sentence when something else than the person ends the review. */
  stop: AbortController;
  /** What stops a single reviewer, by its run. */
  reviewerStops: Map<string, AbortController>;
};

/** How a run ends that was stopped. */
export function stoppedEnd({ reason }: AbortSignal): { status: "error" | "cancelled"; event: NonNullable<StageEnd> } {
  return typeof reason === "string"
    ? { status: "error", event: { code: "LOCAL_INTERRUPTED", message: reason } }
    : { status: "cancelled", event: { code: "CANCELLED", message: "Stopped." } };
}
