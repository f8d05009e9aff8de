import { cutText } from "#shared/cut-text.ts";

export type SearchMatch = { path: string; line: number; text: string };

/** The lines that a search found, as `path:line:text`, or null when the result reads otherwise. */
export function parseSearchResult(text: string): { matches: SearchMatch[]; hasMore: boolean } | null {
  const lines = text.trim().split("\n");
  const hasMore = /^\[.*more.*\]$/i.test(lines.at(-1)!);
  const matches = (hasMore ? lines.slice(0, -1) : lines).map((line) => /^(.+?):(\d+):(.*)$/.exec(line));
  if (!matches.every((match) => match !== null)) return null;
  return {
    matches: matches.map(([, path, line, found]) => ({ path: path!, line: Number(line), text: found! })),
    hasMore,
  };
}

/** A longer line is no text that anybody reads. */
const LONGEST_LINE = 500;
/** A repeated group can take a search like ours for ever where the search program answers at once. */
const REPEATS_GROUP = /\)(?:[*+]|\{\d)/;

/** The text around and within each match of the pattern that was searched for: every second piece matches. */
export function piecesOfMatch(line: string, pattern: string): string[] {
  const text = line.length > LONGEST_LINE ? `${cutText(line, LONGEST_LINE)}…` : line;
  if (REPEATS_GROUP.test(pattern)) return [text];
  try {
    const [, flags = "", source = ""] = /^(?:\(\?([a-z]+)\))?(.*)$/s.exec(pattern) ?? [];
    const search = new RegExp(source, flags.includes("i") ? "gi" : "g");
    const pieces: string[] = [];
    let from = 0;
    for (const { 0: match, index } of text.matchAll(search)) {
      if (match) pieces.push(text.slice(from, index), match);
      if (match) from = index + match.length;
    }
    return [...pieces, text.slice(from)];
  } catch {
    // The pattern is written for another search program.
    return [text];
  }
}
