import type { MergeState } from "#ipc/delivery.ts";
import { MERGE_PATHS_LISTED } from "#ipc/delivery.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { git as inspect } from "../workspace/git/git.ts";
import { pathsBetween } from "./changed-files.ts";
import { droppedBase } from "./dropped-base.ts";
import { droppedSides } from "./dropped-sides.ts";
import type { GitWriter } from "./git-writer.ts";
import { checkMerge, mergePaths } from "./merge.ts";
import type { RepoContext } from "./repo-views.ts";

const DETAIL_LENGTH = 600;

type MergeStateRequest = {
  git: GitWriter;
  context: RepoContext;
  /** The thread's branch, with the commit that is on record for it. */
  branch: { name: string; tip: string };
  /** Whether the thread made a commit. */
  isOwn(sha: string): boolean;
  failed(error: unknown): void;
};

/** Tells whether the thread's commits can be merged, and what that would change. Never fails, so that the rest can be shown. */
export async function mergeState({ git, context, branch, failed, isOwn }: MergeStateRequest): Promise<MergeState> {
  const { root: repoRoot, workspace } = context;
  let target: string | null = null;
  try {
    const check = await checkMerge({ git, repoRoot, branch, baseBranch: workspace.checkpoint.baseBranch });
    target = check.target;
    const { tip } = branch;
    const from = check.target && (await droppedBase({ repoRoot, target: check.target, tip, isOwn }));
    if (
      target !== null &&
      from &&
      (check.status === "ready" || (check.status === "refused" && check.reason === "behind"))
    ) {
      const newCommits = Number(await inspect(repoRoot, ["rev-list", "--count", "--no-merges", `${from}..${tip}`]));
      const paths = await pathsBetween(repoRoot, from, tip);
      return { state: "behind", target, ...listed(paths), newCommits, undone: [] };
    }
    const lacking = async (head: string) => ({
      newCommits: Number(await inspect(repoRoot, ["rev-list", "--count", `${head}..${branch.tip}`])),
      undone: listed(await droppedSides(repoRoot, head, branch.tip)).paths,
    });
    if (check.status === "ready")
      return { state: "ready", target: check.target, ...listed(check.paths), ...(await lacking(check.head)) };
    if (check.status === "already-merged") return { state: "merged", target: check.target, sha: check.sha };
    const { message, reason } = check;
    if (reason === "behind" && target !== null) {
      const { head, paths } = await mergePaths(repoRoot, target, branch.tip);
      return { state: "behind", target, ...listed(paths), ...(await lacking(head)) };
    }
    return { state: "blocked", reason, target, message };
  } catch (error) {
    failed(error);
    const detail = sentenceOf(error, "Git gave no reason.").slice(0, DETAIL_LENGTH);
    const message = `Could not work out what merging this thread’s commits would change: ${detail}`;
    return { state: "blocked", reason: "failed", target, message };
  }
}

function listed(paths: readonly string[]): { paths: string[]; morePaths: number } {
  const shown = paths.filter((path) => path.length <= WORKSPACE_PATH_MAX).slice(0, MERGE_PATHS_LISTED);
  return { paths: shown, morePaths: paths.length - shown.length };
}
