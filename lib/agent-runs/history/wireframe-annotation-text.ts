/*
 * Renders the notes on wireframes as a plain list, one entry for each note with its replies
 * indented below. Bodies and quoted text are cut to fixed lengths, which bounds each entry but not
 * their number.
 */
import type { WireframeLocation } from "#shared/comment-location.ts";
import { cutText } from "#shared/cut-text.ts";

type Note = { authorName: string; createdAt: string; body: string };
type PinnedNote = Note & { location: WireframeLocation; replies: readonly Note[] };

const MAX_BODY = 2_000;
const MAX_VISIBLE_TEXT = 500;

/** What people noted on a thread's wireframes, as a model reads it; empty without such notes. */
export function wireframeAnnotationText(pinned: readonly PinnedNote[]): string {
  if (pinned.length === 0) return "";
  return [
    "Wireframe annotations currently attached to this thread:",
    ...pinned.flatMap((note) => [
      `- ${authorOf(note)}, at ${anchorOf(note.location)}: ${bodyOf(note)}`,
      ...note.replies.map((reply) => `  - Reply from ${authorOf(reply)}: ${bodyOf(reply)}`),
    ]),
  ].join("\n");
}

const authorOf = ({ authorName, createdAt }: Note) => `${authorName || "A teammate"} (${createdAt})`;
const bodyOf = ({ body }: Note) => cutText(body, MAX_BODY);

/**
 * The position is stored as fractions, so an x of 0.256 reads "26% from the left". Selector and
 * text are left out when empty; quoting the text as JSON keeps its line breaks escaped.
 */
function anchorOf({ x, y, selector, text }: WireframeLocation): string {
  return [
    `${Math.round(x * 100)}% from the left`,
    `${Math.round(y * 100)}% from the top`,
    ...(selector ? [`element ${selector}`] : []),
    ...(text ? [`visible text ${JSON.stringify(cutText(text, MAX_VISIBLE_TEXT))}`] : []),
  ].join("; ");
}
