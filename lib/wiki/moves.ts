import { isWikiSubtree } from "./paths.ts";

/** By this the history knows a page's other paths. What git takes for a move may be two pages that only look alike. */
export const moveMessage = (from: string, to: string): string => `Move ${from} and subpages to ${to}`;

function moveOf(message: string): { from: string; to: string } | null {
  const [, from, to] = /^Move (\S+) and subpages to (\S+)$/.exec(message) ?? [];
  return from && to ? { from, to } : null;
}

/** The path that a page had before a change with this message; null when it did not move there then. */
export function pathBeforeMove(message: string, path: string): string | null {
  const move = moveOf(message);
  return move && isWikiSubtree(path, move.to) ? move.from + path.slice(move.to.length) : null;
}

/** The path that a page has since a change with this message; null when it did not move away then. */
export function pathAfterMove(message: string, path: string): string | null {
  const move = moveOf(message);
  return move && isWikiSubtree(path, move.from) ? move.to + path.slice(move.from.length) : null;
}
