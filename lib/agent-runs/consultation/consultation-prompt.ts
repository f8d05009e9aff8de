import { indentContinuationLines } from "#lib/agent-runs/run-sections/goal-section.ts";
import { promptText } from "#lib/prompt-text.ts";
import { CommentLocationSchema } from "#shared/comment-location.ts";
import { cutText } from "#shared/cut-text.ts";

const RUN_PROMPT_MAX_CHARS = 32_000;
const PASSAGE_MAX = 6_000;
const PIN_MAX = 600;
const SPECIALIST_ROOT_MAX = 4_000;
const VISIBLE_TEXT_MAX = 200;
/** Less of a text is not worth its place. */
const SHORTEST = 60;

const COMMENT = "\n\nComment to answer:\n";
const ROOT = "Comment chain started with:\n";
const REPLIES = "Earlier replies:";

/** A comment that asks somebody, and what it stands among. */
export type AskingComment = {
  comment: string;
  /** With what the chain began, unless that is the comment itself. */
  rootComment: string | null;
  /** What was answered in the chain, the latest first. */
  priorReplies: readonly string[];
  /** What the comment is about, quoted. */
  passage: string | null;
};

export type Specialist = { persona: string; handle: string; pinnedAt: string | null };

/** Asks a model for its opinion on a comment. */
export function modelConsultationPrompt({ comment, rootComment, priorReplies, passage }: AskingComment): string {
  const room = new PromptRoom(promptText("agent-runs/consultation/texts/model.md"), comment);
  const about = room.take("", passage, PASSAGE_MAX);
  const replies = room.takeReplies(priorReplies);
  return room.prompt([room.take(ROOT, rootComment), about, replies]);
}

/** Asks one of the application's specialists. */
export function botConsultationPrompt(
  { comment, rootComment, priorReplies, passage }: AskingComment,
  { persona, handle, pinnedAt }: Specialist,
): string {
  const task = promptText("agent-runs/consultation/texts/specialist.md", { handle });
  const room = new PromptRoom(`${persona.trim()}\n\n${task}`, comment);
  return room.prompt([
    room.take("The comment thread is pinned on: ", pinnedAt, PIN_MAX),
    room.take("", passage, PASSAGE_MAX),
    room.take(ROOT, rootComment, SPECIALIST_ROOT_MAX),
    room.takeReplies(priorReplies.toReversed()),
  ]);
}

/** Shares out what a prompt may hold: the comment first, and what is left to what it stands among. */
class PromptRoom {
  readonly #instruction: string;
  readonly #comment: string;
  #left: number;

  constructor(instruction: string, comment: string) {
    this.#instruction = instruction;
    const room = RUN_PROMPT_MAX_CHARS - instruction.length - COMMENT.length;
    this.#comment = cutText(comment.trim(), room);
    this.#left = room - this.#comment.length;
  }

  /** As much of a text as goes in, after its heading. */
  take(heading: string, text: string | null, most = RUN_PROMPT_MAX_CHARS): string {
    const separator = 2;
    const room = Math.min(most, this.#left - heading.length - separator);
    if (!text?.trim() || room < SHORTEST) return "";
    const taken = heading + cutText(text.trim(), room);
    this.#left -= taken.length + separator;
    return taken;
  }

  /** The first replies that go in, whole, and the last of them first. */
  takeReplies(replies: readonly string[]): string {
    const lines: string[] = [];
    let left = this.#left - REPLIES.length - 2;
    for (const reply of replies) {
      const line = `- ${indentContinuationLines(reply)}`;
      if (line.length + 1 > left) break;
      left -= line.length + 1;
      lines.unshift(line);
    }
    if (lines.length === 0) return "";
    this.#left = left;
    return [REPLIES, ...lines].join("\n");
  }

  prompt(context: readonly string[]): string {
    return [this.#instruction, ...context.filter(Boolean)].join("\n\n") + COMMENT + this.#comment;
  }
}

/** Where a comment is pinned, in a few words; null when that is not known. */
export function describeCommentLocation(location: unknown): string | null {
  const place = CommentLocationSchema.safeParse(location).data;
  if (!place) return null;
  if (place.kind === "contextual") return "a By the way side conversation on this thread";
  if (place.kind !== "wireframe") return `a ${place.kind} in this conversation`;
  const percent = (fraction: number) => `${Math.round(fraction * 100)}%`;
  const visible = place.text && `near the visible text ${JSON.stringify(cutText(place.text, VISIBLE_TEXT_MAX))}`;
  const at = `${percent(place.x)} from the left and ${percent(place.y)} from the top`;
  return ["a wireframe in this conversation", at, visible].filter(Boolean).join(", ");
}
