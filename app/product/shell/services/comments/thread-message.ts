import type { LocalThreadComment } from "#ipc/comments.ts";

/** A comment as the pages of a thread show it. */
export type ThreadMessage = Omit<LocalThreadComment, "occurredAt"> & { occurredAt: Date };

export function toThreadMessage(comment: LocalThreadComment): ThreadMessage {
  return { ...comment, occurredAt: new Date(comment.occurredAt) };
}
