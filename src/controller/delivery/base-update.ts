import type { Identity } from "#lib/auth/commit-identity.ts";
import { commitIdentityEnv } from "#lib/auth/commit-identity.ts";
import { cutText } from "#shared/cut-text.ts";
import { readCommit } from "../workspace/git/git-files.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { layBeside } from "./beside-commit.ts";
import type { UpdatedCopy } from "./copy-update.ts";
import { updateCopy, whyNotMoved } from "./copy-update.ts";
import type { Fingerprints } from "./fingerprints.ts";
import type { GitWriter } from "./git-writer.ts";
import { guardedWriter } from "./guarded-writer.ts";
import { hasUnlimited, limitPrograms, takeCommit, UNLIMITED_HOOKS } from "./hook-limit.ts";
import { closedFilterNote, couldNotStart, limitNote } from "./hook-output.ts";
import { ANY_TIME_HOOKS } from "./hooks.ts";
import { NotNow } from "./landing.ts";
import type { MadeCommit } from "./made-commit.ts";
import { readMadeCommit } from "./made-commit.ts";
import type { MergedFiles } from "./merged-files.ts";
import { keepBuiltUpon, readMergedFiles } from "./merged-files.ts";
import { ScratchCheckout } from "./scratch-checkout.ts";

export type BaseUpdateRequest = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  /** What the copy of this repository started with. */
  checkpoint: Checkpoint;
  /** Where the starting contents of the copy lie. */
  objectsRoot: string;
  /** The thread's branch, with the commit that is on record for it. The copy holds just what that has. */
  branch: { name: string; tip: string };
  /** What is merged into it. */
  base: { name: string; sha: string };
  identity: Identity;
  /** The folder of ours in which merges are made, links resolved. */
  scratchRoot: string;
  /** Whether conflicts are brought into the copy, for an agent to resolve. */
  resolveConflicts: boolean;
  /** When the copy was seen to hold that, by the clock of its disk. */
  lookedAt: number;
  /** The person did not ask for it just now, so that hooks run only where they are limited. */
  unasked?: boolean;
  /** Puts on record what the copy holds by now. When it fails, all is as before. */
  persist(result: BaseUpdated | BaseConflict): void | Promise<void>;
};

/** The branch is at the merge commit, and the copy holds the same. */
export type BaseUpdated = {
  status: "updated";
  commit: MadeCommit;
  baseSha: string;
  checkpoint: Checkpoint;
  fingerprints: Fingerprints;
};

/** The copy holds the merge with its conflicts. The branch is where it was: the next commit completes the merge. */
export type BaseConflict = {
  status: "conflict";
  baseSha: string;
  checkpoint: Checkpoint;
  conflicted: string[];
  /** A sentence that names them. */
  output: string;
};

export type BaseUpdateResult =
  | BaseUpdated
  | BaseConflict
  /** There are conflicts, and nothing changed. */
  | { status: "conflict-aborted"; output: string }
  /** Nothing changed. */
  | { status: "failed"; message: string };

const PREPARING = "Preparing the update from base";
const MAX_DETAIL = 1_500;
const MERGE_YOURSELF = "merge this thread yourself";
/** The hooks that `git merge` runs. */
const MERGE_HOOKS = ["pre-merge-commit", "prepare-commit-msg", "commit-msg", "post-merge", ...ANY_TIME_HOOKS];

export function baseMergeMessage(base: string, branch: string): string {
  return `Merge branch '${base}' into ${branch}`;
}

/** Merges what the base has by now into a thread's branch and brings the result into the thread's copy. */
export async function updateFromBase(asked: BaseUpdateRequest): Promise<BaseUpdateResult> {
  try {
    return await mergeFromBase(asked);
  } catch (error) {
    const note = asked.unasked && closedFilterNote(error as Error, MERGE_YOURSELF);
    if (!note) throw error;
    return failed(note);
  }
}

async function mergeFromBase(asked: BaseUpdateRequest): Promise<BaseUpdateResult> {
  const { base, branch, identity, repoRoot, scratchRoot, unasked } = asked;
  const git = unasked ? guardedWriter(asked.git, repoRoot) : asked.git;
  const request = { ...asked, git };
  const whileOut = await whyNotMoved(git, repoRoot, branch.name);
  if (whileOut) return failed(whileOut);
  await using checkout = await ScratchCheckout.open({
    git: asked.git,
    repoRoot,
    scratchRoot,
    commit: branch.tip,
    what: PREPARING,
    unasked,
  });
  const hasHooks = MERGE_HOOKS.some((name) => checkout.hasHook(name));
  // Where nothing runs that is an agent's, filters may have their keys.
  if (!hasHooks) await checkout.show([checkout.keysPath]);
  await checkout.fill(git, PREPARING);
  const trial = await mergeBase(request, checkout, []);
  if (trial.exitCode !== 0) return await bringConflicts(request, checkout, trial);
  if (trial.stdout.trim() === branch.tip) return failed(`${base.name} had nothing new to merge.`);
  if (unasked && (await hasUnlimited({ git: asked.git, repoRoot, hasHooks })))
    return failed(`${UNLIMITED_HOOKS} Merge this thread yourself.`);

  // They have a say only where there is a commit to make.
  const merge = hasHooks
    ? await mergeUnderHooks(request, checkout)
    : await takeCommit({ git, repoRoot, checkout, known: [branch.tip, base.sha], identity });
  if (merge.exitCode !== 0) return failed(whatGitSaid(merge, checkout));
  const commit = await readMadeCommit(repoRoot, merge.stdout.trim());
  if (commit.parent !== branch.tip || commit.merged !== base.sha)
    return failed("The update from base did not produce the expected merge commit.");
  return bringIn(request, { files: (await readCommit(repoRoot, commit.sha)).files, conflicted: [] }, commit);
}

async function bringConflicts(
  request: BaseUpdateRequest,
  checkout: ScratchCheckout,
  merge: GitResult,
): Promise<BaseUpdateResult> {
  const merged = await readMergedFiles(request.git, checkout);
  if (merged.conflicted.length === 0) return failed(whatGitSaid(merge, checkout));
  const output = `Merge of ${request.base.name} hit conflicts. Conflicted: ${merged.conflicted.join(", ")}.`;
  return request.resolveConflicts ? bringIn(request, merged, output) : { status: "conflict-aborted", output };
}

function whatGitSaid(merge: GitResult, checkout: ScratchCheckout): string {
  const detail = cutText((merge.stderr || merge.stdout).trim(), MAX_DETAIL) || "Git could not merge.";
  const note = limitNote(merge, checkout, MERGE_YOURSELF);
  return note ? `${note}\n\n${detail}` : detail;
}

/** Merges in the checkout, and answers the commit that it then has. */
async function mergeBase(
  request: BaseUpdateRequest,
  checkout: ScratchCheckout,
  more: readonly string[],
  hooks = false,
): Promise<GitResult> {
  const { base, branch, git, identity } = request;
  const env = { ...commitIdentityEnv(identity), GIT_LFS_SKIP_SMUDGE: "1" };
  const message = ["--no-edit", "-m", baseMergeMessage(base.name, branch.name), ...more];
  // What the thread added to a folder that the person has renamed goes there too. They may have set that nothing but
  // fast-forwards is merged.
  const argv = ["-c", "merge.directoryRenames=true", "merge", "--ff", "--no-overwrite-ignore", ...message, base.sha];
  let merge = await git(checkout.call(argv, { hooks, env }));
  if (merge.exitCode !== 0 && (await keepBuiltUpon(request, checkout)))
    merge = await git(checkout.call(["commit", "--quiet", ...message], { hooks, env }));
  return merge.exitCode === 0 ? git(checkout.call(["rev-parse", "HEAD"])) : merge;
}

/** Merges once more from the start, where the person's hooks rule too, unless they lack a program. */
async function mergeUnderHooks(request: BaseUpdateRequest, checkout: ScratchCheckout): Promise<GitResult> {
  const { base, branch, git, identity, repoRoot } = request;
  gitOk(
    await git(checkout.call(["reset", "--quiet", "--hard", branch.tip], { env: { GIT_LFS_SKIP_SMUDGE: "1" } })),
    PREPARING,
  );
  await layBeside(checkout, request);
  await limitPrograms({ git, repoRoot, checkout });
  let merge = await mergeBase(request, checkout, [], true);
  if (couldNotStart(merge, checkout)) {
    await git(checkout.call(["merge", "--abort"]));
    merge = await mergeBase(request, checkout, ["--no-verify"], true);
  }
  if (merge.exitCode === 0) return takeCommit({ git, repoRoot, checkout, known: [branch.tip, base.sha], identity });
  return merge;
}

/** Brings a merge into the copy: a commit, or else conflicts, which the text tells. */
async function bringIn(
  request: BaseUpdateRequest,
  { files: after, conflicted }: MergedFiles,
  outcome: MadeCommit | string,
): Promise<BaseUpdateResult> {
  const { base, branch, persist, repoRoot } = request;
  const baseSha = base.sha;
  const move = typeof outcome === "string" ? null : { repoRoot, name: branch.name, from: branch.tip, to: outcome.sha };
  const resultOf = ({ checkpoint, fingerprints }: UpdatedCopy): BaseUpdated | BaseConflict =>
    typeof outcome === "string"
      ? { status: "conflict", baseSha, checkpoint, conflicted, output: outcome }
      : { status: "updated", commit: outcome, baseSha, checkpoint, fingerprints };
  try {
    const before = (await readCommit(repoRoot, branch.tip)).files;
    const updated = await updateCopy({
      ...request,
      ...{ before, after, to: baseSha, move },
      persist: (update) => persist(resultOf(update)),
    });
    return resultOf(updated);
  } catch (error) {
    if (error instanceof NotNow) return failed(error.message);
    if (!move) throw error;
    return failed(`The update from base could not be recorded, so it was undone: ${(error as Error).message}`);
  }
}

function failed(message: string) {
  return { status: "failed", message } as const;
}
