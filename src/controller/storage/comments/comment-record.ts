/*
 * Turns rows of thread_comments into the comments that leave the controller. A query selects
 * COMMENT_COLUMNS, casts what it gets to CommentRow, and hands each row to toComment or to one of
 * the two readers of a single JSON column. A column whose JSON no longer fits its schema reads as
 * null, so an old comment still appears, only without that part.
 */
import type { z } from "zod";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { commentMentionSchema } from "#ipc/comments.ts";
import { type CommentLocation, CommentLocationSchema } from "#shared/comment-location.ts";
import { type ModelConsultation, modelConsultationSchema } from "#shared/comments/model-consultation.ts";
import { Refusal } from "#shared/refusal.ts";

/** Declines a comment, or whom it asks, with the sentence for the person. */
export class CommentRefused extends Refusal {}

export type CommentRow = {
  id: string;
  threadId: string;
  parentId: string | null;
  authorKind: "person" | "model";
  authorName: string;
  engineId: string | null;
  body: string;
  location: string | null;
  mentions: string;
  consultation: string | null;
  createdAt: string;
};

/**
 * The aliases have to match the fields of CommentRow, since the rows are cast to it without a
 * check.
 */
export const COMMENT_COLUMNS = `
  id, thread_id AS threadId, parent_comment_id AS parentId, author_kind AS authorKind, author_name AS authorName,
  author_engine_id AS engineId, body, location_json AS location, mentions_json AS mentions,
  consultation_json AS consultation, created_at AS createdAt`;

/** A comment as it leaves the controller. What is stored of it in a form that does not hold any more is left out. */
export function toComment(row: CommentRow): LocalThreadComment {
  const location = locationOf(row);
  // Only the first mention of a model is passed on, and a list that fails its schema counts as no
  // mention.
  const mentioned = readJson(commentMentionSchema.array(), row.mentions)?.find(({ kind }) => kind === "model");
  const modelConsultation = consultationOf(row);
  return {
    id: row.id,
    threadId: row.threadId,
    source: "comment",
    authorExternalId: row.engineId,
    authorName: row.authorName,
    authorAvatarUrl: null,
    body: row.body,
    occurredAt: row.createdAt,
    attachments: [],
    metadata: {
      ...(row.parentId && { parentCommentId: row.parentId }),
      ...(location && { location }),
      ...(mentioned?.kind === "model" && {
        mentionedModel: { engineId: mentioned.engineId, handle: mentioned.handle },
      }),
      ...(modelConsultation && { modelConsultation }),
    },
  };
}

export function locationOf({ location }: Pick<CommentRow, "location">): CommentLocation | null {
  return readJson(CommentLocationSchema, location);
}

export function consultationOf({ consultation }: Pick<CommentRow, "consultation">): ModelConsultation | null {
  return readJson(modelConsultationSchema, consultation);
}

function readJson<Schema extends z.ZodType>(schema: Schema, json: string | null): z.infer<Schema> | null {
  // Only the schema check is lenient: text that is not JSON at all makes JSON.parse throw.
  return json === null ? null : (schema.safeParse(JSON.parse(json)).data ?? null);
}
