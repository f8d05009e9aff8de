import { createHash } from "node:crypto";
import { readlink } from "node:fs/promises";
import { join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { lstatIfPresent } from "../../base/paths.ts";
import { contentHash } from "../git/file-content.ts";
import { git } from "../git/git.ts";
import { uncommittedWork } from "./directory-status.ts";

const MOST_UNTRACKED_FILES = 2_000;

/**
 * Tells whether anything changed in a folder that a thread works in: its commit, its branch, or the content of what is
 * uncommitted. Null when the folder is in no checkout.
 */
export async function directoryFingerprint(root: string): Promise<string | null> {
  const work = await uncommittedWork(root);
  if (!work) return null;
  const digest = createHash("sha256");
  const add = (value: unknown) => digest.update(JSON.stringify(value));
  add([work.head, work.branch, work.conflicted]);
  const slices = new TimeSlices();
  let untrackedLeft = MOST_UNTRACKED_FILES;
  for (const change of work.changes) {
    await slices.pause();
    add([change, change.tracked || untrackedLeft-- > 0 ? await fileVersion(join(root, change.path)) : null]);
  }
  return `goal-folder:${digest.digest("hex")}`;
}

/** The same as long as the file, link or submodule is; null when nothing is there. */
export async function fileVersion(path: string): Promise<unknown> {
  const statAt = Date.now();
  const found = await lstatIfPresent(path);
  if (found?.isFile()) return [await contentHash(path, found, statAt), (found.mode & 0o111) !== 0];
  if (found?.isSymbolicLink()) return readlink(path);
  // A submodule, whose commit may have moved on.
  if (found?.isDirectory()) return git(path, ["rev-parse", "HEAD"], { codes: [128] });
  return null;
}
