import { join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { lookAt } from "../../base/paths.ts";
import { git } from "../git/git.ts";
import type { GitIndex } from "../git/git-files.ts";
import { pathLines, records } from "../git/git-files.ts";

/** The tracked files of a checkout that differ from its commit, staged or not. Submodules are not looked at. */
export async function changedFiles(root: string, index: GitIndex): Promise<ReadonlySet<string>> {
  const [status, unwatched] = await Promise.all([
    git(root, ["status", "--porcelain", "-z", "--no-renames", "--untracked-files=no"]),
    changedUnwatchedFiles(root, index),
  ]);
  const changed = new Set(unwatched);
  // "XY <path>"
  for (const record of records(status)) changed.add(record.slice(3));
  for (const path of index.submodules) changed.delete(path);
  return changed;
}

/** People hide local edits from Git this way, and a copy must not lose them. */
async function changedUnwatchedFiles(root: string, { files, unwatched }: GitIndex): Promise<string[]> {
  const slices = new TimeSlices();
  const present: string[] = [];
  for (const path of unwatched) {
    await slices.pause();
    // No copy takes such a path, and the list below could not hold it.
    if (path.includes("\n")) continue;
    // A sparse checkout leaves most of them out.
    if (lookAt(join(root, path))?.isFile()) present.push(path);
  }
  if (present.length === 0) return [];
  const blobs = await git(root, ["hash-object", "--stdin-paths"], { input: pathLines(present) });
  const ids = blobs.split("\n");
  return present.filter((path, index) => ids[index] !== files.get(path)!.blob);
}
