import { z } from "zod";
import { countSchema } from "../amounts.ts";
import { personSchema } from "../events/messages.ts";
import { fileChangeSchema } from "../events/progress.ts";
import { tokenUsageSchema, usageAccountingSchema } from "../events/run-result.ts";
import { uuidSchema } from "../ids.ts";
import { reasoningLevelSchema } from "./model-effort.ts";
import { modelSelectionSchema } from "./model-selection.ts";
import { threadRunSettingsSchema } from "./run-settings.ts";
import { threadModeSettingSchema } from "./thread-vocabulary.ts";

/** What a run may do with the workspace. */
export const runModeSchema = z.enum(["asking", "implementing", "research", "planning"]);
export type RunMode = z.infer<typeof runModeSchema>;

/** Where a prompt goes while its thread is busy: into the working run, or behind it as a turn of its own. */
export const queueIntentSchema = z.enum(["current_work", "next_task"]);
export type QueueIntent = z.infer<typeof queueIntentSchema>;

/** What a finished answer still asks of the person. */
export const attentionNeedSchema = z.enum(["reply", "action", "review"]);
export type AttentionNeed = z.infer<typeof attentionNeedSchema>;

export const conversationRunSchema = z.object({
  id: uuidSchema,
  /** "merged" is a prompt that the working run took in; it has that run as its parent. */
  status: z.enum(["preparing", "queued", "streaming", "done", "error", "cancelled", "merged"]),
  /** Empty while no engine is chosen. */
  engineId: z.string(),
  modelSelection: modelSelectionSchema,
  model: z.string(),
  requestedReasoningLevel: reasoningLevelSchema,
  effectiveReasoningLevel: reasoningLevelSchema.exclude(["auto"]).nullable(),
  reasoningResolution: z.enum(["provider-default", "explicit"]),
  prompt: z.string(),
  submittedAt: z.date(),
  /** The time of submission for a run that has not started. */
  startedAt: z.date(),
  endedAt: z.date().nullable(),
  /** From the start to the end. */
  wallDurationMs: countSchema.nullable(),
  /** From the submission to the end. */
  lifecycleDurationMs: countSchema.nullable(),
  mode: runModeSchema,
  classifiedMode: runModeSchema.nullable(),
  modeSource: z.enum(["classifier", "user_picked", "forced_downgrade"]),
  classification: z.unknown(),
  responseAttentionNeed: attentionNeedSchema.nullable(),
  promptOrigin: z.enum(["manual", "automation"]),
  /** The ended run whose prompt it repeats. */
  replaces: uuidSchema.optional(),
  cost: z.number().nullable(),
  costBreakdown: z.record(z.string(), z.number()).nullable(),
  usageAccounting: usageAccountingSchema.nullable(),
  errorMessage: z.string().nullable(),
  usage: tokenUsageSchema.nullable(),
  fileChanges: z.array(fileChangeSchema),
  toolCallCount: countSchema,
  browserTested: z.boolean(),
  contextTokens: z.int().positive().nullable(),
  contextWindow: z.int().positive().nullable(),
  billableCost: z.number().nullable(),
  providerCost: z.number().nullable(),
  costBasis: z.string().nullable(),
  credentialKind: z.enum(["api-key", "oauth-chatgpt", "desktop-local"]).nullable(),
  credentialScope: z.enum(["global", "org", "user"]).nullable(),
  classificationCost: z.number().nullable(),
  parentRunId: uuidSchema.nullable(),
  contextualFollowupOfRunId: uuidSchema.nullable(),
  botSlug: z.string().nullable(),
  reviewFixOfRunId: uuidSchema.nullable(),
  queueIntent: queueIntentSchema,
  finishingAction: z.enum(["automatic", "defer", "finalize"]).optional(),
  author: personSchema.nullable(),
  cancelledBy: personSchema.nullable().optional(),
  attachments: z.array(
    z.object({ id: uuidSchema, filename: z.string(), mediaType: z.string(), byteSize: countSchema }),
  ),
  attachmentDiagnostics: z.array(
    z.object({
      fileId: z.string(),
      filename: z.string(),
      status: z.enum(["attached", "skipped"]),
      reason: z.string(),
      message: z.string(),
      mediaType: z.string(),
      byteSize: countSchema,
      httpStatus: z.int().optional(),
    }),
  ),
  contextMessages: z.array(
    z.object({
      id: z.string(),
      ordinal: countSchema,
      role: z.enum(["user", "assistant"]),
      source: z.string(),
      text: z.string(),
      metadata: z.unknown(),
    }),
  ),
  stageArtifacts: z.array(z.object({ kind: z.string(), payload: z.unknown(), updatedAt: z.date() })),
});
export type ConversationRun = z.infer<typeof conversationRunSchema>;

export const productConversationThreadSchema = z.object({
  id: uuidSchema,
  /** Empty while a thread that was made ahead has no request yet. */
  title: z.string().nullable(),
  projectId: uuidSchema,
  projectName: z.string(),
  modeSetting: threadModeSettingSchema,
  runSettings: threadRunSettingsSchema.nullable(),
  archivedAt: z.date().nullable(),
  forkedFromRunId: uuidSchema.nullable(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
export type ProductConversationThread = z.infer<typeof productConversationThreadSchema>;

/** What keeps a thread's queue from starting. */
export const threadQueueBlockSchema = z.discriminatedUnion("reason", [
  z.object({ reason: z.literal("claude-subscription") }),
  z.object({ reason: z.literal("org-concurrency"), activeRuns: countSchema, limit: countSchema }),
  z.object({ reason: z.literal("runner-slot"), ahead: countSchema }),
]);
export type ThreadQueueBlock = z.infer<typeof threadQueueBlockSchema>;

/** What a window loads when it opens a thread: the thread and its runs, newest first, without their events. */
export const productConversationSchema = z.object({
  thread: productConversationThreadSchema,
  runs: z.array(conversationRunSchema),
  queueBlock: threadQueueBlockSchema.nullable(),
});
export type ProductConversation = z.infer<typeof productConversationSchema>;
