/*
 * Decides whether copying a folder again would give what an earlier copy holds, without making
 * that copy. It first builds the checkpoint that the new plans would give with the recorded
 * versions filled in, and compares it with the earlier one. Only if they agree does it go through
 * the files one by one, and the first difference ends the search.
 */
import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { lookAt } from "../../base/paths.ts";
import { CopyComparison } from "../files/changes.ts";
import { objectRoot } from "../files/object-root.ts";
import { LinkTargets } from "../folders/link-targets.ts";
import type { Checkpoint } from "../records.ts";
import { workspacePathOf } from "../repo-paths.ts";
import type { RepositoryPlan } from "./copy-plan.ts";
import { toCheckpoint } from "./copy-receipt.ts";

/**
 * Whether a copy of the folder would hold just what an earlier one does. Only the files that Git does not vouch for are
 * read.
 */
export async function isUnchangedSource(
  root: string,
  plans: readonly RepositoryPlan[],
  { filesPath, checkpoint }: { filesPath: string; checkpoint: Checkpoint },
): Promise<boolean> {
  const problems = new Map(checkpoint.skipped.map(({ path, reason }) => [path, reason]));
  const files = plans.flatMap((plan) =>
    plan.files.map((file) => {
      const path = workspacePathOf(plan.repo.dir, file.path);
      const [version, blob] = [checkpoint.files[path] ?? null, checkpoint.gitBlobs[path] ?? null];
      return { ...file, path, version, blob, problem: problems.get(path) ?? null };
    }),
  );
  if (!isDeepStrictEqual(toCheckpoint(plans, files), checkpoint)) return false;

  const comparison = new CopyComparison(root, checkpoint, objectRoot(filesPath));
  const targets = new LinkTargets(new Map(files.map((file) => [file.path, file])), checkpoint.excludedRoots);
  const slices = new TimeSlices();
  for (const { path, version, blob, gitFile, isInFolder, problem } of files) {
    await slices.pause();
    // A file that Git knows needs no look when it is not in the folder, or when its blob is the
    // recorded one.
    const isVouchedFor = gitFile && (!isInFolder || gitFile.blob === blob);
    if (isVouchedFor) continue;
    // Without a recorded version, the reason for its absence must be the same as before; null on
    // both sides means that there is still nothing there.
    const isSame = version
      ? (await comparison.changeOf(path, version)) === null
      : problem === problemAt(join(root, path), (target) => targets.problem(path, target));
    if (!isSame) return false;
  }
  return true;
}

/** Why a copy has no file there: null when there is none, undefined when only copying it tells. */
function problemAt(path: string, problemOf: (target: string) => string | null): string | null | undefined {
  const found = lookAt(path);
  if (!found) return null;
  // Undefined equals neither a recorded reason nor null, so the caller takes such a file as
  // changed.
  return found.isSymbolicLink() ? (problemOf(readlinkSync(path)) ?? undefined) : undefined;
}
