import { structuredPatch } from "diff";

/** Lines of the first text, counted from 1, that the second one replaces; none where it only adds some before `start`. */
export type LineHunk = { start: number; lines: number };

const MOST_EDITS = 5_000;

/** Where the second text differs from the first; null when it does so in too many places to tell. */
export function lineHunks(first: string, second: string): LineHunk[] | null {
  const patch = structuredPatch("", "", first, second, "", "", { context: 0, maxEditLength: MOST_EDITS });
  return patch?.hunks.map(({ oldStart, oldLines }) => ({ start: oldStart, lines: oldLines })) ?? null;
}

/** Whether two lists of hunks, each in order, change the same lines somewhere or add some at the same place. */
export function overlap(ones: readonly LineHunk[], others: readonly LineHunk[]): boolean {
  let [first, second] = [0, 0];
  while (first < ones.length && second < others.length) {
    const [one, other] = [ones[first]!, others[second]!];
    if (one.start === other.start) return true;
    const [upper, lower] = one.start < other.start ? [one, other] : [other, one];
    if (lower.start < upper.start + upper.lines) return true;
    if (upper === one) first++;
    else second++;
  }
  return false;
}
