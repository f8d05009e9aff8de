import type { TokenCounts } from "../classifier-http/token-counts.ts";

export const CLASSIFIED_MODES = ["asking", "implementing", "research"] as const;
export type ClassifiedMode = (typeof CLASSIFIED_MODES)[number];

/** What a model says of a prompt. */
export type ClassifiedPrompt = {
  intent: ClassifiedMode;
  taskSize: "small" | "large";
  /** What the request changes, in the model's words. */
  modifies: string[];
  branchName: string;
  malicious: boolean;
  title: string;
  projectName: string;
  subdomain: string;
  /** The prompt asks to spread the work over new threads. */
  fanout: boolean;
  /** It asks to build a plan. */
  buildPlan: boolean;
  /** The person's own words for the model that is to do the task. */
  requestedModel?: string;
};

/** One call of a model. */
export type ClassifierAttempt = {
  provider: string;
  modelId: string;
  model: string;
  status: "success" | "failed";
  elapsedMs: number;
  reason?: "empty_response" | "unparseable_response" | "exception";
  error?: string;
  tokens?: TokenCounts;
};

export type ClassifierFailure =
  "missing_models" | "classifier_unavailable" | "classifier_error" | "all_attempts_failed";

/** What is stored with a run. One that failed is made from the prompt alone. */
export type PromptClassification = ClassifiedPrompt & {
  mode: ClassifiedMode;
  tokens?: TokenCounts;
  failed: boolean;
  /** Which model answered; empty when none did. */
  classifierModel: string;
  attempts?: ClassifierAttempt[];
  failureReason?: ClassifierFailure;
  elapsedMs: number;
};
