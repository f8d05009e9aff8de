import { z } from "zod";
import { countSchema } from "../amounts.ts";
import { uuidSchema } from "../ids.ts";

const textsSchema = z.array(z.string());

/** What a summary keeps of the turns that it replaces in a model's context. */
export const compactionSummarySchema = z.object({
  goal: z.string(),
  constraints: textsSchema,
  progress: z.object({ done: textsSchema, inProgress: textsSchema, blocked: textsSchema }),
  keyDecisions: textsSchema,
  workingPatterns: textsSchema,
  failedApproaches: textsSchema,
  nextSteps: textsSchema,
  relevantFiles: textsSchema,
});
export type CompactionSummary = z.infer<typeof compactionSummarySchema>;

/** Sent before summarizing, which may take a while. */
export const compactionStartSchema = z.object({ fromTokens: countSchema, toTokens: countSchema });
export type CompactionStart = z.infer<typeof compactionStartSchema>;

export const compactionSchema = z.object({
  turns: countSchema,
  fromTokens: countSchema,
  toTokens: countSchema,
  model: z.string(),
  elapsedMs: countSchema,
  /** False when summarizing failed and the oldest turns were dropped instead. */
  summarized: z.boolean(),
  /** The stored boundary of the context. */
  contextWindowId: uuidSchema.optional(),
  /** Why summarizing failed. */
  reason: z.string().optional(),
  /** The summary as the model wrote it. */
  summary: z.string().optional(),
  structured: compactionSummarySchema.optional(),
});
export type Compaction = z.infer<typeof compactionSchema>;
