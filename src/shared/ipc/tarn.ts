import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { attentionNeedSchema } from "#shared/product/conversation.ts";
import { promptAttachmentsSchema } from "#shared/product/prompt-attachments.ts";
import { threadBoardStateSchema } from "#shared/product/thread-vocabulary.ts";
import { operation } from "./envelope.ts";

/** Where Tarn acts: in one project, or without one on the whole device. */
export const tarnScopeSchema = z.strictObject({ projectId: uuidSchema.optional() });
export type TarnScope = z.infer<typeof tarnScopeSchema>;

export const tarnContextSchema = z.strictObject({
  /** "tarn" is the project behind the whole device's conversation. */
  project: z.strictObject({ id: uuidSchema, name: z.string(), kind: z.enum(["project", "tarn"]) }).nullable(),
  /** The forum topic of the conversation; null before the first message. */
  topicId: uuidSchema.nullable(),
  enabled: z.boolean(),
  replyFailed: z.boolean(),
  working: z.boolean(),
  lastError: z.string().nullable(),
});
export type TarnContext = z.infer<typeof tarnContextSchema>;

/** A worker thread in the work of a topic. */
export const tarnWorkstreamSchema = z.strictObject({
  threadId: uuidSchema,
  latestRunId: uuidSchema.nullable(),
  title: z.string(),
  itemStatus: z.string(),
  createdAt: z.string(),
  status: z.enum([
    "running",
    "verifying",
    "stopping",
    "awaiting_input",
    "ready_for_review",
    "needs_attention",
    "accepted",
    "dismissed",
  ]),
  branchName: z.string().nullable(),
  previewUrl: z.string().nullable(),
  summary: z.string().nullable(),
  goalState: z.string().nullable(),
  budgetUsd: z.number().nullable(),
  criteria: z.array(z.strictObject({ text: z.string(), status: z.string() })),
});
export type TarnWorkstream = z.infer<typeof tarnWorkstreamSchema>;

/** Where the work that a forum topic is about stands. */
export const tarnTopicWorkSchema = z.strictObject({
  status: z.enum(["needs_you", "in_progress", "ready_for_review", "needs_attention", "backlog", "closed"]),
  nextStep: z.string(),
  leadWorking: z.boolean(),
  needsYou: z.boolean(),
  requests: z.array(z.strictObject({ id: z.string(), postId: z.string().nullable(), body: z.string().nullable() })),
  goal: z
    .strictObject({ id: z.string(), title: z.string(), criteria: z.string().nullable(), status: z.string() })
    .nullable(),
  workstreams: z.array(tarnWorkstreamSchema),
});
export type TarnTopicWork = z.infer<typeof tarnTopicWorkSchema>;

export const tarnOverviewSchema = z.strictObject({
  truncated: z.boolean(),
  topics: z
    .array(
      z.strictObject({
        id: uuidSchema,
        projectId: uuidSchema,
        projectName: z.string(),
        title: z.string(),
        updatedAt: z.string(),
        work: tarnTopicWorkSchema,
      }),
    )
    .max(100),
});
export type TarnOverview = z.infer<typeof tarnOverviewSchema>;

/** A thread that Tarn commissioned. */
export const tarnWorkerSchema = z.strictObject({
  id: uuidSchema,
  title: z.string(),
  projectName: z.string(),
  /** Null when the device's Tarn commissioned it, not the project's. */
  ownerProjectId: uuidSchema.nullable(),
  reviewState: z.enum(["open", "resolved", "dismissed"]).optional(),
  boardState: threadBoardStateSchema,
  attention: z
    .strictObject({
      kind: z.enum(["question", "permission", "response"]),
      need: attentionNeedSchema.nullable().optional(),
    })
    .nullable(),
  activity: z.string().nullable(),
  model: z.string().nullable(),
  reasoningLevel: z.string().nullable(),
  topicId: uuidSchema.nullable(),
});
export type TarnWorker = z.infer<typeof tarnWorkerSchema>;

export const tarnTeamSchema = z.strictObject({ truncated: z.boolean(), workers: z.array(tarnWorkerSchema).max(50) });
export type TarnTeam = z.infer<typeof tarnTeamSchema>;

export const tarn = {
  "tarn.context": operation(tarnScopeSchema, tarnContextSchema),
  "tarn.enable": operation(tarnScopeSchema, z.strictObject({ projectId: uuidSchema })),
  "tarn.send": operation(
    tarnScopeSchema.extend({
      /** Made once for each message and kept across retries, so that it is posted once. */
      requestId: uuidSchema,
      body: z.string().trim().min(1).max(64_000),
      attachments: promptAttachmentsSchema.optional(),
    }),
    z.strictObject({ topicId: uuidSchema, postId: uuidSchema }),
  ),
  "tarn.overview": operation(tarnScopeSchema, tarnOverviewSchema),
  "tarn.team": operation(tarnScopeSchema, tarnTeamSchema),
};
