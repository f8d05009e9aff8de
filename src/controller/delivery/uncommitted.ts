import type { CommittedFiles } from "../storage/delivery/delivery-records.ts";
import { inCheckpoint } from "../workspace/exclusions.ts";
import type { ListedChanges } from "../workspace/files/changes.ts";
import { workspaceIgnores } from "../workspace/folders/ignores.ts";
import { currentFingerprint, isSkippedFingerprint } from "./fingerprints.ts";
import type { RepoCopy } from "./repo-views.ts";

/** Whether a repository's copy holds changes that no commit of the thread has. */
export async function hasUncommitted(
  { wholeCopy, workspace: { checkpoint, hostPath } }: RepoCopy,
  changes: ListedChanges,
  committed: CommittedFiles | undefined,
): Promise<boolean> {
  if (!committed) return changes.counts.total > 0;
  const listed = new Set(changes.files.map(({ path }) => path));
  // What was committed and is no change any more was changed back, which the branch does not have yet.
  const others = Object.keys(committed).filter((path) => !listed.has(path) && !isSkippedFingerprint(committed[path]));
  const ignores = others.every((path) => inCheckpoint(checkpoint, path))
    ? null
    : await workspaceIgnores(hostPath, checkpoint, wholeCopy);
  const counted = others.filter((path) => inCheckpoint(checkpoint, path) || !ignores!.excludes(path, false));
  for (const path of [...listed, ...counted]) {
    if (!Object.hasOwn(committed, path)) return true;
    if ((await currentFingerprint(hostPath, path, committed[path])) !== committed[path]) return true;
  }
  return changes.truncated;
}
