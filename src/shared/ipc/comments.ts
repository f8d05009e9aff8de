import { z } from "zod";
import { CommentLocationSchema } from "#shared/comment-location.ts";
import {
  COMMENT_BODY_MAX,
  commentBodySchema,
  hasOneConsultant,
  mentionHandleSchema,
  ONE_CONSULTANT,
  specialistSlugSchema,
} from "#shared/comments/comment-input.ts";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";

/** Whom a comment mentions, as it is stored. */
export const commentMentionSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("model"), engineId: z.string().min(1).max(200), handle: mentionHandleSchema }),
  z.strictObject({ kind: z.literal("specialist"), slug: specialistSlugSchema, handle: mentionHandleSchema }),
  z.strictObject({ kind: z.literal("person"), userId: uuidSchema, handle: mentionHandleSchema }),
]);
export type CommentMention = z.infer<typeof commentMentionSchema>;

export const localThreadCommentSchema = z.strictObject({
  id: uuidSchema,
  threadId: uuidSchema,
  source: z.literal("comment"),
  /** The engine id of a model that wrote it. */
  authorExternalId: z.string().max(200).nullable(),
  authorName: z.string().max(200),
  authorAvatarUrl: z.null(),
  body: z.string().max(COMMENT_BODY_MAX),
  occurredAt: z.string(),
  attachments: z.tuple([]),
  /** What it answers, where it is pinned, whom it asks and who answers it, each under a name of its own. */
  metadata: z.record(z.string(), z.unknown()),
});
export type LocalThreadComment = z.infer<typeof localThreadCommentSchema>;

export const mentionableBotSchema = z.strictObject({
  kind: z.literal("bot"),
  handle: z.string().max(100),
  slug: z.string().max(100),
  name: z.string().max(200),
});
export type MentionableBot = z.infer<typeof mentionableBotSchema>;

export const createCommentRequestSchema = z
  .strictObject({
    threadId: uuidSchema,
    body: commentBodySchema,
    /** Made once for each comment and kept across retries, so that it is stored once. */
    submissionId: uuidSchema,
    parentCommentId: uuidSchema.optional(),
    location: CommentLocationSchema.optional(),
    mentionedUserIds: z.array(uuidSchema).max(0, "There is nobody else to mention on this device.").optional(),
    mentionedModel: z.strictObject({ engineId: z.string().min(1).max(300), handle: mentionHandleSchema }).optional(),
    mentionedBot: z.strictObject({ slug: specialistSlugSchema }).optional(),
  })
  .refine(hasOneConsultant, ONE_CONSULTANT);
export type CreateCommentRequest = z.infer<typeof createCommentRequestSchema>;

export const comments = {
  "threads.comments": operation(
    z.strictObject({ threadId: uuidSchema }),
    z.strictObject({ comments: z.array(localThreadCommentSchema).max(5_000) }),
  ),
  "threads.mentionables": operation(
    z.strictObject({
      query: z.string().max(100).default(""),
      limit: z.int().min(1).max(20).default(20),
      includeBots: z.boolean().default(false),
    }),
    z.strictObject({
      /** People, of whom this device knows no others. */
      targets: z.tuple([]),
      bots: z.array(mentionableBotSchema).max(50),
    }),
  ),
  "threads.comment": operation(
    createCommentRequestSchema,
    z.strictObject({
      comment: localThreadCommentSchema,
      /** The reply in which the asked model or specialist answers. */
      consultation: localThreadCommentSchema.nullable(),
    }),
  ),
};
