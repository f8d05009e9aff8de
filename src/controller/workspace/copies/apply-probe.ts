import { lstatSync } from "node:fs";
import { safeEntryPath } from "../../base/paths.ts";
import { ChangedWhileRead, contentHash, lookInside } from "../git/file-content.ts";

/** What stands at a path of the person's folder or of a copy; "blocked" when a parent of it is no folder. */
export type ApplyProbe = { state: "absent" | "directory" | "blocked" | "symlink" | "special" } | ProbedFile;
export type ProbedFile = { state: "file"; size: number; mode: number; hash: string };

/**
 * Looks at one side of a comparison. It fails when the file can't be read or changes meanwhile. `reading` is called while
 * the file is being read, so that a test can change it then.
 */
export async function probeApplySide(
  root: string,
  path: string,
  reading?: (path: string) => unknown,
): Promise<ApplyProbe> {
  let full: string;
  try {
    full = await safeEntryPath(root, path);
  } catch (error) {
    if (/^(Invalid parent directory|Symbolic links are not supported)/.test((error as Error).message))
      return { state: "blocked" };
    throw error;
  }
  const statAt = Date.now();
  const look = () => lookInside(root, path, (name) => lstatSync(name));
  const stat = look();
  if (!stat) return { state: "absent" };
  if (stat.isDirectory()) return { state: "directory" };
  if (stat.isSymbolicLink()) return { state: "symlink" };
  if (!stat.isFile()) return { state: "special" };

  const hash = await contentHash(full, stat, statAt);
  await reading?.(path);
  const now = look();
  if (now?.ino !== stat.ino || now.ctimeMs !== stat.ctimeMs || now.size !== stat.size)
    throw new ChangedWhileRead(`${path} changed while it was read.`);
  return { state: "file", size: stat.size, mode: stat.mode & 0o777, hash };
}

/** Whether a path holds this very version of a file, or nothing where there is none. */
export function matchesVersion(probe: ApplyProbe, version: { hash: string; mode: number } | null | undefined): boolean {
  if (!version) return probe.state === "absent";
  return probe.state === "file" && probe.hash === version.hash && probe.mode === version.mode;
}
