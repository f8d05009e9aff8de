import type { ChangeStatus, WorkspaceFileDiff } from "#ipc/workspace.ts";
import { diffSearchLines } from "../find/search-lines.ts";
import { namesOfSection, sideName, unquotedName } from "./git-names.ts";
import { isGeneratedFile } from "./path-kinds.ts";
import { buildUnifiedDiff } from "./unified-diff.ts";

/** Where a change was read from: a commit, or what the workspace holds now. */
export type DiffGroup = "committed" | "uncommitted";

/** One changed file. */
export type DiffFileEntry = {
  /** Unique within a list of entries. */
  key: string;
  /** The new path, or the old one of a file that is gone. */
  path: string;
  /** What a renamed file was called before. */
  oldPath: string | null;
  /** The file's unified diff, with its headers. Without hunks there are no lines to show. */
  diff: string;
  status: ChangeStatus | "renamed";
  group: DiffGroup;
  additions: number;
  deletions: number;
  isGenerated: boolean;
  /** The texts are the same but for their white space. */
  isFormattingOnly: boolean;
  isBinary: boolean;
  /** What a search looks through: the lines of the hunks, as one text. */
  searchIndex: string;
};

/** A file of the list of changes. */
export type LiveChange = { path: string; status: DiffFileEntry["status"]; oldPath?: string | undefined };

/** What a file held and holds, as far as it can be compared. */
export type FileContents =
  | { kind: "text"; oldContent: string | null; newContent: string | null }
  | { kind: Exclude<WorkspaceFileDiff["kind"], "text"> };

const DEV_NULL = "/dev/null";
/** Files in which the indentation says what belongs together. */
const INDENTED =
  /(?:\.(?:pyi?|pyx|ya?ml|sass|styl|pug|haml|slim|coffee|nim|hs|elm|fsx?|mk|rst|md|mdx)|(?:^|\/)makefile)$/i;

export function placeholderEntry({ path, status, oldPath }: LiveChange): DiffFileEntry {
  return {
    key: `uncommitted:${path}`,
    path,
    oldPath: (status === "renamed" && oldPath) || null,
    diff: "",
    status,
    group: "uncommitted",
    additions: 0,
    deletions: 0,
    isGenerated: isGeneratedFile(path),
    isFormattingOnly: false,
    isBinary: false,
    searchIndex: "",
  };
}

/** The entry of a change whose file was read; undefined when the file has nothing to compare. */
export function diffEntryForChange(
  change: LiveChange,
  contents: FileContents,
  { ignoreWhitespace = false } = {},
): DiffFileEntry | undefined {
  const placeholder = placeholderEntry(change);
  const { path, oldPath } = placeholder;
  if (contents.kind === "binary") {
    const old = oldPath ?? path;
    const diff = `diff --git a/${old} b/${path}\nBinary files a/${old} and b/${path} differ`;
    return { ...placeholder, diff, isBinary: true };
  }
  if (contents.kind !== "text") return undefined;
  const diff = buildUnifiedDiff({ path, oldPath }, contents.oldContent, contents.newContent, { ignoreWhitespace });
  const entry = diffEntryFromLines(diff.split("\n"), 0, "uncommitted");
  if (!entry || !/^@@/m.test(diff)) return placeholder;
  return { ...entry, key: placeholder.key, path, oldPath, status: change.status };
}

/** Reads the section of one file in a diff; undefined for what is none. */
export function diffEntryFromLines(
  lines: readonly string[],
  index: number,
  group: DiffGroup,
): DiffFileEntry | undefined {
  const names = namesOfSection(lines[0] ?? "");
  const firstHunk = lines.findIndex((line) => line.startsWith("@@"));
  const header = firstHunk < 0 ? lines : lines.slice(0, firstHunk);
  const sideOf = (marker: string) => {
    const side = header
      .find((text) => text.startsWith(marker))
      ?.slice(marker.length)
      .trimStart();
    return side && sideName(side.replace(/\t.*$/, ""));
  };
  const [oldSide, newSide] = [sideOf("--- "), sideOf("+++ ")];
  if (names === null && oldSide === undefined && newSide === undefined) return undefined;

  const named = [newSide, oldSide].find((side) => side && side !== DEV_NULL);
  const path = named ?? names?.newName ?? `file-${index + 1}`;
  const renamedFrom = header.find((line) => line.startsWith("rename from "))?.slice("rename from ".length);
  const oldPath = oldSide && oldSide !== DEV_NULL ? oldSide : renamedFrom ? unquotedName(renamedFrom) : null;
  const body = firstHunk < 0 ? [] : lines.slice(firstHunk);
  const added = body.filter((line) => line.startsWith("+"));
  const removed = body.filter((line) => line.startsWith("-"));
  const diff = lines.join("\n");
  const isBinary = header.some((line) => /^(?:Binary files .* differ|GIT binary patch)$/.test(line));
  return {
    key: `${group}:${path}`,
    path,
    oldPath: oldPath === path ? null : oldPath,
    diff,
    status: statusOf(header, oldSide, newSide),
    group,
    additions: added.length,
    deletions: removed.length,
    isGenerated: isGeneratedFile(path),
    isFormattingOnly: added.length > 0 && removed.length > 0 && !INDENTED.test(path) && changesOnlySpace(body),
    isBinary,
    searchIndex: isBinary ? "" : diffSearchLines(diff, "unified").join("\n"),
  };
}

function statusOf(
  header: readonly string[],
  oldSide: string | undefined,
  newSide: string | undefined,
): DiffFileEntry["status"] {
  const has = (start: string) => header.some((line) => line.startsWith(start));
  if (oldSide === DEV_NULL || has("new file mode ")) return "added";
  if (newSide === DEV_NULL || has("deleted file mode ")) return "deleted";
  return has("rename from ") ? "renamed" : "modified";
}

/** Whether each hunk reads the same before and after. What only moved has the same lines in another order or block. */
function changesOnlySpace(body: readonly string[]): boolean {
  const hunks: { before: string; after: string }[] = [];
  for (const line of body) {
    if (line.startsWith("@@")) hunks.push({ before: "", after: "" });
    const hunk = hunks.at(-1)!;
    const text = line.slice(1).replace(/\s+/g, "");
    if (/^[ -]/.test(line)) hunk.before += text;
    if (/^[ +]/.test(line)) hunk.after += text;
  }
  return hunks.every(({ before, after }) => before === after);
}
