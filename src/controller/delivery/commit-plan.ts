import type { ExclusionReason } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { mapConcurrent } from "../base/paths.ts";
import { changeExclusions } from "../workspace/copies/change-exclusions.ts";
import { inCheckpoint } from "../workspace/exclusions.ts";
import { workspaceIgnores } from "../workspace/folders/ignores.ts";
import { LinkTargets } from "../workspace/folders/link-targets.ts";
import { git } from "../workspace/git/git.ts";
import { records } from "../workspace/git/git-files.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import type { CopyEntry } from "./copy-files.ts";
import { statCopy } from "./copy-files.ts";
import type { Fingerprint, Fingerprints } from "./fingerprints.ts";
import { leftOutFingerprint, skippedFingerprint } from "./fingerprints.ts";

export type SkippedPath = { path: string; reason: ExclusionReason };

/** A file or link of the copy that goes into the commit. */
export type Write = {
  path: string;
  entry: Extract<CopyEntry, { kind: "file" | "link" }>;
  /** The mode that it has in the commit before, as Git counts it. */
  trackedMode: number | undefined;
  /** Neither the commit before nor the copy's start had it, so the person's ignore rules count. */
  isNew: boolean;
};

type PlanOptions = {
  repoRoot: string;
  copyRoot: string;
  wholeCopy?: string;
  checkpoint: Checkpoint;
  /** The commit before. */
  parent: string;
  paths: readonly string[];
  /** A merge can bring in files that the commit before does not have. */
  isMerge: boolean;
};

const PATHS_A_CALL = 200;

/** What of a thread's copy goes into a commit, and what is left out. */
export class CommitPlan {
  readonly writes: Write[] = [];
  readonly deletions: string[] = [];
  readonly skipped: SkippedPath[] = [];
  /** What each path looked like. */
  readonly fingerprints: Fingerprints = {};

  static async make(options: PlanOptions): Promise<CommitPlan> {
    const { repoRoot, copyRoot, wholeCopy, checkpoint, parent, paths, isMerge } = options;
    const tracked = await trackedAt(repoRoot, parent, paths);
    const isKnown = (path: string) => tracked.has(path) || inCheckpoint(checkpoint, path);
    const exclusionOf = paths.every(isKnown)
      ? () => null
      : changeExclusions(checkpoint, await workspaceIgnores(copyRoot, checkpoint, wholeCopy));
    let targets: LinkTargets | null = null;
    const leadsOut = (path: string, target: string) => {
      targets ??= new LinkTargets(new Map(Object.entries(checkpoint.files)), checkpoint.excludedRoots);
      return targets.problem(path, target) !== null;
    };

    const plan = new CommitPlan();
    const slices = new TimeSlices();
    for (const path of paths) {
      await slices.pause();
      const entry = statCopy(copyRoot, path);
      const mode = tracked.get(path);
      const reason = mode === undefined ? exclusionOf(path) : null;
      const left = mode === undefined ? leftOutFingerprint(entry) : skippedFingerprint(entry);
      if (reason) plan.skip(path, reason, left);
      else if (entry.kind === "other") plan.skip(path, "special-file", left);
      // Where the commit before has a link, another target is no new danger.
      else if (entry.kind === "link" && mode !== SYMLINK_MODE && leadsOut(path, entry.target))
        plan.skip(path, "symlink", left);
      else if (entry.kind !== "absent") plan.writes.push({ path, entry, trackedMode: mode, isNew: !isKnown(path) });
      else {
        plan.fingerprints[path] = null;
        if (mode !== undefined || isMerge) plan.deletions.push(path);
      }
    }
    return plan;
  }

  skip(path: string, reason: ExclusionReason, fingerprint: Fingerprint): void {
    this.skipped.push({ path, reason });
    this.fingerprints[path] = fingerprint;
  }
}

/** The mode of each of the files that a commit has at these paths. */
async function trackedAt(root: string, commit: string, paths: readonly string[]): Promise<Map<string, number>> {
  const calls = Array.from({ length: Math.ceil(paths.length / PATHS_A_CALL) }, (_, index) =>
    paths.slice(index * PATHS_A_CALL, (index + 1) * PATHS_A_CALL),
  );
  const env = { GIT_LITERAL_PATHSPECS: "1" };
  const listings = await mapConcurrent(calls, 4, (some) =>
    git(root, ["ls-tree", "-z", commit, "--", ...some], { env }),
  );
  const tracked = new Map<string, number>();
  // "100644 blob <object id>\t<path>"; it also names folders and submodules
  for (const record of records(listings.join("")))
    if (/^\d+ blob /.test(record)) tracked.set(record.slice(record.indexOf("\t") + 1), Number.parseInt(record, 8));
  return tracked;
}
