import type { DiffLayout } from "#kit/diff/diff-model.ts";

/** A line that a search looks through, with its number on its side, from 0. */
type SearchLine = { text: string; side: "old" | "new"; line: number };

const HUNK = /^@@+ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** The lines of a diff that a search looks through, as often as the layout shows them. */
export const diffSearchLines = (diff: string, layout: DiffLayout): string[] =>
  searchedLines(diff, layout).map(({ text }) => text);

export function searchedLines(diff: string, layout: DiffLayout): SearchLine[] {
  const found: SearchLine[] = [];
  let inHunk = false;
  let old = 0;
  let now = 0;
  for (const line of diff.split("\n")) {
    const text = line.slice(1);
    if (line.startsWith("@@")) {
      inHunk = true;
      const [, oldStart = old + 1, oldCount, newStart = now + 1, newCount] = HUNK.exec(line) ?? [];
      // A side without lines is numbered by the line before it.
      old = Number(oldStart) - (oldCount === "0" ? 0 : 1);
      now = Number(newStart) - (newCount === "0" ? 0 : 1);
    } else if (line.startsWith("diff --git ")) inHunk = false;
    else if (!inHunk) continue;
    else if (line.startsWith("+")) found.push({ text, side: "new", line: now++ });
    else if (line.startsWith("-")) found.push({ text, side: "old", line: old++ });
    else if (line === "" || line.startsWith(" ")) {
      if (layout === "split") found.push({ text, side: "old", line: old });
      found.push({ text, side: "new", line: now++ });
      old++;
    }
  }
  // What follows the last line break is no line.
  const sides = layout === "split" ? 2 : 1;
  if (diff.endsWith("\n")) for (let side = 0; side < sides && found.at(-1)?.text === ""; side++) found.pop();
  return found;
}
