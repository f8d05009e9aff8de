import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { CommentLocation } from "#shared/comment-location.ts";
import { callOperation } from "../../base/call-operation.ts";
import { type ThreadMessage, toThreadMessage } from "./thread-message.ts";

export type CommentInput = {
  threadId: string;
  body: string;
  /** Made once for each comment and kept across retries, so that it is stored once. */
  submissionId: string;
  parentCommentId?: string | undefined;
  location?: CommentLocation | undefined;
  mentionedUserIds?: readonly string[] | undefined;
  attachments?: readonly unknown[] | undefined;
  mentionedModel?: { engineId: string; handle: string } | undefined;
  mentionedBot?: { slug: string } | undefined;
};

export type PostedComment = {
  comment: ThreadMessage;
  /** The reply in which the asked model or specialist answers. */
  consultation: ThreadMessage | null;
};

export type CommentsService = ReturnType<typeof createCommentsService>;

/** Reads and posts comments, and replies to them, on threads. */
export function createCommentsService(bridge: Pick<WindowBridge, "invoke">) {
  return {
    /** The comments on a thread with their replies, oldest first. */
    async list(threadId: string, options?: { signal?: AbortSignal | undefined }): Promise<ThreadMessage[]> {
      const { comments } = await callOperation(bridge, "threads.comments", { threadId }, options);
      return comments.map(toThreadMessage);
    },
    async comment(input: CommentInput): Promise<PostedComment> {
      const { threadId, body, submissionId, parentCommentId, location, mentionedModel, mentionedBot } = input;
      if (input.mentionedUserIds?.length) throw new Error("There is nobody else to mention on this device.");
      if (input.attachments?.length) {
        throw new Error("Comments on this device cannot include attachments. Remove the attachment before posting.");
      }
      const { comment, consultation } = await callOperation(bridge, "threads.comment", {
        threadId,
        body,
        submissionId,
        ...(parentCommentId && { parentCommentId }),
        ...(location && { location }),
        // What the composer knows of a mention beyond these fields is its own.
        ...(mentionedModel && { mentionedModel: { engineId: mentionedModel.engineId, handle: mentionedModel.handle } }),
        ...(mentionedBot && { mentionedBot: { slug: mentionedBot.slug } }),
      });
      return { comment: toThreadMessage(comment), consultation: consultation && toThreadMessage(consultation) };
    },
  };
}
