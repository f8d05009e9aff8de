import { cutText } from "#shared/cut-text.ts";

const LONGEST = 80;

/** What a prompt is called until the person names it: the beginning of its first line. */
export function promptName(text: string): string {
  const [line = ""] = text.trim().split("\n", 1);
  return line.length > LONGEST ? `${cutText(line, LONGEST - 1).trimEnd()}…` : line.trimEnd();
}
