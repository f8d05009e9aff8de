import type { MergeState } from "#ipc/delivery.ts";
import { MERGE_PATHS_LISTED } from "#ipc/delivery.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { droppedBase } from "./dropped-base.ts";
import type { GitWriter } from "./git-writer.ts";
import { lackingCommits } from "./lacking-commits.ts";
import { checkMerge } from "./merge.ts";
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
    if (check.status === "already-merged") return { state: "merged", target: check.target, sha: check.sha };
    const work = { repoRoot, target: target!, tip: branch.tip, isOwn };
    // Whoever amends the very first commit leaves nothing in common.
    const canFollow =
      target !== null &&
      check.status === "refused" &&
      (check.reason === "behind" || (check.reason === "unrelated" && (await droppedBase(work)) !== null));
    if (check.status === "refused" && !canFollow)
      return { state: "blocked", reason: check.reason, target, message: check.message };
    const { count, isBaseDropped, paths, undone } = (await lackingCommits(work))!;
    const state = check.status === "ready" && !isBaseDropped ? "ready" : "behind";
    return { state, target: work.target, ...listed(paths), newCommits: count, undone: listed(undone).paths };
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
