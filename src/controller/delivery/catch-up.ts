import { cutText } from "#shared/cut-text.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import type { PendingMerge, ThreadBranch } from "../storage/delivery/delivery-records.ts";
import { checkedOutBranch } from "../workspace/git/branch-standing.ts";
import { git as inspect } from "../workspace/git/git.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { readCommit } from "../workspace/git/git-files.ts";
import { hasAllOf } from "../workspace/git/trial-merge.ts";
import { pathsBetween } from "./changed-files.ts";
import { diskTime } from "./changed-since.ts";
import { updateCopy } from "./copy-update.ts";
import type { GitWriter } from "./git-writer.ts";
import { baseTarget } from "./merge.ts";
import type { RepoContext } from "./repo-views.ts";
import { isLeftBehind } from "./thread-branches.ts";

type Looking = {
  context: RepoContext;
  threadId: string;
  /** What is on record for the repository. */
  delivery: Delivery;
};

export type CatchUp = Looking & {
  git: GitWriter;
  scratchRoot: string;
  isUncommitted(): Promise<boolean>;
};

/** How much of the new commits an agent is told. */
const MOST_COMMITS = 20;
const MOST_PATHS = 50;
const LONGEST_NEWS = 6_000;

/** Where the work is by now, for a copy that may go on from there. */
type Lead = {
  branch: ThreadBranch | null;
  target: string;
  head: string;
  tip: string;
  /** The target has all of the thread's work. */
  isMerged: boolean;
  /** The copy lacks what the thread's own branch has. */
  isCopiedAnew: boolean;
};

/** Null where a copy stays as it is. */
export async function leadOver({ context, delivery, threadId }: Looking): Promise<Lead | null> {
  const { root, workspace } = context;
  const { baseBranch, head: start } = workspace.checkpoint;
  const branch = delivery.branch(threadId);
  if (branch?.recommitRunId || delivery.pullRequests(threadId).some(({ status }) => status === "open")) return null;
  const target = baseBranch ?? (await checkedOutBranch(root));
  const head = target && (await baseTarget(root, target, baseBranch !== undefined))?.head;
  if (!head || target === branch?.branchName) return null;
  const tip = branch?.tipSha ?? start;
  const isMerged = await hasAllOf(root, head, tip);
  const isCopiedAnew = branch !== null && isLeftBehind(branch);
  const isBehind = isMerged ? head !== start : isCopiedAnew;
  return isBehind || branch?.merging ? { branch, target, head, tip, isMerged, isCopiedAnew } : null;
}

/**
 * Has a copy without work of its own go on from where the work is by now: from the target, which has all of the thread's,
 * or from the thread's own branch, when the copy was made anew since. Answers what that brought, for the agent.
 */
export async function catchUp(options: CatchUp): Promise<string | null> {
  const { context, scratchRoot } = options;
  const { root, workspace } = context;
  const { head: start } = workspace.checkpoint;
  const lead = await leadOver(options);
  if (!lead) return null;
  const { branch, head, isCopiedAnew, isMerged, target, tip } = lead;
  if (branch?.merging) {
    await endPendingMerge(options, branch, branch.merging);
    return null;
  }
  const lookedAt = await diskTime(scratchRoot);
  if (await options.isUncommitted()) return null;

  const held = isCopiedAnew ? start : tip;
  const [before, after] = [await readCommit(root, held), await readCommit(root, isMerged ? head : tip)];
  const to = isMerged ? head : (await inspect(root, ["merge-base", start, tip], { codes: [1] })).trim();
  if (!to) return null;
  await moveCopy(options, { before: before.files, after: after.files, to, lookedAt }, isMerged ? target : null);
  return isMerged && held !== head ? news(root, target, held, head) : null;
}

/** Ends a merge with conflicts once the person has merged the thread's branch by themselves. Null when they have not. */
export async function endPendingMerge(
  options: CatchUp,
  { tipSha }: ThreadBranch,
  { into, paths, sha }: PendingMerge,
): Promise<{ target: string; sha: string } | null> {
  const { context, scratchRoot } = options;
  const { root, workspace } = context;
  const head = (await baseTarget(root, into, workspace.checkpoint.baseBranch !== undefined))?.head;
  if (!head || !(await hasAllOf(root, head, tipSha!))) return null;
  const lookedAt = await diskTime(scratchRoot);
  const { files: after } = await readCommit(root, head);
  // Whatever became of these in the copy.
  const before = new Map<string, GitFile>(after);
  for (const path of [...paths, ...(await pathsBetween(root, tipSha!, sha)), ...(await pathsBetween(root, sha, head))])
    before.set(path, { mode: 0, blob: "" });
  await moveCopy(options, { before, after, to: head, lookedAt }, into);
  return { target: into, sha: head };
}

type CopyMove = Pick<Parameters<typeof updateCopy>[0], "before" | "after" | "to" | "lookedAt">;

async function moveCopy(options: CatchUp, move: CopyMove, mergedInto: string | null): Promise<void> {
  const { context, delivery, git, scratchRoot, threadId } = options;
  const { objectsRoot, root: repoRoot, workspace } = context;
  const { checkpoint, hostPath: copyRoot, id: workspaceId } = workspace;
  await updateCopy({
    ...{ git, repoRoot, copyRoot, checkpoint, objectsRoot, scratchRoot, ...move, move: null },
    persist: ({ checkpoint, fingerprints: files }) =>
      delivery.recordCatchUp(threadId, { workspaceId, checkpoint, files, mergedInto }),
  });
}

async function news(root: string, target: string, from: string, to: string): Promise<string> {
  const range = `${from}..${to}`;
  const count = (await inspect(root, ["rev-list", "--count", range])).trim();
  const commits = (await inspect(root, ["log", `--max-count=${MOST_COMMITS}`, "--format=- %h %s", range])).trim();
  const paths = await pathsBetween(root, from, to);
  const more = paths.length > MOST_PATHS ? `\n- and ${paths.length - MOST_PATHS} more` : "";
  const files = paths.slice(0, MOST_PATHS).map((path) => `- ${path}`);
  const lists = [`New commits on ${target} (${count}):`, commits, "Files that differ now:", ...files];
  return cutText(lists.join("\n") + more, LONGEST_NEWS);
}
