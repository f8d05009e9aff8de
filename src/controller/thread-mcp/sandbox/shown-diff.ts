import { structuredPatch } from "diff";

const MOST_EDITS = 5_000;

/** What differs between two texts as Markdown, which nothing in them can get out of. */
export function shownDiff(before: string, after: string): string {
  const patch = structuredPatch("", "", before, after, "", "", { maxEditLength: MOST_EDITS });
  const lines = patch?.hunks.map(({ lines }) => lines.join("\n")) ?? [after.replaceAll(/^/gm, "+")];
  const text = lines.join("\n…\n");
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = "`".repeat(longest + 1);
  return `${fence}diff\n${text}\n${fence}`;
}
