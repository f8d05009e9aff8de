import type { DeliveryCommit } from "#ipc/delivery.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { git } from "../workspace/git/git.ts";
import { changedFiles } from "./changed-files.ts";

/** What a thread's branch says of a move that was a commit of the thread's. */
export const COMMIT_MOVE = "tarnwick: commit thread changes";

export type CommitFile = DeliveryCommit["files"][number];

/** What a commit changed. */
export type CommitStats = { files: CommitFile[]; additions: number; deletions: number };

export type MadeCommit = CommitStats & {
  sha: string;
  /** The first one. */
  parent: string;
  /** The second one, of a merge. */
  merged: string | null;
  /** As Git stores it: a hook may have changed it. */
  message: string;
};

/** Reads a commit. One without a parent is none of ours, and all that counts is that it has none. */
export async function readMadeCommit(repoRoot: string, sha: string): Promise<MadeCommit> {
  const [parents = "", message = ""] = (await git(repoRoot, ["log", "-1", "--format=%P%x00%B", sha])).split("\0");
  const [parent = "", merged = null] = parents.split(" ");
  const stats = parent ? await commitStats(repoRoot, parent, sha) : { files: [], additions: 0, deletions: 0 };
  return { ...stats, sha, parent, merged, message: message.trim() };
}

/** What changed between two commits, with the lines that were added and deleted; none are counted in binary files. */
export async function commitStats(repoRoot: string, parent: string, sha: string): Promise<CommitStats> {
  // Without renames, none has the status of one.
  const files = (await changedFiles(repoRoot, [parent, sha])).map(
    ({ path, status, additions, deletions }) => ({ path, status, additions, deletions }) as CommitFile,
  );
  const sum = (count: "additions" | "deletions") => files.reduce((total, file) => total + file[count], 0);
  return { files, additions: sum("additions"), deletions: sum("deletions") };
}

/**
 * The commit of a thread's that its branch was moved to when nobody was left to record it: the process was killed in
 * between. Null when somebody else moved the branch.
 */
export async function unrecordedCommit(repoRoot: string, branch: string, parent: string): Promise<MadeCommit | null> {
  const ref = `refs/heads/${branch}`;
  const tip = await commitOf(repoRoot, ref);
  if (!tip) return null;
  const newest = await git(repoRoot, ["log", "-g", "-1", "--format=%H %gs", ref, "--"]);
  if (newest.trim() !== `${tip} ${COMMIT_MOVE}`) return null;
  const commit = await readMadeCommit(repoRoot, tip);
  return commit.parent === parent ? commit : null;
}
