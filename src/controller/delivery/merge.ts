import type { MergeRefusal } from "#ipc/delivery.ts";
import { checkedOutBranch, commitOf } from "../workspace/git/branch-standing.ts";
import { git as inspect } from "../workspace/git/git.ts";
import { hasAllOf } from "../workspace/git/trial-merge.ts";
import { pathsBetween } from "./changed-files.ts";
import { droppedSides } from "./dropped-sides.ts";
import { fastForward, moveAlone } from "./fast-forward.ts";
import { obstructedSentence, obstructions, operationInProgress, otherWorktree, pathList } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { guardedWriter } from "./guarded-writer.ts";
import { hasOwnFilters } from "./hook-limit.ts";
import { deletedSentence } from "./thread-branches.ts";

export type MergeRequest = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  /** The thread's branch, with the commit that is on record for it. */
  branch: { name: string; tip: string };
  /** The branch that the thread was started from, if one was chosen. It goes there then, else into the checked-out one. */
  baseBranch?: string | undefined;
  /** The branch that the person confirmed, for a merge that happens later by itself. */
  expectTarget?: string | undefined;
  /** It happens later by itself, so that no program of the folder's runs: an agent may have changed it since. */
  unasked?: boolean;
  /** The folder of ours in which a merge leaves a note while it writes, links resolved. */
  scratchRoot: string;
};

export type MergeRefused = {
  status: "refused";
  reason: MergeRefusal;
  /** Null when it is not known. */
  target: string | null;
  message: string;
  /** For "dirty": what is in the way. */
  paths?: string[];
};

type AlreadyMerged = { status: "already-merged"; target: string; sha: string };

export type MergeReady = {
  status: "ready";
  target: string;
  /** The commit that the target is at. */
  head: string;
  /** The files that the merge changes. */
  paths: string[];
  /** Set when the target is not checked out, so that no file of the folder changes. */
  refOnly?: true;
  /** Whether the branch exists, or only that of `origin`. */
  localTarget?: boolean;
};

export type MergeCheck = MergeReady | AlreadyMerged | MergeRefused;

export type MergeOutcome = { status: "merged"; target: string; sha: string } | AlreadyMerged | MergeRefused;

/** Tells whether the thread's branch can be merged, and what that would change. It changes nothing. */
export async function checkMerge(request: Omit<MergeRequest, "scratchRoot">): Promise<MergeCheck> {
  const { git, repoRoot, branch, baseBranch, expectTarget } = request;
  const standing = await commitOf(repoRoot, `refs/heads/${branch.name}`);
  // As many are once they are merged.
  const isDeleted = standing === null && (await commitOf(repoRoot, branch.tip)) !== null;
  if (standing !== branch.tip && !isDeleted)
    return refused(
      "branch-moved",
      null,
      `The branch ${branch.name} was changed outside Tarnwick, so it is not merged from here. Merge it with Git yourself, or commit again.`,
    );
  const checkedOut = await checkedOutBranch(repoRoot);
  const target = baseBranch ?? checkedOut;
  if (!target)
    return refused(
      "detached",
      null,
      "Your folder is not on a branch (detached HEAD). Check out the branch to merge into, then try again.",
    );
  if (target === branch.name)
    return refused(
      "switched",
      target,
      `Your folder is on this thread’s own branch, ${target}. Check out the branch that the work goes into, then merge.`,
    );
  if (expectTarget !== undefined && target !== expectTarget)
    return refused(
      "switched",
      target,
      `Your folder switched from ${expectTarget} to ${target} before the merge landed, so nothing was merged. Merge again.`,
    );
  const worktree = await otherWorktree(git, repoRoot, target);
  if (worktree)
    return refused(
      "checked-out",
      target,
      `${target} is checked out in another worktree (${worktree}). Merge there or switch that worktree to another branch, then try again. Nothing was changed.`,
    );
  const base = await baseTarget(repoRoot, target, baseBranch !== undefined);
  if (!base)
    return refused(
      "branch-moved",
      target,
      `The base branch ${target} no longer exists. Restore it before merging this thread.`,
    );

  const { head, local } = base;
  const common = await commonCommit(repoRoot, head, branch.tip);
  if (common === branch.tip || (common !== head && (await hasAllOf(repoRoot, head, branch.tip))))
    return { status: "already-merged", target, sha: head };
  if (isDeleted) return refused("branch-moved", null, deletedSentence(branch.name, branch.tip));
  if (!common)
    return refused(
      "unrelated",
      target,
      `${target} has no history in common with ${branch.name}, so this thread’s commits cannot be merged into it. Check out the branch this thread started from, or merge ${branch.name} with Git yourself.`,
    );
  if (common !== head)
    return refused(
      "behind",
      target,
      `${target} has new commits since this thread’s copy was made, so the thread’s commits cannot be fast-forwarded onto it. They stay on ${branch.name} in your repository; merge or rebase that branch with Git.`,
    );

  const paths = await pathsBetween(repoRoot, head, branch.tip);
  if (target !== checkedOut) return { status: "ready", target, head, paths, refOnly: true, localTarget: local };
  const inProgress = await operationInProgress(git, repoRoot);
  if (inProgress) return refused("in-progress", target, inProgress);
  const inTheWay = await obstructions(git, repoRoot, paths);
  if (inTheWay.length === 0) return { status: "ready", target, head, paths };
  const message = obstructedSentence(inTheWay, { incoming: "this thread’s changes", action: "merge" });
  return { ...refused("dirty", target, message), paths: inTheWay };
}

/** Moves the target forward to the thread's commits. */
export async function mergeThreadBranch(asked: MergeRequest): Promise<MergeOutcome> {
  const git = asked.unasked ? guardedWriter(asked.git, asked.repoRoot) : asked.git;
  const request = { ...asked, git };
  const check = await checkMerge(request);
  if (check.status !== "ready") return check;
  const undone = asked.unasked ? await droppedSides(asked.repoRoot, check.head, asked.branch.tip) : [];
  if (undone.length > 0) return refused("failed", check.target, undoneSentence(check.target, undone));
  if (check.refOnly) return moveTarget(request, check);
  if (asked.unasked && (await hasOwnFilters(asked.git, asked.repoRoot)))
    return refused(
      "failed",
      check.target,
      "Your repository’s own filters change what its files hold, and run only when you merge yourself.",
    );
  return moveFolder(request, check);
}

async function moveTarget(request: MergeRequest, first: MergeReady): Promise<MergeOutcome> {
  const { git, repoRoot, branch } = request;
  const { head, localTarget, target } = first;
  // The person may have checked it out meanwhile.
  const second = await checkMerge(request);
  if (second.status !== "ready") return second;
  if (!second.refOnly || second.head !== head || second.localTarget !== localTarget)
    return refused("switched", target, `${target} changed before the merge landed. Merge again. Nothing was changed.`);
  if (await moveAlone({ git, repoRoot, target, from: localTarget ? head : null, to: branch.tip }))
    return { status: "merged", target, sha: branch.tip };
  return refused(
    "branch-moved",
    target,
    `${target} changed before the merge landed. Update from base and merge again. Nothing was forced.`,
  );
}

async function moveFolder(request: MergeRequest, { head: from, target }: MergeReady): Promise<MergeOutcome> {
  const { branch, git, repoRoot, scratchRoot, unasked: isGuarded = false } = request;
  const to = branch.tip;
  const failure = await fastForward({ git, repoRoot, scratchRoot, target, from, to, isGuarded });
  if (!failure) return { status: "merged", target, sha: to };
  if (failure.reason === "switched") return refused(failure.reason, target, failure.message);
  // The person may have committed or edited something just before Git looked, which tells more.
  const byNow = await checkMerge(request);
  return byNow.status === "refused" ? byNow : refused(failure.reason, target, failure.message);
}

function undoneSentence(target: string, paths: readonly string[]): string {
  const [files, them] = paths.length === 1 ? ["a file", "it"] : ["files", "them"];
  return `Conflicts ended with ${files} as this thread had ${them}, without the newer work of ${target}: ${pathList(paths)}. Look at ${them}, then merge.`;
}

/** The commit that a branch is at, or else the one of that name on `origin`, when that counts too. */
export async function baseTarget(
  repoRoot: string,
  target: string,
  allowOrigin: boolean,
): Promise<{ head: string; local: boolean } | null> {
  const local = await commitOf(repoRoot, `refs/heads/${target}`);
  if (local) return { head: local, local: true };
  const remote = allowOrigin ? await commitOf(repoRoot, `refs/remotes/origin/${target}`) : null;
  return remote ? { head: remote, local: false } : null;
}

/** The newest commit that two have in common; empty when there is none. */
async function commonCommit(repoRoot: string, one: string, other: string): Promise<string> {
  return (await inspect(repoRoot, ["merge-base", one, other], { codes: [1] })).trim();
}

function refused(reason: MergeRefusal, target: string | null, message: string): MergeRefused {
  return { status: "refused", reason, target, message };
}
