/** Who pays for a model call: the person for each token, their subscription, or nobody. */
export const COST_BASES = ["api-key", "subscription", "local", "unknown"] as const;
export type CostBasis = (typeof COST_BASES)[number];

/** The parts that a run's cost consists of: its own model calls, and those that were made for it. */
export const COST_PARTS = [
  "run",
  "subagent",
  "advisor",
  "vision",
  "webSearch",
  "summarizer",
  "classification",
  "responseClassification",
  "narration",
  "imageGeneration",
  "codeMode",
] as const;
export type CostPart = (typeof COST_PARTS)[number];
