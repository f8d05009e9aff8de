import { cutText } from "../cut-text.ts";
import { linksAsWords } from "../plain-preview.ts";

const MAX_LENGTH = 80;
const UNTITLED = "New thread";

/** What a list calls a thread: by its title, once it has one. */
export const shownTitle = (thread: { title: string } | null | undefined): string => thread?.title || UNTITLED;

/** What a thread is called until somebody names it. */
export function titleFromPrompt(prompt: string): string {
  const [firstLine] = prompt.trim().split("\n", 1);
  const title = linksAsWords(firstLine!).trim().replace(/\s+/g, " ");
  return title.length > MAX_LENGTH ? `${cutText(title, MAX_LENGTH - 1)}…` : title || UNTITLED;
}
