import { hash } from "node:crypto";
import { lstatSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import type { ChangeStatus, WorkspaceChangesReply } from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { lookAt, lstatIfPresent, mapConcurrent } from "../../base/paths.ts";
import { FirstInOrder } from "../folders/first-in-order.ts";
import { workspaceIgnores } from "../folders/ignores.ts";
import { SourceLook } from "../folders/source-look.ts";
import { walk } from "../folders/walk.ts";
import { contentHash } from "../git/file-content.ts";
import type { Checkpoint, FileVersion } from "../records.ts";
import { PLAIN_FOLDER, SYMLINK_MODE } from "../records.ts";
import { isAtOrBelow } from "../repo-paths.ts";
import { startingPaths } from "../starting-paths.ts";
import { objectRoot } from "./object-root.ts";

export type ListedChanges = Extract<WorkspaceChangesReply, { status: "ok" }>;

/** In bytes. */
const LARGE_FILE = 33_554_432;

/** Tells how a copy differs from what it started with. The list is whole unless `truncated` tells otherwise. */
export async function copyChanges(root: string, checkpoint: Checkpoint): Promise<ListedChanges> {
  const ignores = await workspaceIgnores(root, checkpoint);
  const start = startingPaths(root, checkpoint);
  const leftOut = new FirstInOrder<string>(WORKSPACE_LIST_LIMITS.leftOut, (a, b) => (a < b ? -1 : 1));
  const { entries, isComplete } = await walk(
    root,
    (path, isDirectory) => {
      if (hiddenPath(path)) return true;
      if (!ignores.excludes(path, isDirectory)) return false;
      if (path.length <= WORKSPACE_PATH_MAX && ignores.isLeftOut(path)) leftOut.add(path);
      return true;
    },
    // Compared below, so that a project of any size leaves the limits to what is new.
    (path, isDirectory) =>
      isDirectory ? start.hasFolder(path) : startingVersion(checkpoint, start.fileAt(path) ?? path) !== null,
  );
  const counts = { added: 0, modified: 0, deleted: 0, total: 0 };
  const files: { path: string; status: ChangeStatus }[] = [];
  const add = (path: string, status: ChangeStatus) => {
    counts[status]++;
    counts.total++;
    files.push({ path, status });
  };

  const slices = new TimeSlices();
  for (const { path, kind } of entries) {
    await slices.pause();
    if (kind !== "dir") add(path, "added");
  }
  const comparison = new CopyComparison(root, checkpoint);
  for (const path of Object.keys(checkpoint.files)) {
    await slices.pause();
    const version = checkpoint.files[path];
    const status = version && !hiddenPath(path) && (await comparison.changeOf(path, version));
    if (status) add(path, status);
  }

  return {
    status: "ok",
    files: files.sort((a, b) => (a.path < b.path ? -1 : 1)),
    counts,
    truncated: !isComplete,
    unverified: 0,
    ...(leftOut.count > 0 && { leftOut: leftOut.items }),
  };
}

/** The first of a copy's changes, as many as one reply carries, with the sizes of their files. */
export async function firstChanges(root: string, changes: ListedChanges): Promise<ListedChanges> {
  const shown = changes.files.filter(({ path }) => path.length <= WORKSPACE_PATH_MAX);
  const files = await mapConcurrent(shown.slice(0, WORKSPACE_LIST_LIMITS.changes), 16, async (change) => {
    const found = change.status === "deleted" ? null : await lstatIfPresent(join(root, change.path));
    return { ...change, ...(found?.isFile() && { size: found.size }) };
  });
  return { ...changes, files, truncated: changes.truncated || files.length < changes.counts.total };
}

/** What the copy held at the path when it was made; null when there was no file. */
export function startingVersion({ files }: Pick<Checkpoint, "files">, path: string): FileVersion | null {
  return Object.hasOwn(files, path) ? files[path]! : null;
}

/** Compares files of a copy with what they were. `objects` holds the contents that they had. */
export class CopyComparison {
  readonly #root: string;
  readonly #objects: string;
  readonly #look = new SourceLook();
  readonly #checkpoint: Pick<Checkpoint, "head" | "repos">;

  constructor(root: string, checkpoint: Pick<Checkpoint, "head" | "repos">, objects = objectRoot(root)) {
    this.#root = root;
    this.#objects = objects;
    this.#checkpoint = checkpoint;
  }

  async changeOf(path: string, version: FileVersion): Promise<"modified" | "deleted" | null> {
    try {
      return await this.#compare(path, version);
    } catch {
      // What can't be read is not what it was; whoever goes on to use the file is told why.
      return "modified";
    }
  }

  async #compare(path: string, version: FileVersion): Promise<"modified" | "deleted" | null> {
    if (!this.#look.isInOrdinaryFolder({ root: this.#root, path })) return "deleted";
    const full = join(this.#root, path);
    const statAt = Date.now();
    const stat = lstatSync(full, { throwIfNoEntry: false });
    if (!stat || stat.isDirectory()) return "deleted";
    if (stat.isSymbolicLink())
      return version.mode === SYMLINK_MODE && hash("sha256", readlinkSync(full)) === version.hash ? null : "modified";
    if (!stat.isFile() || !this.#hasMode(path, stat.mode & 0o777, version)) return "modified";

    // It takes long to read, which need not be where its size tells.
    if (stat.size > LARGE_FILE && lookAt(join(this.#objects, version.hash))?.size !== stat.size) return "modified";
    return (await contentHash(full, stat, statAt)) === version.hash ? null : "modified";
  }

  /** Git knows only whether a file can be run, and tools that write a file anew often change its other permissions. */
  #hasMode(path: string, mode: number, version: FileVersion): boolean {
    if (mode === version.mode) return true;
    const { head, repos } = this.#checkpoint;
    const isInGit = head !== PLAIN_FOLDER || repos.some(({ dir }) => isAtOrBelow(path, dir));
    return isInGit && version.mode !== SYMLINK_MODE && ((mode ^ version.mode) & 0o100) === 0;
  }
}
