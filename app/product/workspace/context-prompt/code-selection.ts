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

/** Where a comment on selected code stands, with what it takes to find it again. */
export function codeLocation(
  { threadId, file, group }: { threadId: string; file: string; group: CodeLocation["group"] },
  { side, line, count, text }: CodePlace & { text: string },
  lines: Lines,
): CodeLocation {
  const nearby = lines[side].slice(Math.max(0, line - NEARBY_LINES), line + count + NEARBY_LINES).join("\n");
  const selectedText = text.slice(0, TEXT_MAX);
  return {
    kind: "code",
    capturedAt: new Date().toISOString(),
    file,
    group,
    revision: "",
    // A thread works in one folder, whatever repositories that holds.
    repoId: threadId,
    selectedText,
    matchText: selectedText,
    nearbyText: nearby.slice(0, NEARBY_MAX),
  };
}

/** Finds code that a comment is about in the file as it is now; null when it is gone. */
export function findCode({ selectedText, matchText, nearbyText }: CodeLocation, lines: Lines): CodePlace | null {
  const wanted = matchText ?? selectedText;
  const count = wanted.split("\n").length;
  for (const side of ["new", "old"] as const) {
    const text = lines[side].join("\n");
    const around = nearbyText ? text.indexOf(nearbyText) : -1;
    const at = text.indexOf(wanted, Math.max(0, around));
    if (at >= 0) return { side, line: text.slice(0, at).split("\n").length - 1, count };
  }
  return null;
}

/** Selected code as it goes with a question. */
export function codeContext(file: string, { line, count, text }: CodePlace & { text: string }) {
  const lines = count === 1 ? `line ${line + 1}` : `lines ${line + 1} to ${line + count}`;
  return { label: `${file}, ${lines}`, markdown: fenced(text) };
}
