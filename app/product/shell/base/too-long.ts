import { numberText } from "./figure-texts.ts";

type Limit = { what: string; most: number; advice: string };

/** What the person reads about a text that is too long to be sent, with what they can do about it; else null. */
export function tooLong({ length }: string, { what, most, advice }: Limit): string | null {
  if (length <= most) return null;
  return `${what} has at most ${numberText(most)} characters, and this one has ${numberText(length)}. ${advice}`;
}
