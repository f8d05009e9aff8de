import type { CommentLocation } from "#shared/comment-location.ts";
import { fenced } from "../fenced.ts";

export type CodeLocation = Extract<CommentLocation, { kind: "code" }>;
export type Side = "old" | "new";
type Lines = Readonly<Record<Side, readonly string[]>>;
/** Lines of one side of a file's diff, counted from 0. */
export type CodePlace = { side: Side; line: number; count: number };
export type SelectedCode = CodePlace & { fileKey: string; text: string; rect: DOMRect };

const TEXT_MAX = 16_000;
const NEARBY_MAX = 48_000;
const NEARBY_LINES = 20;

/** The part of a line that is selected. */
function selectedWithin(range: Range, line: Element): string {
  const part = document.createRange();
  part.selectNodeContents(line);
  if (range.compareBoundaryPoints(Range.START_TO_START, part) > 0)
    part.setStart(range.startContainer, range.startOffset);
  if (range.compareBoundaryPoints(Range.END_TO_END, part) < 0) part.setEnd(range.endContainer, range.endOffset);
  return part.toString();
}

/** The code that the person selected in a view of diffs: the lines of one side of one file. */
export function readCodeSelection(view: HTMLElement, selection: Selection | null): SelectedCode | null {
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  if (!range || range.collapsed || !view.contains(range.commonAncestorContainer)) return null;
  const rect = range.getBoundingClientRect();
  if (rect.width === 0 && rect.height === 0) return null;

  const lines = [...view.querySelectorAll<HTMLElement>("[data-diff-text]")].flatMap((element) => {
    const cell = element.closest<HTMLElement>("[data-side]")!;
    if (!range.intersectsNode(element) || getComputedStyle(cell).userSelect === "none") return [];
    const itemKey = cell.closest<HTMLElement>("[data-stack-key]")!.dataset["stackKey"]!;
    const line = Number(cell.querySelector(".diff-number")!.textContent) - 1;
    const text = selectedWithin(range, element);
    return { fileKey: itemKey.replace(/#\d+$/, ""), side: cell.dataset["side"] as Side, line, text };
  });
  // Old lines may stand among the new ones: what the file holds now is meant.
  const first = lines.find(({ side }) => side === "new") ?? lines[0];
  if (!first) return null;
  const own = lines.filter(({ fileKey, side }) => fileKey === first.fileKey && side === first.side);
  const text = own.map((line) => line.text).join("\n");
  if (text.trim().length < 2) return null;
  return { ...first, text, rect, count: own.at(-1)!.line - first.line + 1 };
}

/** A file by its path in the thread's workspace, and the commit that showed it; "" for what changed since. */
type CodeFile = { threadId: string } & Pick<CodeLocation, "file" | "group" | "revision">;

/** Where a comment on selected code stands, with what it takes to find it again. */
export function codeLocation(
  { threadId, file, group, revision }: CodeFile,
  { side, line, count, text }: CodePlace & { text: string },
  lines: Lines,
): CodeLocation {
  const start = Math.max(0, line - NEARBY_LINES);
  const nearby = lines[side].slice(start, line + count + NEARBY_LINES).join("\n");
  const selectedText = text.slice(0, TEXT_MAX);
  return {
    kind: "code",
    capturedAt: new Date().toISOString(),
    file,
    group,
    revision,
    // A thread works in one folder, whatever repositories that holds.
    repoId: threadId,
    selectedText,
    matchText: selectedText,
    nearbyText: nearby.slice(0, NEARBY_MAX),
    nearbyLine: line - start,
  };
}

/**
 * Finds code that a comment is about in the file as it is now; null when it is gone. Of places that read the same it is the
 * one with most of the lines around it that were there.
 */
export function findCode(location: CodeLocation, lines: Lines): CodePlace | null {
  const wanted = location.matchText ?? location.selectedText;
  const nearby = location.nearbyText.split("\n");
  const [first = 0] = linesWith(wanted, nearby);
  const before = location.nearbyLine ?? first;
  for (const side of ["new", "old"] as const) {
    const likeness = (line: number) => nearby.filter((text, n) => text === lines[side][line - before + n]).length;
    const places = linesWith(wanted, lines[side]).map((line) => ({ line, likeness: likeness(line) }));
    if (places.length === 0) continue;
    const { line } = places.reduce((best, place) => (place.likeness > best.likeness ? place : best));
    return { side, line, count: wanted.split("\n").length };
  }
  return null;
}

/** The lines in which a text begins. */
function linesWith(wanted: string, lines: readonly string[]): number[] {
  const text = lines.join("\n");
  const found: number[] = [];
  let [line, from] = [0, 0];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    for (let end = text.indexOf("\n", from); end >= 0 && end < at; end = text.indexOf("\n", from)) {
      line++;
      from = end + 1;
    }
    if (found.at(-1) !== line) found.push(line);
  }
  return found;
}

/** Selected code as it goes with a question. */
export function codeContext(file: string, { line, count, text }: CodePlace & { text: string }) {
  const lines = count === 1 ? `line ${line + 1}` : `lines ${line + 1} to ${line + count}`;
  return { label: `${file}, ${lines}`, markdown: fenced(text) };
}
