import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";

const MAX_TITLE = 120;
const FORK_MARK = " (fork)";

/** A title that the person gives. */
export const threadTitle = z.string().max(MAX_TITLE);

/** The text without line breaks and doubled or outer blanks. */
export function onOneLine(text: string): string {
  return text.trim().replace(/\s+/g, " ");
}

/** What a fork is called when the person gives it no title. */
export function forkTitle(sourceTitle: string): string {
  return cutText((sourceTitle.trim() || "Thread") + FORK_MARK, MAX_TITLE);
}
