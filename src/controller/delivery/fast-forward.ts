import { setTimeout } from "node:timers/promises";
import { cutText } from "#shared/cut-text.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { checkedOutBranch, commitOf } from "../workspace/git/branch-standing.ts";
import { git as inspect } from "../workspace/git/git.ts";
import { records } from "../workspace/git/git-files.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import { pathsBetween } from "./changed-files.ts";
import { diskTime } from "./changed-since.ts";
import { checkedOutAt } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { Unfinished } from "./unfinished.ts";
import type { MergeNote } from "./unfinished-merge.ts";
import { environmentOf, LOCK_PATIENCE_MS, settleMerge } from "./unfinished-merge.ts";

export type FastForward = Omit<MergeNote, "kind" | "startedAt"> & {
  git: GitWriter;
  /** The folder of ours in which this leaves a note while it writes, links resolved. */
  scratchRoot: string;
};

/** Why a branch is where it was, or else what the person has to know. */
export type FastForwardFailure = { reason: "switched" | "failed"; message: string };

/** Ignored files count, and the person's own changes are never put aside, not even for a moment. */
const FAST_FORWARD = [
  ...["merge", "--ff-only", "--no-squash", "--no-autostash", "--no-edit", "--quiet"],
  "--no-overwrite-ignore",
];

const DETAIL_LENGTH = 600;
const LOOK_AGAIN_MS = 50;

/**
 * Moves the branch that is checked out, with the files of the person's folder. Null when it got there. A git of theirs may
 * be at work in the folder, and is waited for: an editor looks there all the time.
 */
export async function fastForward(options: FastForward): Promise<FastForwardFailure | null> {
  for (const limit = performance.now() + LOCK_PATIENCE_MS; ; await setTimeout(LOOK_AGAIN_MS)) {
    const { failure, isLocked } = await tryFastForward(options);
    if (!isLocked || performance.now() > limit) return failure;
  }
}

type MovedBranch = Pick<FastForward, "git" | "repoRoot" | "target" | "to"> & {
  /** Null when there is no such branch yet. */
  from: string | null;
  env?: Record<string, string>;
};

/**
 * Moves a branch that is not checked out, and no file. False when it has changed meanwhile, or when the person was just
 * checking it out: their files are those of its old commit then.
 */
export async function moveAlone({ env, from, git, repoRoot, target, to }: MovedBranch): Promise<boolean> {
  const move = async (next: string, old: string, reason = "tarnwick: fast-forward") => {
    const argv = ["update-ref", "-m", reason, `refs/heads/${target}`, next, old];
    return (await git({ argv, cwd: repoRoot, ...(env && { env }) })).exitCode === 0;
  };
  if (!(await move(to, from ?? ""))) return false;
  const worktree = from && (await checkedOutAt(git, repoRoot, target));
  if (!worktree) return true;
  const staged = new Set(records(await inspect(worktree, ["diff-index", "--cached", "--name-only", "-z", from])));
  const changed = await pathsBetween(repoRoot, from, to);
  return (
    changed.length === 0 ||
    changed.some((path) => staged.has(path)) ||
    !(await move(from, to, "tarnwick: undo fast-forward"))
  );
}

type Attempt = { failure: FastForwardFailure | null; isLocked?: boolean };

async function tryFastForward({ git, scratchRoot, ...move }: FastForward): Promise<Attempt> {
  const { repoRoot, target, to } = move;
  await using unfinished = await Unfinished.begin(scratchRoot);
  const note: MergeNote = { kind: "merge", ...move, startedAt: await diskTime(unfinished.path) };
  await unfinished.note(note);
  const env = await environmentOf(note);
  const result = await git({ argv: [...FAST_FORWARD, to], cwd: repoRoot, env });
  // Also when a hook that runs after the merge took too long, or the person has committed since.
  if (await hasArrived(repoRoot, target, to)) return { failure: null };
  const failed = (files: string): Attempt => ({
    failure: { reason: "failed", message: `Git did not fast-forward ${target}: ${detail(result)}. ${files}` },
    isLocked: isLocked(result),
  });
  if (isRefusal(result)) return failed("Nothing was forced.");
  if (result.exitCode === 0) return { failure: await takeBack(git, env, move) };
  try {
    // Without room on the disk it stops among the files.
    await unfinished.end(() => settleMerge(git, note));
    return failed("Nothing was forced.");
  } catch (error) {
    const reason = sentenceOf(error, "Git gave no reason.");
    return failed(
      `Files that it had replaced by then could not be put back: ${reason} Tarnwick puts them back when it starts next.`,
    );
  }
}

async function hasArrived(repoRoot: string, target: string, to: string): Promise<boolean> {
  const tip = await commitOf(repoRoot, `refs/heads/${target}`);
  return tip !== null && holds(repoRoot, tip, to);
}

async function holds(repoRoot: string, tip: string, commit: string): Promise<boolean> {
  return (await inspect(repoRoot, ["merge-base", tip, commit], { codes: [1] })).trim() === commit;
}

/** Whether Git itself saw that it must not merge, and has written nothing. */
function isRefusal(result: GitResult): boolean {
  return isLocked(result) || /^Aborting$|^fatal: Not possible to fast-forward/m.test(result.stderr);
}

function isLocked({ stderr }: GitResult): boolean {
  return /index\.lock': File exists/.test(stderr);
}

/** The person had switched to another branch by then, which has got the commits in place of the target. */
async function takeBack(
  git: GitWriter,
  env: Record<string, string>,
  { repoRoot, target, to }: Pick<FastForward, "repoRoot" | "target" | "to">,
): Promise<FastForwardFailure> {
  const branch = (await checkedOutBranch(repoRoot)) ?? "no branch";
  const switched = (rest: string) =>
    ({ reason: "switched", message: `Your folder switched from ${target} to ${branch} meanwhile${rest}` }) as const;
  const nothingMerged = switched(", so nothing was merged. Try again.");
  const head = await commitOf(repoRoot, "HEAD");
  if (head === to) {
    const argv = ["reset", "--quiet", "--keep", "ORIG_HEAD"];
    if ((await git({ argv, cwd: repoRoot, env })).exitCode === 0) return nothingMerged;
  } else if (!head || !(await holds(repoRoot, head, to))) return nothingMerged;
  // What they have changed or committed there since must not go with it.
  return switched(
    `, and has the new commits there now, up to ${to.slice(0, 12)}. Take them back with Git, then try again.`,
  );
}

function detail({ stderr, stdout }: GitResult): string {
  return cutText((stderr || stdout).trim().replace(/\n{2,}/g, "\n"), DETAIL_LENGTH) || "no reason given";
}
