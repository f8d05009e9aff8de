/*
 * Turns calls that change files into entries that each hold a diff, a note or both. toolPatchFiles
 * picks the source: an ApplyPatch call goes through parsePatchFiles, the others use their list of
 * edits, else a ready diff, else the written content or one pair of old and new text.
 * parsePatchFiles walks the patch with one cursor, which its inner takeBody moves on as well.
 */
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { fileEditDiff } from "../diff/file-edit-diff.ts";
import { isRecord, textArgument } from "./tool-arguments.ts";

/** What a patch does to one file. */
export type PatchFile = {
  filePath: string;
  /** Absent where there is nothing to show line by line. */
  diff?: string;
  /**
   * Takes the place of a diff where there is none, or tells of a rename beside it.
   */
  note?: string;
  /** It was not there before. */
  isNew?: true;
};

/**
 * The first group is the action, the second its path. `Move to` and `End Patch` match without an
 * action: they end a body but make no file of their own.
 */
const DIRECTIVE = /^\*\*\* (?:(Update|Add|Delete) File: (.*)|Move to: (.*)|End Patch.*)$/;

/** The files of a patch in the format in which agents write them. */
export function parsePatchFiles(patch: string): PatchFile[] {
  const lines = patch.replaceAll("\r\n", "\n").split("\n");
  const files: PatchFile[] = [];
  let at = 0;
  // Takes the lines up to the next directive and leaves the cursor on it, so that the loop below
  // reads it next.
  const takeBody = () => {
    const start = at;
    while (at < lines.length && !DIRECTIVE.test(lines[at]!)) at++;
    return lines.slice(start, at);
  };

  while (at < lines.length) {
    // The cursor passes the directive before its body is taken. A line that is no directive has no
    // action and is skipped.
    const [, action, named = ""] = DIRECTIVE.exec(lines[at++]!) ?? [];
    const path = named.trim();
    if (action === "Update") {
      // The move has to be consumed before the body is taken: it is a directive too, and takeBody
      // would stop at it with nothing.
      const moved = /^\*\*\* Move to: (.*)$/.exec(lines[at] ?? "")?.[1]?.trim();
      if (moved !== undefined) at++;
      const filePath = moved ?? path;
      const diff = updateDiff(path, filePath, takeBody());
      files.push({ filePath, ...(diff && { diff }), ...(filePath !== path && { note: `renamed from ${path}` }) });
    } else if (action === "Add") {
      const body = takeBody();
      // The line break at the end of a patch leaves an empty last line, which would otherwise show
      // as an added one.
      while (body.at(-1) === "") body.pop();
      const added = body.map((line) => (line.startsWith("+") ? line : `+${line}`));
      files.push(
        added.length > 0
          ? { filePath: path, diff: [`--- a/${path}`, `+++ b/${path}`, "@@", ...added].join("\n"), isNew: true }
          : { filePath: path, note: `created ${path} (empty)`, isNew: true },
      );
    } else if (action === "Delete") {
      files.push({ filePath: path, note: `deleted ${path}` });
    }
  }
  return files;
}

/** The hunks of a patch say in words where they belong, not in numbers. */
function updateDiff(oldPath: string, newPath: string, body: readonly string[]): string | undefined {
  const lines = [...body];
  while (lines.at(-1) === "") lines.pop();
  // A mere rename has no added or removed line; its entry then has only the note.
  if (!lines.some((line) => /^[+-]/.test(line))) return undefined;
  // Words after `@@` are dropped, and a line without a prefix is taken as context and gets its
  // space.
  const hunks = lines
    .filter((line) => !line.startsWith("*** "))
    .map((line) => (line.startsWith("@@") ? "@@" : /^[ +-]/.test(line) ? line : ` ${line}`));
  return [`--- a/${oldPath}`, `+++ b/${newPath}`, ...(hunks[0] === "@@" ? [] : ["@@"]), ...hunks].join("\n");
}

/** What a call changes, file by file; an edit of several places has an entry for each. */
export function toolPatchFiles({ call }: Pick<ToolInvocation, "call">): PatchFile[] {
  const { name, args } = call;
  if (name === "ApplyPatch") {
    const patch = textArgument(args, "patch");
    return patch === undefined ? [] : parsePatchFiles(patch);
  }
  if (name !== "Edit" && name !== "MultiEdit" && name !== "Write") return [];
  const filePath = textArgument(args, "path") ?? "";
  const entry = (diff: string): PatchFile => ({ filePath, diff });
  // An edit that leaves the text as it was has no entry.
  const between = (before: string, now: string) => (before === now ? [] : [entry(fileEditDiff(before, now, filePath))]);

  const { edits } = args;
  if (Array.isArray(edits) && edits.length > 0) {
    // Two edits of one file give two entries with the same path; they are not merged.
    return edits.filter(isRecord).flatMap((edit) => between(...textsOfEdit(edit)));
  }
  const ready = textArgument(args, "diff")?.trim();
  if (ready) return [entry(ready)];
  if (name === "Write") {
    const content = textArgument(args, "content");
    return content ? [{ ...entry(newFileDiff(filePath, content)), isNew: true }] : [];
  }
  return between(...textsOfEdit(args));
}

function newFileDiff(path: string, content: string): string {
  // One final line break is no line of its own: "a\nb\n" gives two added lines and the header `@@
  // -0,0 +1,2 @@`.
  const lines = content.replace(/\r?\n$/, "").split(/\r?\n/);
  return ["--- /dev/null", `+++ b/${path}`, `@@ -0,0 +1,${lines.length} @@`, ...lines.map((line) => `+${line}`)].join(
    "\n",
  );
}

/**
 * Either spelling will do. A missing text counts as empty, which makes the edit a pure insertion
 * or deletion.
 */
const textsOfEdit = (edit: Readonly<Record<string, unknown>>): [before: string, now: string] => [
  textArgument(edit, "oldString") ?? textArgument(edit, "old_string") ?? "",
  textArgument(edit, "newString") ?? textArgument(edit, "new_string") ?? "",
];
