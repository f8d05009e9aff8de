import type { WireframeLocation } from "#shared/comments/comment-location.ts";
import { cutText } from "#shared/cut-text.ts";
import type { Database } from "../database.ts";
import { COMMENT_COLUMNS, type CommentRow, locationOf } from "./comment-record.ts";

const MAX_PINNED = 50;
const MAX_REPLIES = 500;
const MAX_BODY = 2_000;
const MAX_VISIBLE_TEXT = 500;

/** What people noted on the thread's wireframes, as a model reads it; empty without such notes. */
export function wireframeAnnotationContext({ sqlite }: Database, threadId: string): string {
  const latest = (condition: string, limit: number, ...values: string[]) =>
    (
      sqlite
        .prepare(
          `SELECT ${COMMENT_COLUMNS} FROM thread_comments WHERE thread_id = ? AND ${condition}
           ORDER BY created_at DESC, rowid DESC LIMIT ${limit}`,
        )
        .all(threadId, ...values) as CommentRow[]
    ).reverse();

  const pinned = latest("location_kind = 'wireframe'", MAX_PINNED).flatMap((comment) => {
    const location = locationOf(comment);
    return location?.kind === "wireframe" ? [{ comment, location }] : [];
  });
  if (pinned.length === 0) return "";
  const ids = JSON.stringify(pinned.map(({ comment }) => comment.id));
  const replies = latest("parent_comment_id IN (SELECT value FROM json_each(?))", MAX_REPLIES, ids);
  return [
    "Wireframe annotations currently attached to this thread:",
    ...pinned.flatMap(({ comment, location }) => [
      `- ${authorOf(comment)}, at ${anchorOf(location)}: ${bodyOf(comment)}`,
      ...replies
        .filter(({ parentId }) => parentId === comment.id)
        .map((reply) => `  - Reply from ${authorOf(reply)}: ${bodyOf(reply)}`),
    ]),
  ].join("\n");
}

const authorOf = ({ authorName, createdAt }: CommentRow) => `${authorName || "A teammate"} (${createdAt})`;
const bodyOf = ({ body }: CommentRow) => cutText(body, MAX_BODY);

function anchorOf({ x, y, selector, text }: WireframeLocation): string {
  return [
    `${Math.round(x * 100)}% from the left`,
    `${Math.round(y * 100)}% from the top`,
    ...(selector ? [`element ${selector}`] : []),
    ...(text ? [`visible text ${JSON.stringify(cutText(text, MAX_VISIBLE_TEXT))}`] : []),
  ].join("; ");
}
