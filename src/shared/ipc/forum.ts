import { z } from "zod";
import {
  forumCreateTopicInputSchema,
  forumEditPostInputSchema,
  forumGetInputSchema,
  forumListInputSchema,
  forumPostHistoryInputSchema,
  forumReactionInputSchema,
  forumReplyInputSchema,
  forumSetPinnedInputSchema,
  forumSetStateInputSchema,
} from "#shared/forum/inputs.ts";
import { FORUM_BODY_MAX, FORUM_TITLE_MAX, forumPostKindSchema } from "#shared/forum/vocab.ts";
import { MAX_FORUM_MEDIA_BYTES } from "#shared/forum-media.ts";
import { uuidSchema } from "#shared/ids.ts";
import { noReply, noRequest, operation } from "./envelope.ts";

/** The largest attachment in base64. */
const FORUM_ATTACHMENT_BASE64_MAX = 4 * Math.ceil(MAX_FORUM_MEDIA_BYTES / 3);

/** How many posts of a topic and versions of a post are shown, the newest ones. */
export const MOST_TOPIC_POSTS = 5_000;
export const MOST_POST_VERSIONS = 1_000;
/** How many bots a topic is shown to wait for, the longest awaited ones. */
export const MOST_WAITING_ON = 50;

const count = z.int().min(0);
const time = z.string().max(64);
const botSlug = z.string().max(100);
const postBody = z.string().max(FORUM_BODY_MAX);

/** The person, or a bot. */
export const localForumAuthorSchema = z.strictObject({
  userId: z.string().max(100).nullable(),
  botSlug: botSlug.nullable(),
  /** The controller leaves the person's name to main. */
  name: z.string().max(300).nullable(),
  avatarUrl: z.null(),
  title: z.null(),
});
export type LocalForumAuthor = z.infer<typeof localForumAuthorSchema>;

const topic = z.strictObject({
  id: uuidSchema,
  projectId: uuidSchema,
  title: z.string().max(FORUM_TITLE_MAX),
  topicType: z.string().max(40),
  state: z.string().max(40),
  pinned: z.boolean(),
  author: localForumAuthorSchema,
  lastPostAt: time,
  createdAt: time,
});

export const localForumTopicSummarySchema = topic.extend({
  lastReplyAuthor: localForumAuthorSchema.nullable(),
  replyCount: count,
});
export type LocalForumTopicSummary = z.infer<typeof localForumTopicSummarySchema>;

export const localForumPostSchema = z.strictObject({
  id: uuidSchema,
  body: postBody,
  author: localForumAuthorSchema,
  /** The run that a bot posted from, and that run's thread. */
  sourceRunId: uuidSchema.nullable(),
  sourceThreadId: uuidSchema.nullable(),
  kind: forumPostKindSchema,
  editedAt: time.nullable(),
  reactions: z
    .array(z.strictObject({ emoji: z.string().max(16), count: count.min(1), reactedByMe: z.boolean() }))
    .max(16),
  createdAt: time,
});
export type LocalForumPost = z.infer<typeof localForumPostSchema>;

export const localForumTopicSchema = topic.extend({
  sourceThreadId: uuidSchema.nullable(),
  projectName: z.string().max(500),
  posts: z.array(localForumPostSchema).max(MOST_TOPIC_POSTS),
});
export type LocalForumTopic = z.infer<typeof localForumTopicSchema>;

/** A bot that a topic still expects an answer from. */
export const localForumWaitingOnSchema = z.strictObject({
  id: uuidSchema,
  kind: z.literal("bot"),
  botSlug,
  userId: z.null(),
  /** It is answering; otherwise its turn has yet to come. */
  working: z.boolean(),
  askedByBotSlug: botSlug.nullable(),
  createdAt: time,
  /** The run in which it answers, by which it can be stopped. */
  runId: uuidSchema.optional(),
});
export type LocalForumWaitingOn = z.infer<typeof localForumWaitingOnSchema>;

export const localForumTopicReplySchema = localForumTopicSchema.extend({
  waitingOn: z.array(localForumWaitingOnSchema).max(MOST_WAITING_ON),
});
export type LocalForumTopicReply = z.infer<typeof localForumTopicReplySchema>;

export const localForumMentionablesSchema = z.strictObject({
  targets: z
    .array(
      z.strictObject({
        kind: z.literal("bot"),
        handle: z.string().max(40),
        slug: botSlug,
        name: z.string().max(200),
      }),
    )
    .max(20),
});
export type LocalForumMentionables = z.infer<typeof localForumMentionablesSchema>;

/** An earlier text of a post, and when an edit replaced it. */
export const localForumPostVersionSchema = z.strictObject({ body: postBody, editedAt: time });
export type LocalForumPostVersion = z.infer<typeof localForumPostVersionSchema>;

/** A stored file, with the Markdown that shows it in a post. */
export const localForumUploadSchema = z.strictObject({
  id: uuidSchema,
  url: z.string().max(200),
  markdown: z.string().max(2_000),
});
export type LocalForumUpload = z.infer<typeof localForumUploadSchema>;

export const localForumAttachmentMetadataSchema = z.strictObject({
  mediaType: z.string().max(100),
  filename: z.string().max(255),
  byteSize: count,
});
export type LocalForumAttachmentMetadata = z.infer<typeof localForumAttachmentMetadataSchema>;

const ok = z.strictObject({ ok: z.literal(true) });
const attachment = z.strictObject({ id: uuidSchema });

export const forum = {
  "forum.list": operation(forumListInputSchema.strict(), z.array(localForumTopicSummarySchema).max(200)),
  "forum.get": operation(forumGetInputSchema.strict(), localForumTopicReplySchema),
  "forum.mentionables": operation(noRequest, localForumMentionablesSchema),
  "forum.createTopic": operation(
    forumCreateTopicInputSchema.strict(),
    z.strictObject({ topicId: uuidSchema, postId: uuidSchema }),
  ),
  "forum.reply": operation(forumReplyInputSchema.strict(), z.strictObject({ postId: uuidSchema })),
  "forum.editPost": operation(forumEditPostInputSchema.strict(), ok),
  "forum.postHistory": operation(
    forumPostHistoryInputSchema.strict(),
    z.array(localForumPostVersionSchema).max(MOST_POST_VERSIONS),
  ),
  "forum.toggleReaction": operation(
    forumReactionInputSchema.strict(),
    /** Whether the reaction is on now. */
    z.strictObject({ reacted: z.boolean() }),
  ),
  "forum.setState": operation(forumSetStateInputSchema.strict(), ok),
  "forum.setPinned": operation(forumSetPinnedInputSchema.strict(), ok),
  "forum.uploadAttachment": operation(
    z.strictObject({
      projectId: uuidSchema,
      filename: z.string().min(1).max(255),
      mediaType: z.string().min(1).max(100),
      /** The bytes in base64. */
      data: z.string().min(1).max(FORUM_ATTACHMENT_BASE64_MAX),
    }),
    localForumUploadSchema,
  ),
  /** Main shows the attachment in a window of its own. */
  "forum.openAttachment": operation(attachment, noReply),
  "forum.attachmentMetadata": operation(attachment, localForumAttachmentMetadataSchema.nullable()),
};
