import { diffLines } from "diff";

export type LineCounts = { additions: number; deletions: number };

/** With more than this it would take too long to find out which lines stayed in their place. */
const MOST_EDITS = 5_000;

/** How many lines a change added and took away, as Git counts them. */
export function countLines(before: string, after: string): LineCounts {
  const parts = diffLines(before, after, { maxEditLength: MOST_EDITS });
  if (!parts) return countOtherLines(before, after);
  const counts = { additions: 0, deletions: 0 };
  for (const { added, removed, count } of parts) {
    if (added) counts.additions += count;
    if (removed) counts.deletions += count;
  }
  return counts;
}

/** Takes a line that moved for one that stayed. */
function countOtherLines(before: string, after: string): LineCounts {
  const left = new Map<string, number>();
  const lines = before.split("\n");
  for (const line of lines) left.set(line, (left.get(line) ?? 0) + 1);
  let [additions, kept] = [0, 0];
  for (const line of after.split("\n")) {
    const count = left.get(line) ?? 0;
    if (count === 0) additions++;
    else kept++;
    left.set(line, Math.max(0, count - 1));
  }
  return { additions, deletions: lines.length - kept };
}
