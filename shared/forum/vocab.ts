import { z } from "zod";

export const FORUM_TOPIC_TYPES = [
  "request",
  "question",
  "finding",
  "review_request",
  "proposal",
  "decision",
  "incident",
  "status",
] as const;
export const forumTopicTypeSchema = z.enum(FORUM_TOPIC_TYPES);
export type ForumTopicType = z.infer<typeof forumTopicTypeSchema>;

export const FORUM_TOPIC_STATES = ["open", "clarifying", "answered", "closed"] as const;
export const forumTopicStateSchema = z.enum(FORUM_TOPIC_STATES);
export type ForumTopicState = z.infer<typeof forumTopicStateSchema>;

/** Thumbs up, red heart, party popper, eyes. The heart ends in the selector that makes it colourful. */
export const FORUM_REACTION_EMOJI = ["\u{1F44D}", "\u{2764}\u{FE0F}", "\u{1F389}", "\u{1F440}"] as const;
export const forumReactionEmojiSchema = z.enum(FORUM_REACTION_EMOJI);
export type ForumReactionEmoji = z.infer<typeof forumReactionEmojiSchema>;

/** An interim acknowledgement says that a specialist is on it; the reply follows. */
export const FORUM_POST_KINDS = ["reply", "interim_ack"] as const;
export const forumPostKindSchema = z.enum(FORUM_POST_KINDS);
export type ForumPostKind = z.infer<typeof forumPostKindSchema>;

export const FORUM_TITLE_MAX = 300;
export const FORUM_BODY_MAX = 64_000;
