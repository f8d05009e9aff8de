import { END_OF_FILE, FILE_HEADER, MOVE_HEADER, PATCH_BEGIN, PATCH_END } from "#lib/patch-lines.ts";
import type { TextForm } from "./text-file.ts";

/** A part of a file that a patch changes. */
export type Hunk = {
  /** A line above it, as the head of its function. */
  below: string | null;
  lines: { kind: " " | "+" | "-"; text: string }[];
  /** It reaches to the end of the file. */
  isLast: boolean;
};
export type PatchedFile =
  | { kind: "add"; path: string; lines: string[] }
  | { kind: "delete"; path: string }
  | { kind: "update"; path: string; movedTo: string | null; hunks: Hunk[] };

/** Reads a patch of the form that begins with "*** Begin Patch". */
export function parsePatch(patch: string): PatchedFile[] {
  const lines = patch.replace(/\r\n/g, "\n").trim().split("\n");
  // Some models put it into a here-document.
  const start = lines.indexOf(PATCH_BEGIN);
  const end = lines.lastIndexOf(PATCH_END);
  if (start === -1 || end < start)
    throw new Error(`The patch must begin with "${PATCH_BEGIN}" and end with "${PATCH_END}".`);
  const files: PatchedFile[] = [];
  for (let at = start + 1; at < end; ) {
    const [, action, path = ""] = FILE_HEADER.exec(lines[at]!.trimEnd()) ?? [];
    if (!action) throw new Error(`The patch has "${lines[at]}" where the header of a file belongs.`);
    let next = at + 1;
    while (next < end && !FILE_HEADER.test(lines[next]!)) next++;
    files.push(parseFile(action, path.trim(), lines.slice(at + 1, next)));
    at = next;
  }
  if (files.length === 0) throw new Error("The patch names no file.");
  return files;
}

function parseFile(action: string, path: string, body: string[]): PatchedFile {
  if (action === "Delete") return { kind: "delete", path };
  if (action === "Add") {
    while (body.at(-1) === "") body.pop();
    return { kind: "add", path, lines: body.map((line) => line.replace(/^\+/, "")) };
  }
  const [, movedTo = null] = MOVE_HEADER.exec(body[0] ?? "") ?? [];
  return {
    kind: "update",
    path,
    movedTo: movedTo?.trim() ?? null,
    hunks: parseHunks(path, movedTo ? body.slice(1) : body),
  };
}

function parseHunks(path: string, body: string[]): Hunk[] {
  const hunks: Hunk[] = [];
  for (const line of body) {
    const [, below] = /^@@ ?(.*)$/.exec(line) ?? [];
    if (below !== undefined)
      hunks.push({ below: below.replace(/^-\d.*@@ ?/, "").trim() || null, lines: [], isLast: false });
    else if (line === END_OF_FILE) hunks.at(-1)!.isLast = true;
    else {
      // The first one may come without its mark.
      if (hunks.length === 0) hunks.push({ below: null, lines: [], isLast: false });
      const kind = line[0] ?? " ";
      if (kind !== " " && kind !== "+" && kind !== "-")
        throw new Error(`In the patch of ${path}, "${line}" begins with neither a blank, "+" nor "-".`);
      hunks.at(-1)!.lines.push({ kind, text: line.slice(1) });
    }
  }
  for (const { lines } of hunks) while (lines.at(-1)?.kind === " " && lines.at(-1)!.text === "") lines.pop();
  return hunks.filter(({ lines }) => lines.length > 0);
}

/** A line with the bytes that it has in the file. */
type Line = { text: string; inFile: string };

/** A file's text with the hunks applied, in their order. What they leave alone keeps its bytes. */
export function patchText(file: string, hunks: readonly Hunk[], { lineEnd, read, write }: TextForm): string {
  const lines: Line[] = file.split(lineEnd).map((inFile) => ({ text: read(inFile), inFile }));
  let from = 0;
  for (const hunk of hunks) {
    if (hunk.below !== null) from = findLines(lines, [hunk.below], from, false) + 1;
    const old = hunk.lines.filter(({ kind }) => kind !== "+").map((line) => line.text);
    const at = old.length > 0 ? findLines(lines, old, from, hunk.isLast) : hunk.below !== null ? from : endOf(lines);
    // Lines that stay are taken from the file, whose blanks may differ.
    let taken = at;
    const replacement = hunk.lines.flatMap((line) => {
      if (line.kind === "+") return [{ text: line.text, inFile: write(line.text) }];
      const kept = lines[taken++]!;
      return line.kind === " " ? [kept] : [];
    });
    lines.splice(at, old.length, ...replacement);
    from = at + replacement.length;
  }
  return lines.map(({ inFile }) => inFile).join(lineEnd);
}

const endOf = (lines: Line[]) => (lines.at(-1)?.text === "" ? lines.length - 1 : lines.length);

/** Models remember blanks less well than words, so these count only as long as that finds something. */
const LIKENESSES = [(line: string) => line, (line: string) => line.trimEnd(), (line: string) => line.trim()];

function findLines(lines: Line[], wanted: string[], from: number, isLast: boolean): number {
  for (const form of LIKENESSES) {
    const fits = (at: number) => wanted.every((line, index) => form(lines[at + index]?.text ?? "\0") === form(line));
    const last = endOf(lines) - wanted.length;
    if (isLast && last >= from && fits(last)) return last;
    for (let at = from; at + wanted.length <= lines.length; at++) if (fits(at)) return at;
  }
  throw new Error(`these lines are not there, or not in this order:\n${wanted.join("\n")}`);
}
