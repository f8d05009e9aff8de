import { hash } from "node:crypto";
import { lstatSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import type { ChangeStatus, WorkspaceChangesReply } from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { lstatIfPresent, mapConcurrent } from "../../base/paths.ts";
import { FirstInOrder } from "../folders/first-in-order.ts";
import { workspaceIgnores } from "../folders/ignores.ts";
import { SourceLook } from "../folders/source-look.ts";
import { walk } from "../folders/walk.ts";
import { contentHash, HASHED_FILE_LIMIT, ReadBudget } from "../git/file-content.ts";
import type { Checkpoint, FileVersion } from "../records.ts";
import { PLAIN_FOLDER, SYMLINK_MODE } from "../records.ts";
import { isAtOrBelow } from "../repo-paths.ts";
import { startingPaths } from "../starting-paths.ts";
import { objectRoot } from "./object-root.ts";

export type ListedChanges = Extract<WorkspaceChangesReply, { status: "ok" }>;

/** Tells how a copy differs from what it started with. */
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
  const listed = new FirstInOrder<{ path: string; status: ChangeStatus }>(WORKSPACE_LIST_LIMITS.changes, (a, b) =>
    a.path < b.path ? -1 : 1,
  );
  const add = (path: string, status: ChangeStatus) => {
    counts[status]++;
    counts.total++;
    if (path.length <= WORKSPACE_PATH_MAX) listed.add({ path, status });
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

  const files = await mapConcurrent(listed.items, 16, async (change) => {
    const found = change.status === "deleted" ? null : await lstatIfPresent(join(root, change.path));
    return { ...change, ...(found?.isFile() && { size: found.size }) };
  });
  const truncated = !isComplete || comparison.isCutShort || files.length < counts.total;
  return {
    status: "ok",
    files,
    counts,
    truncated,
    unverified: comparison.unverified,
    ...(leftOut.count > 0 && { leftOut: leftOut.items }),
  };
}

/** What the copy held at the path when it was made; null when there was no file. */
export function startingVersion({ files }: Pick<Checkpoint, "files">, path: string): FileVersion | null {
  return Object.hasOwn(files, path) ? files[path]! : null;
}

/** Compares files of a copy with what they were, and reads a limited amount for it. */
export class CopyComparison {
  /** Files too large to read, taken as unchanged because their size is. */
  unverified = 0;
  /** Files were passed over because too much had been read before. */
  isCutShort = false;
  readonly #budget = new ReadBudget();
  readonly #root: string;
  readonly #look = new SourceLook();
  readonly #checkpoint: Pick<Checkpoint, "head" | "repos">;

  constructor(root: string, checkpoint: Pick<Checkpoint, "head" | "repos">) {
    this.#root = root;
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

    if (stat.size > HASHED_FILE_LIMIT) {
      const object = lstatSync(join(objectRoot(this.#root), version.hash), { throwIfNoEntry: false });
      if (object?.size !== stat.size) return "modified";
      this.unverified++;
      return null;
    }
    if (!this.#budget.covers(stat)) {
      this.isCutShort = true;
      return null;
    }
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
