import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";

const MAX_TITLE = 120;
const MAX_PROVISIONAL_TITLE = 80;
const FORK_MARK = " (fork)";

/** A title that the person gives. */
export const threadTitle = z.string().max(MAX_TITLE);

/** The text without line breaks and doubled or outer blanks. */
export function onOneLine(text: string): string {
  return text.trim().replace(/\s+/g, " ");
}

/** What a thread is called until somebody names it. */
export function titleFromPrompt(prompt: string): string {
  const [firstLine] = prompt.trim().split("\n", 1);
  const title = onOneLine(firstLine!);
  if (title.length > MAX_PROVISIONAL_TITLE) return `${cutText(title, MAX_PROVISIONAL_TITLE - 1)}…`;
  return title || "New thread";
}

/** What a fork is called when the person gives it no title. */
export function forkTitle(sourceTitle: string): string {
  return cutText((sourceTitle.trim() || "Thread") + FORK_MARK, MAX_TITLE);
}
