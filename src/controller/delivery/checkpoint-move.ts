import { mkdir, mkdtempDisposable, readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { namesOn } from "../base/folded-name.ts";
import { mapConcurrent } from "../base/paths.ts";
import type { CopiedFile } from "../workspace/copies/folder-copy.ts";
import { FolderCopy } from "../workspace/copies/folder-copy.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { readCommit, steersCheckout } from "../workspace/git/git-files.ts";
import type { Checkpoint, Skipped } from "../workspace/records.ts";
import { isAtOrBelow } from "../workspace/repo-paths.ts";

export type CheckpointMove = {
  /** The person's repository. */
  repoRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  checkpoint: Checkpoint;
  /** Where the starting contents of the copy lie. */
  objectsRoot: string;
  /** The folder of ours for what is under way, links resolved. */
  scratchRoot: string;
  /** The commit that the copy is to count as its start. */
  to: string;
};

type Files = ReadonlyMap<string, GitFile>;

/**
 * Makes a copy's start another commit: the answer is to be put on record. Only what differs between the two commits does
 * in it, so that work of the person's which was copied too stays known.
 */
export async function moveCheckpoint(move: CheckpointMove, taken: readonly CopiedFile[] = []): Promise<Checkpoint> {
  const { checkpoint, copyRoot, repoRoot, scratchRoot, to } = move;
  const [before, after] = await Promise.all([readCommit(repoRoot, checkpoint.head), readCommit(repoRoot, to)]);
  const changed = changedPaths(before.files, after.files, checkpoint.excludedRoots);
  const doubled = doubledPaths(copyRoot, before.files, after.files);
  const files = new Map(Object.entries(checkpoint.files));
  const gitBlobs = new Map(Object.entries(checkpoint.gitBlobs));
  for (const path of changed) {
    files.delete(path);
    gitBlobs.delete(path);
  }

  await using folder = await mkdtempDisposable(join(scratchRoot, "files-"));
  const known = { files: fromCopied(taken, "version"), gitBlobs: fromCopied(taken, "blob") };
  const wanted = changed.filter((path) => after.files.has(path));
  const problems: Skipped[] = [];
  for (const { path, version, blob, problem } of await takeOut({
    ...move,
    files: after.files,
    wanted,
    known,
    folder: folder.path,
  })) {
    files.set(path, doubled.has(path) ? null : version);
    if (blob) gitBlobs.set(path, blob);
    if (problem) problems.push({ path, reason: problem });
  }
  const isChanged = new Set(changed);
  const skipped = [...checkpoint.skipped.filter(({ path }) => !isChanged.has(path)), ...problems];
  return {
    ...checkpoint,
    head: to,
    files: Object.fromEntries(files),
    gitBlobs: Object.fromEntries(gitBlobs),
    skipped,
    skippedCount: checkpoint.skippedCount - checkpoint.skipped.length + skipped.length,
    ...(checkpoint.untracked && { untracked: checkpoint.untracked.filter((path) => !isChanged.has(path)) }),
  };
}

function fromCopied<Key extends "version" | "blob">(copied: readonly CopiedFile[], key: Key) {
  return Object.fromEntries(
    copied.flatMap((file) => (file[key] ? [[file.path, file[key] as NonNullable<CopiedFile[Key]>]] : [])),
  );
}

/** The files that differ, apart from those of other repositories further down. */
export function changedPaths(before: Files, after: Files, excludedRoots: readonly string[]): string[] {
  const isChanged = (path: string) => {
    const [one, other] = [before.get(path), after.get(path)];
    return one?.blob !== other?.blob || one?.mode !== other?.mode;
  };
  return [...new Set([...before.keys(), ...after.keys()])]
    .filter((path) => isChanged(path) && !excludedRoots.some((root) => isAtOrBelow(path, root)))
    .sort();
}

/** The new files whose names the copy's disk takes for those of others that stay. */
export function doubledPaths(copyRoot: string, before: Files, after: Files): Set<string> {
  const nameOf = namesOn(copyRoot);
  const staying = new Set([...before.keys()].filter((path) => after.has(path)).map(nameOf));
  return new Set([...after.keys()].filter((path) => !before.has(path) && staying.has(nameOf(path))));
}

type TakeOutOptions = Pick<CheckpointMove, "repoRoot" | "objectsRoot"> & {
  checkpoint: Pick<Checkpoint, "excludedRoots">;
  /** All of the commit, since some say how the others are checked out. */
  files: Files;
  wanted: readonly string[];
  /** What was taken out before. */
  known: Pick<Checkpoint, "files" | "gitBlobs">;
  /** An empty one on the disk of the copy. The files come into its folder "new". */
  folder: string;
};

/** Gets files out of Git as a new copy has them, and keeps their contents. */
export async function takeOut(options: TakeOutOptions): Promise<CopiedFile[]> {
  const { checkpoint, files, folder, known, objectsRoot, repoRoot, wanted } = options;
  const isWanted = new Set(wanted);
  if (isWanted.size === 0) return [];
  const planned = [...files].filter(([path]) => isWanted.has(path) || steersCheckout(path));
  const plan = {
    repo: { dir: "", name: "", kind: "git", path: repoRoot } as const,
    start: { head: "", indexHash: null },
    files: planned.map(([path, gitFile]) => ({ path, gitFile, isTracked: true, isInFolder: false })),
    excludedRoots: [...checkpoint.excludedRoots],
    directories: null,
    skipped: [],
  };
  const objects = join(folder, "objects");
  await mkdir(objects);
  await using copy = new FolderCopy({
    filesPath: join(folder, "new"),
    objectsPath: objects,
    base: { objectsPath: objectsRoot, checkpoint: known },
    signal: undefined,
  });
  await copy.update([plan]);
  const copied = await copy.finish([plan]);
  // Only whole ones get there, whatever ends this halfway.
  await mapConcurrent(await readdir(objects), 8, (name) => rename(join(objects, name), join(objectsRoot, name)));
  return copied.filter(({ path }) => isWanted.has(path));
}
