import type { TokenCounts } from "../classifier-http/token-counts.ts";
import type { ClassifierFailure } from "../prompt-classifier/prompt-classification.ts";

export const DISPOSITIONS = [
  "complete",
  "optional_follow_up",
  "awaiting_user",
  "awaiting_action",
  "needs_review",
] as const;
export type Disposition = (typeof DISPOSITIONS)[number];

export const REPLY_REASONS = ["missing_input", "choice", "confirmation", "approval", "other"] as const;

/** What an answer leaves for the person to do. */
export type ResponseVerdict = {
  requestFulfilled?: boolean;
  /** The answer's own words for what it cannot go on without. */
  blockingRequest?: string | null;
  disposition: Disposition;
  /** The kind of reply that is needed. */
  reason: (typeof REPLY_REASONS)[number] | null;
  awaitedAction: "pr_decision" | null;
  awaitedPrUrls: string[];
  /** What the person has to do or to look at, in a few words. */
  summary: string | null;
};

/** What is stored with a finished run. */
export type ResponseClassification = ResponseVerdict & {
  tokens?: TokenCounts;
  failed: boolean;
  classifierModel: string;
  elapsedMs: number;
  failureReason?: ClassifierFailure;
};
