import { cutText } from "#shared/cut-text.ts";

const MAX_WORDS = 7;
const MAX_LENGTH = 60;

/** What a thread without a title is called: the beginning of its first prompt. */
export function fallbackTitle(prompt: string): string {
  const text = prompt.trim().replace(/\s+/g, " ");
  const [sentence] = text.split(/(?<=[.!?]) /);
  const words = sentence!
    .split(" ")
    .slice(0, MAX_WORDS)
    .join(" ")
    .replace(/[.!?]+$/, "");
  const title = words.length > MAX_LENGTH ? `${cutText(words, MAX_LENGTH - 3)}…` : words || "New thread";
  return title.charAt(0).toUpperCase() + title.slice(1);
}
