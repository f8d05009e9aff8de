import { z } from "zod";
import { uuidSchema } from "../ids.ts";
import {
  FORUM_BODY_MAX,
  FORUM_TITLE_MAX,
  forumReactionEmojiSchema,
  forumTopicStateSchema,
  forumTopicTypeSchema,
} from "./vocab.ts";

export const forumTitleSchema = z.string().min(1).max(FORUM_TITLE_MAX);
export const forumBodySchema = z.string().min(1).max(FORUM_BODY_MAX);
export const forumSearchSchema = z.string().max(200);

export const forumListInputSchema = z.object({
  projectId: uuidSchema,
  state: forumTopicStateSchema.optional(),
  topicType: forumTopicTypeSchema.optional(),
  /** Looked for in titles and posts. */
  search: forumSearchSchema.optional(),
  limit: z.int().min(1).max(200).optional(),
});
export const forumGetInputSchema = z.object({ topicId: uuidSchema });
export const forumCreateTopicInputSchema = z.object({
  projectId: uuidSchema,
  title: forumTitleSchema,
  topicType: forumTopicTypeSchema,
  body: forumBodySchema,
});
export const forumReplyInputSchema = z.object({ topicId: uuidSchema, body: forumBodySchema });
export const forumEditPostInputSchema = z.object({ postId: uuidSchema, body: forumBodySchema });
export const forumPostHistoryInputSchema = z.object({ postId: uuidSchema });
export const forumReactionInputSchema = z.object({ postId: uuidSchema, emoji: forumReactionEmojiSchema });
export const forumSetStateInputSchema = z.object({ topicId: uuidSchema, state: forumTopicStateSchema });
export const forumSetPinnedInputSchema = z.object({ topicId: uuidSchema, pinned: z.boolean() });

export const FORUM_EDIT_BODY_MESSAGE = `Post body must be between 1 and ${FORUM_BODY_MAX} characters.`;

/** The text that an edited post gets, or null when nothing or too much is left of it. */
export function forumEditedBody(body: string): string | null {
  return forumBodySchema.safeParse(body.trim()).data ?? null;
}

/** A pattern for SQL's LIKE, with the backslash as its escape character, that finds the text anywhere. */
export function forumContainsPattern(search: string): string {
  return `%${search.replace(/[\\%_]/g, "\\$&")}%`;
}
