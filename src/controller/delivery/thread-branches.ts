import { slugifyPromptForBranch } from "#lib/agent-runs/branch-name.ts";
import { mapConcurrent } from "../base/paths.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import type { ThreadBranch } from "../storage/delivery/delivery-records.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { git as inspect } from "../workspace/git/git.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { hasAllOf } from "../workspace/git/trial-merge.ts";
import { DeliveryRefused } from "./delivery-refused.ts";
import type { GitWriter } from "./git-writer.ts";
import { unrecordedCommit } from "./made-commit.ts";
import type { RepoContext } from "./repo-views.ts";

const MOST_CANDIDATES = 20;

/** Tells how work goes on whose branch is gone, as long as Git still has the commits. */
export function deletedSentence(branch: string, tip: string): string {
  return `The branch ${branch} was deleted outside Tarnwick. To bring it back, run “git branch ${branch} ${tip.slice(0, 12)}” in your folder, then try again.`;
}

/**
 * The commit that the next one of a thread goes onto. That is the branch's tip, unless the copy went on from a target that
 * has all of it.
 */
export async function nextParent(repoRoot: string, start: string, tip: string | null): Promise<string> {
  if (tip === null || tip === start) return start;
  const common = (await inspect(repoRoot, ["merge-base", start, tip], { codes: [1, 128] })).trim();
  return common !== start && (await hasAllOf(repoRoot, start, tip)) ? start : tip;
}

/** What Git has no other reason to keep, since only copies of threads began from it. */
const STARTS = "refs/tarnwick/starts/";

type KeptStart = {
  git: GitWriter;
  repoRoot: string;
  workspaceId: string;
  /** The commit that the copy began from. */
  start: string;
  /** The copies that there are. */
  workspaceIds: readonly string[];
};

/**
 * Has Git keep the commit that a copy began from for as long as there is the copy. It may come from a branch of somebody else's
 * that goes once it is merged, and without the commit nothing could be committed.
 */
export async function keepStart({ git, repoRoot, start, workspaceId, workspaceIds }: KeptStart): Promise<void> {
  const refs = async (...options: string[]) =>
    (await inspect(repoRoot, ["for-each-ref", "--format=%(refname)", ...options])).split("\n").filter(Boolean);
  const kept = await refs(STARTS);
  const common = await inspect(repoRoot, ["merge-base", start, "HEAD"], { codes: [1, 128] });
  // Going through all branches can take long.
  const isHeld = common.trim() === start || (await refs("--count=1", `--contains=${start}`, "refs/heads")).length > 0;
  const ref = STARTS + workspaceId;
  if (!isHeld)
    gitOk(await git({ argv: ["update-ref", ref, start], cwd: repoRoot }), "Keeping the thread's first commit");
  for (const old of kept)
    if (old === ref ? isHeld : !workspaceIds.includes(old.slice(STARTS.length)))
      await git({ argv: ["update-ref", "-d", old], cwd: repoRoot });
}

/** Whether the thread's copy was made anew since its commits, and does not hold them yet. */
export function isLeftBehind({ committed, merging, tipSha }: ThreadBranch): boolean {
  return tipSha !== null && merging === null && Object.keys(committed).length === 0;
}

/** Gives the thread one name for its branches in all of these repositories, which it keeps from its first commit on. */
export async function reserveBranches(
  delivery: Delivery,
  threadId: string,
  repos: readonly { dir: string; name: string; context: RepoContext }[],
  prompt: string,
): Promise<void> {
  // A copy that was made anew and could not go on from the thread's branch lacks what that has.
  const left = delivery.branches(threadId).filter(isLeftBehind);
  for (const { repoDir } of left) {
    const repo = repos.find(({ dir }) => dir === repoDir);
    if (repo) delivery.forRepo(repoDir).restartBranch(threadId, repo.context.workspace.checkpoint.head);
  }
  const existing = delivery.branches(threadId);
  const name =
    existing.find(({ tipSha }) => tipSha !== null)?.branchName ??
    (await freeName(repos, left.length > 0 ? undefined : existing[0]?.branchName, () =>
      slugifyPromptForBranch(prompt),
    ));
  for (const { dir, context } of repos) {
    const ofRepo = delivery.forRepo(dir);
    ofRepo.reserveBranch(threadId, name, context.workspace.checkpoint.head);
    ofRepo.renameUncommitted(threadId, name);
  }
}

async function freeName(
  repos: readonly { name: string; context: RepoContext }[],
  first: string | undefined,
  another: () => string,
): Promise<string> {
  for (let count = 0; count < MOST_CANDIDATES; count++) {
    const candidate = (count === 0 && first) || another();
    const taken = await mapConcurrent(repos, 8, async ({ context, name }) => {
      const folder = candidate.slice(0, candidate.indexOf("/"));
      // Git keeps branches like files: none can lie below another.
      if (await commitOf(context.root, `refs/heads/${folder}`))
        throw new DeliveryRefused(
          `The repository ${name} has a branch called ${folder}, which leaves no room for the branches of threads, ${folder}/…. Rename it, then commit again.`,
        );
      if (!(await commitOf(context.root, `refs/heads/${candidate}`))) return false;
      // The thread's own first commit may be there, and not on record: the process ended in between.
      const { head } = context.workspace.checkpoint;
      return !(candidate === first && (await unrecordedCommit(context.root, candidate, head)));
    });
    if (!taken.includes(true)) return candidate;
  }
  throw new DeliveryRefused("Could not reserve an unused thread branch in every repository.");
}
