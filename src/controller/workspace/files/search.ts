import { join } from "node:path";
import type { WorkspaceSearchReply, WorkspaceTextSearchResult } from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { cutText } from "#shared/cut-text.ts";
import { fuzzyScore } from "#shared/fuzzy-score.ts";
import { WORKSPACE_TEXT_FILE_LIMIT } from "#shared/workspace/file-limits.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { fileEntries, isListable } from "../folders/file-entries.ts";
import { FirstInOrder } from "../folders/first-in-order.ts";
import type { Ignores } from "../folders/ignores.ts";
import type { WalkedEntry } from "../folders/walk.ts";
import { walk } from "../folders/walk.ts";
import { asText, lookInside, readSmallFile } from "../git/file-content.ts";

type TextMatches = Extract<WorkspaceTextSearchResult, { status: "ok" }>;
type TextMatch = TextMatches["matches"][number];
type PathMatches = Extract<WorkspaceSearchReply, { status: "ok" }>;

const MOST_QUERY_CHARACTERS = 500;
/** How many bytes are read for one answer. */
const READ_BUDGET = 536_870_912;
const EXCERPT_LENGTH = 360;
const EXCERPT_BEFORE = 120;

/** Above every match of a path. */
const NAME_MATCH = 2_000;
/** More than the place of a match in the text counts. */
const LITERAL_MATCH = 200;

/** Finds the entries whose path a query names, the best first. */
export async function searchPaths(
  root: string,
  ignores: Ignores,
  query: string,
  { filesOnly }: { filesOnly: boolean },
): Promise<PathMatches> {
  const { entries, isComplete } = await walkVisible(root, ignores);
  const slices = new TimeSlices();
  const found = new FirstInOrder<WalkedEntry & { score: number }>(
    WORKSPACE_LIST_LIMITS.searchEntries,
    (a, b) => b.score - a.score || a.path.length - b.path.length || (a.path < b.path ? -1 : 1),
  );
  for (const entry of entries) {
    await slices.pause();
    if (!isListable(entry) || (filesOnly && entry.kind === "dir")) continue;
    const score = scoreWorkspacePath(query, entry.path);
    if (score > 0) found.add({ ...entry, score });
  }
  const best = found.items;
  return {
    status: "ok",
    entries: await fileEntries(root, best),
    truncated: found.count > best.length,
    scanLimitHit: !isComplete,
  };
}

/** How well a query names a path; 0 when it doesn't. */
function scoreWorkspacePath(query: string, path: string): number {
  const name = path.slice(path.lastIndexOf("/") + 1);
  // Whoever types a slash means folders too.
  const isPath = query.includes("/") && holds(path, query);
  const inName = isPath ? null : score(query, name);
  return inName === null ? (isPath ? NAME_MATCH : 0) + (score(query, path) ?? 0) : NAME_MATCH + inName;
}

function score(query: string, text: string): number | null {
  const literal = holds(text, query) ? LITERAL_MATCH : 0;
  // The fuzzy match knows no other letters, and no punctuation.
  const fuzzy = /[a-z0-9]/i.test(query) ? fuzzyScore(query, text) : null;
  return fuzzy === null ? literal || null : fuzzy + literal;
}

function holds(text: string, part: string): boolean {
  return text.toLowerCase().includes(part.toLowerCase());
}

/** Finds the lines that hold a text. Its case counts only when it has a capital. */
export async function searchText(root: string, ignores: Ignores, query: string): Promise<TextMatches> {
  const text = query.trim();
  if (text === "" || text.length > MOST_QUERY_CHARACTERS)
    throw new Error("Search must contain between 1 and 500 characters.");
  const pattern = new RegExp(text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"), /\p{Lu}/u.test(text) ? "gu" : "giu");

  const { entries, isComplete } = await walkVisible(root, ignores);
  const files = entries.filter((entry) => entry.kind === "file" && isListable(entry)).map(({ path }) => path);
  const matches: TextMatch[] = [];
  const result = (truncated: boolean): TextMatches => ({ status: "ok", matches, truncated, engine: "fallback" });
  const slices = new TimeSlices();
  let budget = READ_BUDGET;
  for (const path of files.sort()) {
    await slices.pause();
    if (budget < WORKSPACE_TEXT_FILE_LIMIT) return result(true);
    const bytes = readIfPossible(() => readSmallFile(join(root, path)));
    budget -= bytes?.length ?? 0;
    if (!bytes || (asText(bytes) ?? "").search(pattern) === -1) continue;
    // Only now the slower way, on which no link can lead outside.
    const inside = readIfPossible(() => lookInside(root, path, readSmallFile));
    const content = inside && asText(inside);
    if (!content) continue;
    for (const match of matchingLines(content, pattern)) {
      if (matches.length === WORKSPACE_LIST_LIMITS.textMatches) return result(true);
      matches.push({ path, ...match });
    }
  }
  return result(!isComplete);
}

function walkVisible(root: string, ignores: Ignores) {
  const isSkipped = (path: string, isDirectory: boolean) => hiddenPath(path) || ignores.excludes(path, isDirectory);
  return walk(root, isSkipped, ignores.isKnown, { listsKnown: true });
}

/** Null also for a file that is gone by now or closed to us: the others are searched all the same. */
function readIfPossible(read: () => Buffer | null): Buffer | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/** Each line with a match, and where its first one is. */
function* matchingLines(text: string, pattern: RegExp): Generator<Omit<TextMatch, "path">> {
  let line = 1;
  let counted = 0;
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const start = text.lastIndexOf("\n", match.index) + 1;
    const end = text.indexOf("\n", match.index);
    for (let next = text.indexOf("\n", counted); next !== -1 && next < start; next = text.indexOf("\n", next + 1))
      line++;
    counted = start;
    const content = text.slice(start, end === -1 ? undefined : end).replace(/\r$/, "");
    yield { line, column: match.index - start + 1, excerpt: excerpt(content, match.index - start) };
    if (end === -1) return;
    pattern.lastIndex = end + 1;
  }
}

/** The line, or the part of a long one around the match. */
function excerpt(line: string, matchAt: number): string {
  if (line.length <= EXCERPT_LENGTH) return line;
  const start = Math.max(0, matchAt - EXCERPT_BEFORE);
  // Half a character at either end would show as a box.
  const part = cutText(line.slice(start), EXCERPT_LENGTH).replace(/^[\uDC00-\uDFFF]/, "");
  return `${start > 0 ? "…" : ""}${part}${start + EXCERPT_LENGTH < line.length ? "…" : ""}`;
}
