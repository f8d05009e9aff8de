/*
 * Collects the latest wireframe comments of a thread and their replies, and has them put into
 * words for a model. The limits keep the newest, while the text receives them oldest first.
 */
import { wireframeAnnotationText } from "#lib/agent-runs/history/wireframe-annotation-text.ts";
import type { Database } from "../database.ts";
import { COMMENT_COLUMNS, type CommentRow, locationOf } from "./comment-record.ts";

const MAX_PINNED = 50;
const MAX_REPLIES = 500;

/** What people noted on the thread's wireframes, as a model reads it; empty without such notes. */
export function wireframeAnnotationContext({ sqlite }: Database, threadId: string): string {
  // Sorting downwards makes LIMIT drop the oldest rows; the reverse then restores the order of
  // time.
  const latest = (condition: string, limit: number, ...values: string[]) =>
    (
      sqlite
        .prepare(
          `SELECT ${COMMENT_COLUMNS} FROM thread_comments WHERE thread_id = ? AND ${condition}
           ORDER BY created_at DESC, rowid DESC LIMIT ${limit}`,
        )
        .all(threadId, ...values) as CommentRow[]
    ).reverse();

  // The column picks the rows, but a location that no longer fits its schema reads as null, and
  // its comment is dropped.
  const pinned = latest("location_kind = 'wireframe'", MAX_PINNED).flatMap((comment) => {
    const location = locationOf(comment);
    return location?.kind === "wireframe" ? [{ comment, location }] : [];
  });
  // One JSON array stands for any number of ids, and an empty one matches no reply.
  const ids = JSON.stringify(pinned.map(({ comment }) => comment.id));
  const replies = Map.groupBy(
    latest("parent_comment_id IN (SELECT value FROM json_each(?))", MAX_REPLIES, ids),
    ({ parentId }) => parentId,
  );
  return wireframeAnnotationText(
    pinned.map(({ comment, location }) => ({ ...comment, location, replies: replies.get(comment.id) ?? [] })),
  );
}
