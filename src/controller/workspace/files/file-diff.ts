import { hash } from "node:crypto";
import { lstatSync, readlinkSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import type { WorkspaceFileDiff } from "#ipc/workspace.ts";
import { WORKSPACE_TEXT_FILE_LIMIT } from "#shared/workspace/file-limits.ts";
import { isRelativePath } from "#shared/workspace/relative-path.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { readBounded, safeEntryPath, safePath } from "../../base/paths.ts";
import { folderChange } from "../folders/folder-changes.ts";
import { workspaceIgnores } from "../folders/ignores.ts";
import { hasGitData } from "../folders/layout.ts";
import { blobDigest } from "../git/blob-digest.ts";
import { commitOf } from "../git/branch-standing.ts";
import { asText, lookInside, openInside, unlessRefused } from "../git/file-content.ts";
import { git } from "../git/git.ts";
import type { Checkpoint, FileVersion } from "../records.ts";
import { SYMLINK_MODE } from "../records.ts";
import { startingPaths } from "../starting-paths.ts";
import { CopyComparison, startingVersion } from "./changes.ts";
import { objectRoot } from "./object-root.ts";

/** One side of a comparison; the content of a link is its target. */
type Side = { mode: number; content: { text: string } | "binary" | "too-large" };

const SUBMODULE_MODE = 0o160000;
const NOT_FOUND = { kind: "not-found" } as const;

/** A changed file of a thread's copy, as it was when the copy was made and as it is. */
export async function copyFileDiff(root: string, checkpoint: Checkpoint, path: string): Promise<WorkspaceFileDiff> {
  if (!isRelativePath(path) || hiddenPath(path)) return NOT_FOUND;
  const version = versionBefore(root, checkpoint, path);
  const isListed = version
    ? (await new CopyComparison(root, checkpoint).changeOf(path, version)) !== null
    : !(await workspaceIgnores(root, checkpoint)).excludes(path, false);
  return isListed ? listedFileDiff(root, checkpoint, path) : NOT_FOUND;
}

/** The same for a file that the list of changes names: to look that up again takes long for many. */
export async function listedFileDiff(root: string, checkpoint: Checkpoint, path: string): Promise<WorkspaceFileDiff> {
  const version = versionBefore(root, checkpoint, path);
  return fileDiff(path, version && (await startingSide(root, version)), await currentSide(root, path));
}

function versionBefore(root: string, checkpoint: Checkpoint, path: string): FileVersion | null {
  return startingVersion(checkpoint, startingPaths(root, checkpoint).fileAt(path) ?? path);
}

/** An uncommitted file of the person's folder, as it is in the current commit and in the folder. */
export async function directoryFileDiff(root: string, path: string): Promise<WorkspaceFileDiff> {
  if (!isRelativePath(path) || hiddenPath(path)) return NOT_FOUND;
  const found = await folderChange(root, path);
  if (!found) return NOT_FOUND;
  const { repository, change } = found;
  const file = await currentSide(root, path);
  // Git knows only whether a file can be run.
  if (file && file.mode !== SYMLINK_MODE) file.mode = file.mode & 0o100 ? 0o755 : 0o644;
  const after = file ?? (change.status === "deleted" ? null : await submoduleSide(root, path));
  return fileDiff(path, await committedSide(repository, change.path), after);
}

function fileDiff(path: string, before: Side | null, after: Side | null): WorkspaceFileDiff {
  if (!before && !after) return NOT_FOUND;
  const status = !before ? "added" : after ? "modified" : "deleted";
  const contents = [before?.content, after?.content];
  for (const kind of ["too-large", "binary"] as const) if (contents.includes(kind)) return { kind, status, path };

  const [oldContent, newContent] = contents.map((content) => (typeof content === "object" ? content.text : null));
  const diff = { kind: "text", status, path, oldContent: oldContent!, newContent: newContent! } as const;
  if (oldContent !== newContent) return diff;
  if (before!.mode === after!.mode) return NOT_FOUND;
  return { ...diff, change: [before!.mode, after!.mode].includes(SYMLINK_MODE) ? "type" : "mode" };
}

/** What a workspace or the person's folder holds at a path; null for no file. */
export async function currentSide(root: string, path: string): Promise<Side | null> {
  if (!(await unlessRefused(safeEntryPath(root, path)))) return null;
  const found = lookInside(root, path, (name) => {
    const stat = lstatSync(name);
    return { isDirectory: stat.isDirectory(), target: stat.isSymbolicLink() ? readlinkSync(name) : null };
  });
  if (!found || found.isDirectory) return null;
  if (found.target !== null) return { mode: SYMLINK_MODE, content: { text: found.target } };
  const opened = await openInside(root, path);
  // A pipe or the like.
  if (!opened) return { mode: 0, content: "binary" };
  await using file = opened.file;
  return { mode: opened.stat.mode & 0o777, content: contentOf(await readBounded(file, WORKSPACE_TEXT_FILE_LIMIT)) };
}

/** What a copy held when it was made. */
export async function startingSide(root: string, { hash: name, mode }: FileVersion): Promise<Side> {
  await using file = await open(join(objectRoot(root), name));
  const bytes = await readBounded(file, WORKSPACE_TEXT_FILE_LIMIT);
  if (bytes && hash("sha256", bytes) !== name) throw new Error("The copy’s record of this file is damaged.");
  return { mode, content: contentOf(bytes) };
}

/** The commit that a submodule stands at, in the words of Git. */
const atCommit = (id: string): Side => ({ mode: SUBMODULE_MODE, content: { text: `Subproject commit ${id}\n` } });

async function submoduleSide(root: string, path: string): Promise<Side | null> {
  const folder = await unlessRefused(safePath(root, path));
  const commit = folder && hasGitData(folder) && (await commitOf(folder, "HEAD"));
  return commit ? atCommit(commit) : null;
}

/** What a commit of the repository holds at a path. */
export async function committedSide(root: string, path: string, commit = "HEAD"): Promise<Side | null> {
  const env = { GIT_LITERAL_PATHSPECS: "1" };
  // There may be no commit.
  const listed = await git(root, ["ls-tree", "-z", "--long", commit, "--", path], { env, codes: [128] });
  const [, type, bits, id, size] = /^(\d{3})(\d{3}) (?:blob|commit) (\S+) +(\d+|-)\t/.exec(listed) ?? [];
  if (!id) return null;
  if (type === "160") return atCommit(id);
  const mode = type === "120" ? SYMLINK_MODE : Number.parseInt(bits!, 8);
  if (Number(size) > WORKSPACE_TEXT_FILE_LIMIT) return { mode, content: "too-large" };
  const text = await git(root, ["cat-file", "blob", id]);
  const bytes = Buffer.from(text);
  // What is no text has changed on its way through one.
  const isText = blobDigest(bytes.length, id).update(bytes).digest("hex") === id;
  return { mode, content: isText ? contentOf(bytes) : "binary" };
}

function contentOf(bytes: Buffer | null): Side["content"] {
  if (!bytes) return "too-large";
  const text = asText(bytes);
  return text === null ? "binary" : { text };
}
