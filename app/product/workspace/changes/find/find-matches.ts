import { findTextRanges } from "#kit/find/text-ranges.ts";

/** A match of the search: which one it is in its file. */
export type FindMatch = { readonly key: string; readonly index: number };
export type FileMatches = { readonly key: string; readonly count: number };

/** The match before (-1) or after (+1) another, from file to file and round. */
export function stepFindMatch(
  counts: readonly FileMatches[],
  current: FindMatch | null,
  direction: 1 | -1,
): FindMatch | null {
  const files = counts.filter(({ count }) => count > 0);
  if (files.length === 0) return null;
  const entered = ({ key, count }: FileMatches): FindMatch => ({ key, index: direction > 0 ? 0 : count - 1 });
  const at = files.findIndex(({ key }) => key === current?.key);
  if (!current || at < 0) return entered(files.at(direction > 0 ? 0 : -1)!);
  const index = Math.min(current.index, files[at]!.count - 1) + direction;
  if (index >= 0 && index < files[at]!.count) return { key: current.key, index };
  return entered(files[(at + direction + files.length) % files.length]!);
}

const LINE_TEXT = "[data-diff-text]";

/** Where the pattern matches in the drawn lines, up to a number of places. The pattern is a global one. */
export function findMatchRanges(root: Element, pattern: RegExp, limit: number): Range[] {
  const ranges: Range[] = [];
  const lines = root.matches(LINE_TEXT) ? [root] : root.querySelectorAll(LINE_TEXT);
  for (const line of lines) {
    if (ranges.length >= limit) break;
    ranges.push(...findTextRanges(line, pattern, { limit: limit - ranges.length }));
  }
  return ranges;
}
