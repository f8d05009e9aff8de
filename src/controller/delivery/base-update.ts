import type { Identity } from "#lib/auth/commit-identity.ts";
import { commitIdentityEnv } from "#lib/auth/commit-identity.ts";
import { cutText } from "#shared/cut-text.ts";
import type { CopiedFile } from "../workspace/copies/folder-copy.ts";
import { readCommit } from "../workspace/git/git-files.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import { changedPaths, doubledPaths, moveCheckpoint, takeOut } from "./checkpoint-move.ts";
import { statCopy } from "./copy-files.ts";
import type { Fingerprints } from "./fingerprints.ts";
import { fileFingerprint, skippedFingerprint } from "./fingerprints.ts";
import { checkedOutAt } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { couldNotStart } from "./hooks.ts";
import { linkInstalledTools } from "./installed-tools.ts";
import { Landing } from "./landing.ts";
import type { MadeCommit } from "./made-commit.ts";
import { readMadeCommit } from "./made-commit.ts";
import type { MergedFiles } from "./merged-files.ts";
import { readMergedFiles } from "./merged-files.ts";
import { ScratchCheckout } from "./scratch-checkout.ts";
import { Unfinished } from "./unfinished.ts";
import type { UpdateNote } from "./unfinished-update.ts";
import { moveBranch, undoUpdate } from "./unfinished-update.ts";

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
/** The hooks that `git merge` runs. */
const MERGE_HOOKS = ["pre-merge-commit", "prepare-commit-msg", "commit-msg", "post-merge"];

export function baseMergeMessage(base: string, branch: string): string {
  return `Merge branch '${base}' into ${branch}`;
}

/** Merges what the base has by now into a thread's branch and brings the result into the thread's copy. */
export async function updateFromBase(request: BaseUpdateRequest): Promise<BaseUpdateResult> {
  const { base, branch, git, repoRoot, resolveConflicts, scratchRoot } = request;
  const whileOut = await checkedOut(request);
  if (whileOut) return whileOut;
  await using checkout = await ScratchCheckout.open({
    git,
    repoRoot,
    scratchRoot,
    commit: branch.tip,
    what: PREPARING,
  });
  await checkout.fill(git, PREPARING);
  const merge = await mergeBase(request, checkout);
  const merged = await readMergedFiles(git, checkout);

  if (merge.exitCode === 0) {
    const tip = gitOk(await git(checkout.call(["rev-parse", "HEAD"])), "Reading the merge").trim();
    if (tip === branch.tip) return failed(`${base.name} had nothing new to merge.`);
    const commit = await readMadeCommit(repoRoot, tip);
    if (commit.parent !== branch.tip || commit.merged !== base.sha)
      return failed("The update from base did not produce the expected merge commit.");
    return bringIn(request, merged, commit);
  }
  if (merged.conflicted.length === 0) {
    const detail = (merge.stderr || merge.stdout).trim();
    return failed(cutText(detail, MAX_DETAIL) || "Git could not merge.");
  }
  const output = `Merge of ${base.name} hit conflicts. Conflicted: ${merged.conflicted.join(", ")}.`;
  return resolveConflicts ? bringIn(request, merged, output) : { status: "conflict-aborted", output };
}

/** The person's hooks rule here too, unless they lack a program. */
async function mergeBase({ base, branch, git, identity, repoRoot }: BaseUpdateRequest, checkout: ScratchCheckout) {
  if (MERGE_HOOKS.some((name) => checkout.hasHook(name))) await linkInstalledTools(repoRoot, checkout);
  const env = { ...commitIdentityEnv(identity), GIT_LFS_SKIP_SMUDGE: "1" };
  // The person may have set that nothing but fast-forwards is merged.
  const options = ["--ff", "--no-edit", "--no-overwrite-ignore", "-m", baseMergeMessage(base.name, branch.name)];
  const merge = (...more: string[]) =>
    git(checkout.call(["merge", ...options, ...more, base.sha], { hooks: true, env }));
  const result = await merge();
  if (!couldNotStart(result)) return result;
  await git(checkout.call(["merge", "--abort"]));
  return merge("--no-verify");
}

/** Brings a merge into the copy: a commit, or else conflicts, which the text tells. */
async function bringIn(
  request: BaseUpdateRequest,
  { files, conflicted }: MergedFiles,
  outcome: MadeCommit | string,
): Promise<BaseUpdateResult> {
  const { base, branch, checkpoint, copyRoot, git, persist, repoRoot, scratchRoot } = request;
  const before = (await readCommit(repoRoot, branch.tip)).files;
  const doubled = doubledPaths(copyRoot, before, files);
  const changed = changedPaths(before, files, checkpoint.excludedRoots).filter((path) => !doubled.has(path));

  await using update = await Unfinished.begin(scratchRoot);
  const wanted = changed.filter((path) => files.has(path));
  const taken = await takeOut({ ...request, files, wanted, known: checkpoint, folder: update.path });
  const isNew = new Set(taken.filter(({ version }) => version).map(({ path }) => path));
  const paths = [
    ...changed.filter((path) => !isNew.has(path)).map((path) => ({ path, isNew: false })),
    ...changed.filter((path) => isNew.has(path)).map((path) => ({ path, isNew: true })),
  ];
  const moved = await moveCheckpoint({ ...request, to: base.sha }, taken);
  for (const path of doubled) if (Object.hasOwn(moved.files, path)) moved.files[path] = null;
  const fingerprints = {
    ...Object.fromEntries(changed.map((path) => [path, null])),
    ...fingerprintsOf(Landing.newFiles(update.path), taken),
  };

  const whileOut = await checkedOut(request);
  if (whileOut) return whileOut;
  const move = typeof outcome === "string" ? null : { repoRoot, name: branch.name, from: branch.tip, to: outcome.sha };
  const result: BaseUpdated | BaseConflict =
    typeof outcome === "string"
      ? { status: "conflict", baseSha: base.sha, checkpoint: moved, conflicted, output: outcome }
      : { status: "updated", commit: outcome, baseSha: base.sha, checkpoint: moved, fingerprints };
  const note: UpdateNote = { kind: "update", copyRoot, head: base.sha, paths, move };
  await update.note(note);
  try {
    if (move) gitOk(await moveBranch(git, move, "tarnwick: update from base"), `Moving ${branch.name}`);
    await new Landing({ copyRoot, folder: update.path, paths }).land();
    await persist(result);
    return result;
  } catch (error) {
    await update.end(() => undoUpdate(git, note, update.path));
    if (!move) throw error;
    return failed(`The update from base could not be recorded, so it was undone: ${(error as Error).message}`);
  }
}

function fingerprintsOf(folder: string, taken: readonly CopiedFile[]): Fingerprints {
  return Object.fromEntries(
    taken.flatMap(({ path, version }) => {
      if (!version) return [];
      const isLink = version.mode === SYMLINK_MODE;
      return [
        [path, isLink ? skippedFingerprint(statCopy(folder, path)) : fileFingerprint(version.hash, version.mode)],
      ];
    }),
  );
}

async function checkedOut({ branch, git, repoRoot }: BaseUpdateRequest) {
  const path = await checkedOutAt(git, repoRoot, branch.name);
  return path && failed(`The branch ${branch.name} is checked out in ${path}, so it is not updated from here.`);
}

function failed(message: string) {
  return { status: "failed", message } as const;
}
