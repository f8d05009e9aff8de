import { z } from "zod";
import { uuidSchema } from "../ids.ts";

/** One piece of history that a run was handed, or that was folded away to make room. */
const contextPieceSchema = z.object({
  source: z.string(),
  role: z.enum(["user", "assistant"]),
  runId: uuidSchema.optional(),
  tokens: z.number(),
  /** The start of the prompt of the run that the piece came from. */
  promptPreview: z.string().nullable(),
});

/** What went into a run's context, in estimated tokens. */
export const runContextManifestSchema = z.object({
  version: z.number(),
  capturedAt: z.string(),
  engineId: z.string(),
  model: z.string(),
  contextWindow: z.number().nullable(),
  /** The tokens that the context was allowed to fill. */
  inputBudget: z.number().nullable(),
  estimatedTokens: z.object({
    total: z.number(),
    systemPrompt: z.number(),
    context: z.number(),
    freshFiles: z.number(),
    prompt: z.number(),
  }),
  systemPromptBlocks: z.array(z.object({ label: z.string(), tokens: z.number() })),
  entries: z.array(
    contextPieceSchema.extend({
      /** Above 0 when the piece carried tool activity. */
      native: z.number(),
      text: z.string().optional(),
    }),
  ),
  /** What was dropped or folded to fit; null when everything did. */
  compaction: z
    .object({
      droppedCount: z.number(),
      forcedCount: z.number(),
      summarized: z.boolean(),
      dropReason: z.string().optional(),
      folded: z.array(contextPieceSchema),
    })
    .nullable(),
});
export type RunContextManifest = z.infer<typeof runContextManifestSchema>;

/** One of a thread's rolling summaries. */
export const contextSummarySchema = z.object({
  runId: uuidSchema,
  runPrompt: z.string(),
  runStartedAt: z.date(),
  /** Its place among the summaries of its run, from 0. */
  ordinal: z.number(),
  /** The run where the history starts that was kept as it is. */
  anchorRunId: uuidSchema.nullable(),
  anchorPrompt: z.string().nullable(),
  tokens: z.number(),
  relayed: z.boolean(),
  text: z.string(),
});
export type ContextSummary = z.infer<typeof contextSummarySchema>;

/** What the latest run with a context manifest was handed, and the thread's summaries, oldest run first. */
export const runContextViewSchema = z.object({
  run: z
    .object({
      id: uuidSchema,
      prompt: z.string(),
      startedAt: z.date(),
      /** The run's status, with "running" told as "streaming". */
      status: z.string(),
      model: z.string(),
    })
    .nullable(),
  manifest: runContextManifestSchema.nullable(),
  /** The provider's own count; null while the run has no result, and a field null that the provider left out. */
  providerUsage: z
    .object({
      firstRequestTokens: z.number().nullable(),
      contextTokens: z.number().nullable(),
      inputTokens: z.number().nullable(),
      cacheRead: z.number().nullable(),
    })
    .nullable(),
  lineage: z.array(contextSummarySchema),
});
export type RunContextView = z.infer<typeof runContextViewSchema>;
