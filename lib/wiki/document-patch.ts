import { END_OF_FILE, FILE_HEADER, MOVE_HEADER, PATCH_BEGIN, PATCH_END } from "#lib/patch-lines.ts";

/** The patch cannot be read, or does not fit. The document stays as it is. */
export class DocumentPatchError extends Error {}

/** A part of the patch fits nowhere in the document, or in several places. */
export class HunkMisfit extends DocumentPatchError {
  /** What the patch takes to stand in the document. */
  readonly oldLines: readonly string[];

  constructor(message: string, oldLines: readonly string[]) {
    super(message);
    this.oldLines = oldLines;
  }
}

/** A "-" line goes, a "+" line comes, and all others stay. */
type Hunk = { mark: string; text: string }[];

/** A line with the break before it, which is empty for a first line and for new ones. */
type Line = { text: string; lineBreak: string };

/**
 * A document with the changes of a patch, which must name it by this path. The lines that stay or go must be in the
 * document exactly once, side by side and letter for letter. Every other byte stays, line breaks of any kind too.
 */
export function applyDocumentPatch(document: string, patch: string, path: string): string {
  const hunks = parsePatch(patch, path);
  const lineBreak = document.includes("\r\n") ? "\r\n" : "\n";
  const lines = hunks.reduce((before, hunk, index) => applyHunk(before, hunk, index + 1), linesOf(document));
  return lines.map((line, index) => (index === 0 ? "" : line.lineBreak || lineBreak) + line.text).join("");
}

function linesOf(document: string): Line[] {
  const pieces = document.split(/(\r?\n)/);
  return pieces.flatMap((text, index) => (index % 2 === 0 ? [{ text, lineBreak: pieces[index - 1] ?? "" }] : []));
}

function parsePatch(patch: string, path: string): Hunk[] {
  const lines = patch.replaceAll("\r\n", "\n").trim().split("\n");
  if (lines[0]!.trimEnd() !== PATCH_BEGIN) throw new DocumentPatchError(`apply_patch: missing "${PATCH_BEGIN}" header`);
  if (lines.at(-1)!.trimStart() !== PATCH_END)
    throw new DocumentPatchError(`apply_patch: missing "${PATCH_END}" trailer`);
  const sections = lines.slice(1, -1);
  const first = sections.findIndex((line) => line.trim());
  const stray = sections.find((line, at) => line.trimEnd() === PATCH_END || (at === first && !FILE_HEADER.test(line)));
  if (stray !== undefined)
    throw new DocumentPatchError(`apply_patch: unexpected line outside a file section: ${stray}`);

  const update = `*** Update File: ${path}`;
  const headers = sections.filter((line) => FILE_HEADER.test(line) || MOVE_HEADER.test(line));
  if (headers.length !== 1 || headers[0]!.trimEnd() !== update)
    throw new DocumentPatchError(`Patch must contain exactly one "${update}" operation.`);
  const hunks = splitHunks(sections.slice(first + 1));
  if (hunks.length === 0) throw new DocumentPatchError(`apply_patch: "Update File: ${path}" has no hunks`);
  return hunks;
}

function splitHunks(lines: readonly string[]): Hunk[] {
  const hunks: Hunk[] = [[]];
  for (const line of lines) {
    if (line.startsWith("@@")) hunks.push([]);
    else if (line !== END_OF_FILE) hunks.at(-1)!.push({ mark: line.slice(0, 1), text: line.slice(1) });
  }
  return hunks.filter((hunk) => hunk.length > 0);
}

function applyHunk(lines: readonly Line[], hunk: Hunk, number: number): Line[] {
  const oldLines = hunk.flatMap(({ mark, text }) => (mark === "+" ? [] : [text]));
  const isAt = (start: number) => oldLines.every((text, index) => lines[start + index]?.text === text);
  const at = lines.findIndex((_, start) => isAt(start));
  if (at < 0)
    throw new HunkMisfit(
      `Hunk #${number} did not match the current document. Read it again and create a fresh patch.`,
      oldLines,
    );
  if (oldLines.length === 0 || lines.some((_, start) => start > at && isAt(start)))
    throw new HunkMisfit(`Hunk #${number} is ambiguous. Include more surrounding context.`, oldLines);

  let next = at;
  // What comes in the place of a line has the break that was there.
  const breaks: string[] = [];
  const changed = hunk.flatMap(({ mark, text }) => {
    if (mark === "+") return [{ text, lineBreak: breaks.shift() ?? "" }];
    const line = lines[next++]!;
    if (mark !== "-") return [line];
    breaks.push(line.lineBreak);
    return [];
  });
  return [...lines.slice(0, at), ...changed, ...lines.slice(next)];
}
