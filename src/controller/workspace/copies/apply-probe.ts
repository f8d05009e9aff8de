import { lstatSync } from "node:fs";
import { safeEntryPath } from "../../base/paths.ts";
import { ChangedWhileRead, contentHash, HASHED_FILE_LIMIT, lookInside, ReadBudget } from "../git/file-content.ts";

/** What stands at a path of the person's folder or of a copy; "blocked" when a parent of it is no folder. */
export type ApplyProbe = { state: "absent" | "directory" | "blocked" | "symlink" | "special" } | ProbedFile;
/** Without a hash it is too large to be compared. */
export type ProbedFile = { state: "file"; size: number; mode: number; hash: string | null };

export type ProbeOptions = {
  budget?: ReadBudget;
  /** Called while the file is being read, so that a test can change it then. */
  reading?: ((path: string) => unknown) | undefined;
};

/** Looks at one side of a comparison. It fails when the file can't be read or changes meanwhile. */
export async function probeApplySide(
  root: string,
  path: string,
  { budget = new ReadBudget(), reading }: ProbeOptions = {},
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

  const isCompared = stat.size <= HASHED_FILE_LIMIT && budget.covers(stat);
  const hash = isCompared ? await contentHash(full, stat, statAt) : null;
  await reading?.(path);
  const now = look();
  if (now?.ino !== stat.ino || now.ctimeMs !== stat.ctimeMs || now.size !== stat.size)
    throw new ChangedWhileRead(`${path} changed while it was read.`);
  return { state: "file", size: stat.size, mode: stat.mode & 0o777, hash };
}

/** Whether a path holds this very version of a file, or nothing where there is none. */
export function matchesVersion(
  probe: ApplyProbe,
  version: { hash: string | null; mode: number } | null | undefined,
): boolean {
  if (!version) return probe.state === "absent";
  return probe.state === "file" && probe.hash !== null && probe.hash === version.hash && probe.mode === version.mode;
}
