import { z } from "zod";
import { countSchema, dollarsSchema } from "../amounts.ts";

/** The tokens that a run used so far, or in total. */
export const tokenUsageSchema = z.object({
  inputTokens: countSchema,
  outputTokens: countSchema,
  /** Prompt tokens read from the provider's cache. */
  cacheRead: countSchema.default(0),
  /** Prompt tokens written to the provider's cache. */
  cacheCreate: countSchema.default(0),
});
export type TokenUsage = z.infer<typeof tokenUsageSchema>;

/** Whether the usage figures are complete. */
export const usageAccountingSchema = z.object({
  status: z.enum(["pending", "partial", "complete"]),
  startedCalls: countSchema,
  /** Model calls that ended and reported their usage. */
  completedCalls: countSchema,
});
export type UsageAccounting = z.infer<typeof usageAccountingSchema>;

export const runErrorSchema = z.object({
  /** For programs, as the producer chose it. */
  code: z.string(),
  /** For the person. */
  message: z.string(),
  /** What the provider reported before it failed, so that money spent does not read as none. */
  usage: tokenUsageSchema.optional(),
  usageAccounting: usageAccountingSchema.optional(),
  elapsedMs: countSchema.optional(),
  model: z.string().optional(),
  cost: dollarsSchema.optional(),
});
export type RunError = z.infer<typeof runErrorSchema>;

/** What the provider told about a run. */
export const providerRunDetailsSchema = z.object({
  provider: z.string(),
  responseId: z.string().optional(),
  /** The model after the provider's routing. */
  resolvedModel: z.string().optional(),
  /** The model that the session started on, before any fallback after a refusal. */
  sessionModel: z.string().optional(),
  stopReason: z.string().nullable().optional(),
  terminalReason: z.string().optional(),
  numTurns: countSchema.optional(),
  durationApiMs: countSchema.optional(),
  /** Time to the first token. */
  ttftMs: countSchema.optional(),
  apiErrorStatus: z.int().nullable().optional(),
  permissionDenials: z.array(z.object({ toolName: z.string(), toolUseId: z.string() })).optional(),
  modelUsage: z
    .record(
      z.string(),
      z.object({
        inputTokens: countSchema,
        outputTokens: countSchema,
        cacheRead: countSchema,
        cacheCreate: countSchema,
        cost: dollarsSchema,
        webSearchRequests: countSchema.optional(),
        contextWindow: z.int().min(1).optional(),
        maxOutputTokens: z.int().min(1).optional(),
        canonicalModel: z.string().optional(),
        provider: z.string().optional(),
      }),
    )
    .optional(),
  fastModeState: z.string().optional(),
  fastModeDisabledReason: z.string().optional(),
  /** How many warnings of each kind there were. Their texts are not kept. */
  warningCounts: z.record(z.string(), countSchema).optional(),
  /** How often each shape of the provider's stream came, so that a change of its protocol shows. */
  eventCounts: z.record(z.string(), countSchema).optional(),
});
export type ProviderRunDetails = z.infer<typeof providerRunDetailsSchema>;

/** How a run ended, what it answered and what it used. */
export const runResultSchema = z.object({
  outcome: z.enum(["done", "error", "cancelled"]),
  stopReason: z
    .enum(["stop", "length", "tool-calls", "content-filter", "step-cap", "stuck", "error", "other", "unknown"])
    .optional(),
  /** The run ended with a change that nobody verified, although its orchestration verifies. */
  verificationShortfall: z
    .enum(["cap-exhausted", "verifier-failed", "implementation-unverified", "review-incomplete"])
    .optional(),
  /** The verifier reported issues, and the run ended without touching the workspace again. */
  verificationFindings: z.object({ critical: countSchema, major: countSchema, minor: countSchema }).optional(),
  finalMessage: z.string().optional(),
  usage: tokenUsageSchema,
  usageAccounting: usageAccountingSchema.optional(),
  elapsedMs: countSchema,
  model: z.string(),
  cost: dollarsSchema.default(0),
  error: runErrorSchema.optional(),
  contextWindow: z.int().min(1).optional(),
  /** The size of the latest prompt, which unlike `usage` never exceeds one window. */
  contextTokens: countSchema.optional(),
  /** The size of the first request's prompt. */
  firstRequestTokens: countSchema.optional(),
  failedToolCalls: countSchema.optional(),
  providerDetails: providerRunDetailsSchema.optional(),
});
export type RunResult = z.infer<typeof runResultSchema>;
