import type { Stats } from "node:fs";
import { lstatSync } from "node:fs";
import { mkdtempDisposable, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { lookInside } from "../workspace/git/file-content.ts";

/** The time as the disk gives it to files now. `Date.now()` can be some milliseconds ahead of that. */
export async function diskTime(folder: string): Promise<number> {
  await using probe = await mkdtempDisposable(join(folder, "time-"));
  return (await stat(probe.path)).ctimeMs;
}

/**
 * Whether something may have been written at a path since then. Where nothing is, the folder tells that a file went, or
 * the next one above that is still there.
 */
export function hasChangedSince(root: string, path: string, time: number): boolean {
  const found = entryAt(root, path);
  if (found) return found.ctimeMs >= time;
  const folder = dirname(path);
  return folder === "." ? lstatSync(root).ctimeMs >= time : hasChangedSince(root, folder, time);
}

/** What lies there, links not followed. */
export function entryAt(root: string, path: string): Stats | null {
  return lookInside(root, path, (name) => lstatSync(name));
}
