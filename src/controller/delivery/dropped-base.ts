import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { git as inspect } from "../workspace/git/git.ts";
import { readCommit } from "../workspace/git/git-files.ts";
import type { CopyUpdate } from "./copy-update.ts";
import { updateCopy } from "./copy-update.ts";
import type { MergedFiles } from "./merged-files.ts";
import { readMergedFiles } from "./merged-files.ts";
import { ScratchCheckout } from "./scratch-checkout.ts";

export type ThreadWork = {
  repoRoot: string;
  /** The branch that the work is for. */
  target: string;
  tip: string;
  /** Whether the thread made the commit. */
  isOwn(sha: string): boolean;
};

/** The commit that a thread's work sits on, and the one that took its place. */
export type DroppedBase = { from: string; to: string };

/** How often a commit can have been amended, to look for what became of it. */
const MOST_SUCCESSORS = 50;

/**
 * Finds what a thread's work sits on where the target had it once and has it no more: the person amended it, or threw it away.
 * Merged as it is, the work would bring it back.
 */
export async function droppedBase({ isOwn, repoRoot, target, tip }: ThreadWork): Promise<DroppedBase | null> {
  const ref = `refs/heads/${target}`;
  const head = await commitOf(repoRoot, ref);
  if (!head) return null;
  const lacking = await inspect(repoRoot, ["rev-list", "--topo-order", `${head}..${tip}`]);
  const base = lacking.split("\n").find((sha) => sha && !isOwn(sha));
  if (!base) return null;
  const past = (await inspect(repoRoot, ["log", "-g", "--format=%H", ref, "--"])).split("\n");
  if (!past.includes(base)) return null;
  for (const to of past.slice(0, past.indexOf(base)).reverse().slice(0, MOST_SUCCESSORS))
    if ((await inspect(repoRoot, ["merge-base", to, head], { codes: [1] })).trim() === to) return { from: base, to };
  return { from: base, to: head };
}

type Transplant = Omit<CopyUpdate, "before" | "after" | "move" | "to"> & {
  tip: string;
  /** What the thread's work sits on now, and what it is to sit on. */
  from: string;
  to: string;
  unasked: boolean;
};

const PREPARING = "Moving the thread's work";

/** Has a copy hold the thread's work as changes of another commit. Answers the files with conflicts, which keep it as it is. */
export async function transplant({ from, tip, unasked, ...update }: Transplant): Promise<string[]> {
  const { git, repoRoot, scratchRoot, to } = update;
  const options = { git, repoRoot, scratchRoot, commit: to, what: PREPARING, unasked };
  let merged: MergedFiles;
  {
    await using checkout = await ScratchCheckout.open(options);
    await checkout.fill(git, PREPARING);
    const merge = checkout.call(["merge-recursive", from, "--", to, tip], { env: { GIT_LFS_SKIP_SMUDGE: "1" } });
    const { exitCode, stderr } = await git(merge);
    merged = await readMergedFiles(git, checkout);
    if (exitCode !== 0 && merged.conflicted.length === 0) throw new Error(`${PREPARING} failed: ${stderr.trim()}`);
  }
  if (merged.conflicted.length > 0) return merged.conflicted;
  const before = (await readCommit(repoRoot, tip)).files;
  await updateCopy({ ...update, before, after: merged.files, move: null });
  return [];
}

/** What the thread said of these commits of its own, for the one that takes their place. */
export async function messageOf({ isOwn, repoRoot, tip }: ThreadWork, from: string): Promise<CommitMessage> {
  const listing = await inspect(repoRoot, ["log", "--no-merges", "--format=%H%n%B%x00", `${from}..${tip}`]);
  const messages = listing
    .split("\0")
    .map((record) => record.trim().split("\n"))
    .flatMap(([sha = "", ...lines]) => (isOwn(sha) ? [lines] : []));
  const [newest = []] = messages;
  const [subject = "", ...body] = newest;
  if (messages.length <= 1) return { subject, body: body.join("\n").trim() };
  return { subject, body: messages.map(([subject]) => `- ${subject}`).join("\n") };
}
