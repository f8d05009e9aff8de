import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { repoDirOf } from "../repo-paths.ts";

/**
 * The files that Git tracked in the project's folder, or in the repositories in it, when the copy was made. Some may
 * have been missing, such as one that the person had just renamed.
 */
export function checkpointTrackedPaths(checkpoint: Checkpoint | null | undefined): string[] {
  if (!checkpoint?.untracked) return [];
  const { files, head, repos } = checkpoint;
  const untracked = new Set(checkpoint.untracked);
  const dirs = repos.map(({ dir }) => dir);
  return Object.keys(files)
    .filter((path) => !untracked.has(path) && (head !== PLAIN_FOLDER || repoDirOf(dirs, path) !== ""))
    .sort();
}
