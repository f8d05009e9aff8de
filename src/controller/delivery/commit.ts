import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import {
  buildCommitMessage,
  COMMIT_MESSAGE_DIFF_BUDGET,
  ensureCoauthorTrailer,
} from "#lib/agent-runs/commit-message.ts";
import type { Identity } from "#lib/auth/commit-identity.ts";
import { commitIdentityEnv } from "#lib/auth/commit-identity.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { records } from "../workspace/git/git-files.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { layBeside } from "./beside-commit.ts";
import type { SkippedPath } from "./commit-plan.ts";
import { CommitPlan } from "./commit-plan.ts";
import { unresolvedIn } from "./conflict-markers.ts";
import type { Fingerprints } from "./fingerprints.ts";
import { currentFingerprint, isSkippedFingerprint, UNKNOWN_FINGERPRINT } from "./fingerprints.ts";
import { checkedOutAt } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { guardedWriter } from "./guarded-writer.ts";
import { hasOwnFilters, hasUnlimited, limitPrograms, UNLIMITED_HOOKS } from "./hook-limit.ts";
import { COMMIT_AGAIN, closedFilterNote } from "./hook-output.ts";
import { COMMIT_HOOKS, commitWithHooks } from "./hooks.ts";
import type { MadeCommit } from "./made-commit.ts";
import { COMMIT_MOVE, readMadeCommit, unrecordedCommit } from "./made-commit.ts";
import { ScratchCheckout } from "./scratch-checkout.ts";
import { STAGING, stageChanges } from "./staging.ts";
import { nextParent } from "./thread-branches.ts";

/** A merge from the thread's base that had conflicts, to be completed with what the copy holds now. */
export type PendingMerge = {
  /** The commit that is merged in. */
  sha: string;
  message: string;
  conflicted: readonly string[];
};

export type CommitRequest = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  /** The whole copy, where it holds several repositories. */
  wholeCopy?: string;
  /** What the copy of this repository started with. */
  checkpoint: Checkpoint;
  /** The paths that the copy changed since. */
  changed: readonly string[];
  /** What the branch's commits already took, as it was then. */
  committed: Readonly<Fingerprints>;
  /** The thread's branch, with the commit that is on record for it; null before the first one. */
  branch: { name: string; tip: string | null };
  merge?: PendingMerge;
  identity: Identity;
  /** The folder of ours in which commits are made, links resolved. */
  scratchRoot: string;
  /** Writes a message for the beginning of the staged diff, or none. */
  message(diff: string): Promise<CommitMessage | null>;
  fallbackSubject: string;
  /** In place of a written message. */
  given?: CommitMessage;
  /** The person did not ask for it just now, so that hooks run only where they are limited. */
  unasked?: boolean;
  /** Ends the hooks. */
  signal?: AbortSignal;
};

/** What was left out, and what each path looked like that was looked at. */
type Seen = { skipped: SkippedPath[]; fingerprints: Fingerprints };

export type CommitRefusal = {
  status: "refused";
  reason: "missing-base" | "branch-moved" | "checked-out" | "unresolved" | "unlimited-hooks";
  message: string;
};

export type CommitResult =
  | CommitRefusal
  | ({ status: "no-changes" } & Seen)
  | { status: "hook-failed"; blockedBy: string; fixable: boolean; output: string }
  /** Left over is a commit from before a restart that nobody had recorded. The copy may hold more by now. */
  | ({ status: "committed"; isLeftOver: boolean; changedByHooks: string[] } & MadeCommit & Seen);

const PREPARING = "Preparing the commit";

/**
 * Commits what a thread's copy changed onto the thread's branch in the person's repository, under the rule of their hooks.
 * Nothing else of theirs changes, and the branch moves only when all has gone well.
 */
export async function commitThreadChanges(request: CommitRequest): Promise<CommitResult> {
  try {
    return await commitChanges(request);
  } catch (error) {
    const note = request.unasked && closedFilterNote(error as Error, COMMIT_AGAIN);
    if (!note) throw error;
    return refused("unlimited-hooks", note);
  }
}

async function commitChanges(request: CommitRequest): Promise<CommitResult> {
  const { repoRoot, copyRoot, checkpoint, branch, merge, identity, scratchRoot, unasked } = request;
  const git = unasked ? guardedWriter(request.git, repoRoot) : request.git;
  const parent = merge ? branch.tip! : await nextParent(repoRoot, checkpoint.head, branch.tip);
  if (!(await commitOf(repoRoot, parent)))
    return refused(
      "missing-base",
      "The commit this thread’s copy was made from is no longer in your repository, so there is nothing to commit onto.",
    );
  const standing = await commitOf(repoRoot, `refs/heads/${branch.name}`);
  // One that was deleted, as many are once they are merged, comes back with the commit.
  if (standing !== null && standing !== branch.tip) {
    const left = await unrecordedCommit(repoRoot, branch.name, parent);
    if (left) return recovered(left);
    return refused(
      "branch-moved",
      `The branch ${branch.name} was changed outside Tarnwick, so this thread will not commit onto it. Undo that change, or merge the branch with Git yourself and delete it, then commit again.`,
    );
  }
  const whileOut = await checkedOut(request);
  if (whileOut) return whileOut;
  if (merge) {
    const commits = [parent, merge.sha];
    const unresolved = await unresolvedIn({ repoRoot, copyRoot, paths: merge.conflicted, commits });
    if (unresolved.length > 0) return stillUnresolved(unresolved);
  }

  const paths = await pathsToCommit(request);
  const plan = await CommitPlan.make({ ...request, parent, paths, isMerge: merge !== undefined });
  const { skipped, fingerprints, writes, deletions } = plan;
  if (!merge && writes.length + deletions.length === 0) return { status: "no-changes", skipped, fingerprints };

  await using checkout = await ScratchCheckout.open({
    git: request.git,
    repoRoot,
    scratchRoot,
    commit: parent,
    what: PREPARING,
    unasked,
  });
  const hasHooks = COMMIT_HOOKS.some((name) => checkout.hasHook(name));
  // Whoever made the folder may have named them.
  if (await hasOwnFilters(git, repoRoot)) await limitPrograms({ git, repoRoot, checkout });
  // Where nothing runs that is an agent's, filters may have their keys.
  if (!hasHooks) await checkout.show([checkout.keysPath]);
  // Nobody but a hook or a merge looks at more than what changes.
  if (merge || hasHooks) await checkout.fill(git, PREPARING);
  if (merge) {
    const start = ["merge", "--no-commit", "--no-ff", "--no-overwrite-ignore", merge.sha];
    // It ends with the conflicts that are resolved by now.
    await git(checkout.call(start, { env: commitIdentityEnv(identity) }));
    const { exitCode } = await git(checkout.call(["rev-parse", "-q", "--verify", "MERGE_HEAD"]));
    if (exitCode !== 0)
      return refused("branch-moved", "The merge from base could not be started again; nothing was committed.");
  }
  await stageChanges({ git, repoRoot, copyRoot, parent, plan, checkout });
  if (merge) {
    const left = gitOk(await git(checkout.call(["diff", "--name-only", "-z", "--diff-filter=U"])), STAGING);
    if (left) return stillUnresolved([...records(left)]);
  } else if ((await git(checkout.call(["diff", "--cached", "--quiet"]))).exitCode === 0)
    return { status: "no-changes", skipped, fingerprints };

  if (unasked && (await hasUnlimited({ git: request.git, repoRoot, hasHooks })))
    return refused("unlimited-hooks", `${UNLIMITED_HOOKS} Look at the changes, then press “Commit again”.`);
  const staged = hasHooks ? gitOk(await git(checkout.call(["write-tree"])), STAGING).trim() : null;
  const message = await writtenMessage(request, checkout);
  if (hasHooks) {
    await layBeside(checkout, request);
    await limitPrograms({ git, repoRoot, checkout });
  }
  const parents = [parent, ...(merge ? [merge.sha] : [])];
  const { signal } = request;
  const outcome = await commitWithHooks({ git, repoRoot, checkout, parents, message, identity, signal });
  if (outcome.status === "nothing") return { status: "no-changes", skipped, fingerprints };
  if (outcome.status === "closed") return refused("unlimited-hooks", outcome.message);
  if (outcome.status === "hook-failed") return outcome;
  const commit = await readMadeCommit(repoRoot, outcome.sha);
  if (commit.parent !== parent)
    throw new Error("A hook rewrote the commit onto a different parent, so it was not recorded on the thread branch.");
  if (merge && commit.merged !== merge.sha)
    throw new Error("The merge commit does not have the base as its second parent.");
  // A formatter may have left nothing of the changes.
  if (!merge && commit.files.length === 0) return { status: "no-changes", skipped, fingerprints };

  const byNow = await checkedOut(request);
  if (byNow) return byNow;
  // Git refuses when the branch is no longer at the old commit.
  const move = ["update-ref", "--create-reflog", "-m", COMMIT_MOVE, `refs/heads/${branch.name}`];
  gitOk(await git({ argv: [...move, commit.sha, standing ?? ""], cwd: repoRoot }), `Moving ${branch.name}`);
  const changedByHooks = staged ? await changedSince(staged, git, checkout) : [];
  return { status: "committed", isLeftOver: false, changedByHooks, ...commit, skipped, fingerprints };
}

/** The paths at which a checkout's newest commit differs from a tree that it had staged. */
async function changedSince(tree: string, git: GitWriter, checkout: ScratchCheckout): Promise<string[]> {
  const options = ["-r", "--name-only", "-z", "--no-renames"];
  const listing = await git(checkout.call(["diff-tree", ...options, tree, "HEAD"], { whole: true }));
  return [...records(gitOk(listing, "Reading what the hooks changed"))].sort();
}

/**
 * All that may differ from what the branch has. What an earlier commit took stays as it is there: a hook may have changed
 * it on the way.
 */
async function pathsToCommit({ changed, committed, copyRoot, merge }: CommitRequest): Promise<string[]> {
  const paths = new Set([...changed, ...Object.keys(committed), ...(merge?.conflicted ?? [])]);
  for (const [path, fingerprint] of merge ? [] : Object.entries(committed))
    if (!isSkippedFingerprint(fingerprint) && (await currentFingerprint(copyRoot, path, fingerprint)) === fingerprint)
      paths.delete(path);
  return [...paths].sort();
}

async function writtenMessage(request: CommitRequest, checkout: ScratchCheckout): Promise<string> {
  const { git, merge, given, message, fallbackSubject } = request;
  if (merge) return ensureCoauthorTrailer(merge.message);
  if (given) return ensureCoauthorTrailer(buildCommitMessage(given));
  const diff = await git(checkout.call(["diff", "--cached", "--no-color", "--no-ext-diff", "--no-textconv"]));
  // Without a message from there, the commit gets its plain subject.
  const written =
    diff.exitCode === 0 ? await message(diff.stdout.slice(0, 2 * COMMIT_MESSAGE_DIFF_BUDGET)).catch(() => null) : null;
  if (written?.subject) return ensureCoauthorTrailer(buildCommitMessage(written));
  // A hook that looks at messages mostly wants the convention that written ones follow.
  const isChecked = checkout.hasHook("commit-msg");
  const subject = isChecked
    ? `chore: ${fallbackSubject.charAt(0).toLowerCase()}${fallbackSubject.slice(1)}`
    : fallbackSubject;
  return ensureCoauthorTrailer(buildCommitMessage({ subject }));
}

async function checkedOut({ git, repoRoot, branch }: CommitRequest): Promise<CommitRefusal | null> {
  const path = await checkedOutAt(git, repoRoot, branch.name);
  if (path === null) return null;
  return refused(
    "checked-out",
    `The branch ${branch.name} is checked out in ${path}, so Tarnwick will not move it (that would leave those files behind the branch). Check out another branch there, then commit again.`,
  );
}

function stillUnresolved(paths: readonly string[]): CommitRefusal {
  return refused("unresolved", `Merge conflicts are still unresolved in: ${paths.join(", ")}.`);
}

function refused(reason: CommitRefusal["reason"], message: string): CommitRefusal {
  return { status: "refused", reason, message };
}

/** What the copy looked like then is not known, so the next commit looks at all of it again. */
function recovered(commit: MadeCommit): CommitResult {
  const fingerprints = Object.fromEntries(commit.files.map(({ path }) => [path, UNKNOWN_FINGERPRINT]));
  return { status: "committed", isLeftOver: true, changedByHooks: [], ...commit, skipped: [], fingerprints };
}
