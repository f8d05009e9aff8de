import { COMMENT_BODY_MAX } from "#shared/comments/comment-input.ts";

const CUT_NOTICE = "[Selected context truncated to fit the comment limit.]";
const LIMIT = COMMENT_BODY_MAX.toLocaleString("en-US");

/** What a comment says, with as much of the selected context as fits. Fails with what the person can do about it. */
export function composeCommentBody(text: string, context = ""): string {
  const body = text.trim();
  if (!body) throw new Error("Write a comment before posting.");
  if (body.length > COMMENT_BODY_MAX) {
    throw new Error(
      `Your comment exceeds ${LIMIT} characters. Shorten it before posting; your text has not been changed.`,
    );
  }
  if (!context) return body;
  const whole = `${body}\n\n${context}`;
  if (whole.length <= COMMENT_BODY_MAX) return whole;

  const room = COMMENT_BODY_MAX - body.length - `\n\n${CUT_NOTICE}`.length - "\n\n".length;
  if (room < 0) {
    throw new Error(
      "Your comment leaves no room for the selected context notice. Shorten it slightly before posting; your text has not been changed.",
    );
  }
  // Indented, so that what was opened in the part that stays does not reach into the notice.
  const indented = context.slice(0, COMMENT_BODY_MAX).replace(/^/gm, "    ");
  return `${body}\n\n${indented.slice(0, room)}\n\n${CUT_NOTICE}`;
}
