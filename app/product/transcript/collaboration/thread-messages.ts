import type { ThreadMessage } from "../../shell/services/comments/thread-message.ts";
import { messageMark } from "../marks.ts";

/** A comment in its place among the turns of a thread. */
export type MessageEntry = {
  kind: "message";
  id: string;
  at: Date;
  /** The turn that it is about, if it was written on one of its messages. */
  runId: string | null;
  testId: string;
  value: ThreadMessage;
};

export function replyParentId({ source, metadata }: Pick<ThreadMessage, "source" | "metadata">): string | null {
  const { parentCommentId } = metadata;
  return source === "comment" && typeof parentCommentId === "string" ? parentCommentId : null;
}

/** Of a comment's place what tells where it is shown. */
export function placeOf({ metadata }: Pick<ThreadMessage, "metadata">): { kind?: unknown; runId?: unknown } {
  const { location } = metadata;
  return typeof location === "object" && location !== null ? location : {};
}

/** Puts replies with what they answer, and the rest where it was said. `turnOf` gives the turn that shows a run. */
export function threadMessageEntries(
  messages: readonly ThreadMessage[],
  turnOf: (runId: string) => string | undefined,
) {
  const repliesByParent = Map.groupBy(messages, replyParentId);
  const roots = new Set((repliesByParent.get(null) ?? []).map(({ id }) => id));
  const isShownBelowAnother = (message: ThreadMessage) => roots.has(replyParentId(message) ?? "");
  return {
    repliesOf: (commentId: string): readonly ThreadMessage[] => repliesByParent.get(commentId) ?? [],
    entries: messages
      .filter((message) => !isShownBelowAnother(message))
      .map((message): MessageEntry => {
        const { kind, runId } = placeOf(message);
        return {
          kind: "message",
          id: message.id,
          at: message.occurredAt,
          runId: (kind === "message" && typeof runId === "string" && turnOf(runId)) || null,
          testId: messageMark(message.id),
          value: message,
        };
      }),
    /** The entry in which a message is to be seen. */
    entryForHash(messageId: string): string | null {
      const message = messages.find(({ id }) => id === messageId);
      return message ? (replyParentId(message) ?? messageId) : null;
    },
  };
}
