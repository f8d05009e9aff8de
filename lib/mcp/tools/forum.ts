/*
 * Declares the tools for the project's forum: opening a topic, replying, reading and attaching a
 * file. Which of them a run gets depends on its role: a specialist is offered the reply and other
 * forum runs the new topic, while both may read and attach. A file is stored first, and the
 * Markdown that comes back then goes into the post.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import { FORUM_BODY_MAX } from "#shared/forum/vocab.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * One limit for the body of a new topic and for a reply; a text of blanks fails in both.
 */
const text = z.string().trim().min(1).max(FORUM_BODY_MAX);

/**
 * Without `topicType` the parsed topic is a "proposal", so a question or finding has to be named
 * as such.
 */
export const forumCreateTopicToolBody = z.object({
  title: z.string().trim().min(1).max(200),
  body: text,
  topicType: z.enum(["proposal", "question", "finding"]).default("proposal"),
});
export const forumReplyToolBody = z.object({ markdown: text });
export const forumReadTopicToolBody = z.object({
  topic: z.string().trim().min(1).max(500).describe("Its id or its link."),
  postId: uuidSchema.optional().describe("Only this post, in full."),
  maxChars: z.int().min(1_000).max(40_000).optional().meta(NOT_TOLD),
});
/**
 * The path is not trimmed, so it must match the file's name exactly.
 */
export const forumAttachWorkspaceFileToolBody = z.object({ path: z.string().min(1).max(4_096) });

const readTopic: ThreadTool = {
  description:
    "Reads a topic of the project's forum: its first and its latest posts. Long ones are cut; name a post to read it in full.",
  input: forumReadTopicToolBody,
  route: "POST /api/thread-mcp/forum-read-topic",
  changes: "nothing",
};
const attachFile: ThreadTool = {
  description:
    "Stores a file of your workspace for the forum, up to 50 MB, and gives the Markdown that shows it. Put that into your post as it is.",
  input: forumAttachWorkspaceFileToolBody,
  route: "POST /api/thread-mcp/forum-attach-workspace-file",
  changes: "records",
};

/**
 * Replying is marked "role" where opening a topic is marked "records". `threadToolsOf` passes this
 * mark to `mayChange`, so altering it can change which runs are offered the tool.
 */
export const forumTools = {
  forum_create_topic: {
    description:
      "Opens a topic in the project's forum, for something that outlives this thread: a proposal, a question to the person or a specialist, or a finding that others need. Keep one subject to a topic.",
    input: forumCreateTopicToolBody,
    route: "POST /api/thread-mcp/forum-create-topic",
    changes: "records",
  },
  forum_reply: {
    description: "Posts your reply to the topic that you were called to. A turn posts one reply, so write all of it.",
    input: forumReplyToolBody,
    route: "POST /api/thread-mcp/forum-reply",
    changes: "role",
  },
  forum_read_topic: readTopic,
  forum_attach_file: attachFile,
} satisfies Record<string, ThreadTool>;
