import type { PullRequest, RepoDeliveryState } from "#ipc/delivery.ts";

/** A pull request, and whether the thread has commits that it lacks. */
export type RepoPullRequest = PullRequest & { needsUpdate: boolean };

/** One repository of a thread, as the window draws and judges it. */
export type WorkspaceRepo = {
  /** Names the repository everywhere in the window. */
  repoId: string;
  displayName: string;
  /** Null before the thread's first commit. */
  branchName: string | null;
  /** The copy has changes that no commit holds. */
  hasChanges: boolean;
  commitCount: number;
  /** The commits that the project does not have yet. */
  newCommitCount: number;
  /** Those that still say something about the thread's work, the one to show first. */
  prs: readonly RepoPullRequest[];
  /** "blocked": something keeps its commits from the project. */
  projectGit: "ready" | "behind" | "merged" | "blocked" | "none";
  /** All that the controller tells of it. */
  state: RepoDeliveryState;
};

/** No repository's folder is called like this. */
const ROOT = ".";

export const repoIdOf = (dir: string): string => dir || ROOT;

export function toWorkspaceRepo(state: RepoDeliveryState): WorkspaceRepo {
  const { branch, commits, dir, merge, name, remote, uncommitted } = state;
  return {
    repoId: repoIdOf(dir),
    displayName: remote?.github ?? name,
    branchName: branch,
    hasChanges: uncommitted,
    commitCount: commits.length,
    newCommitCount: "newCommits" in merge ? merge.newCommits : merge.state === "merged" ? 0 : commits.length,
    prs: currentPullRequests(state),
    projectGit: merge.state === "resolving" ? "none" : merge.state,
    state,
  };
}

/** One that was merged or closed before the latest commit is history: the newer work needs another. */
function currentPullRequests({ pullRequests, tipSha }: RepoDeliveryState): RepoPullRequest[] {
  const isCurrent = (pull: PullRequest) => pull.headSha === tipSha;
  const rank = ({ status }: PullRequest) => (status === "open" ? 0 : 1);
  return pullRequests
    .filter((pull) => pull.status === "open" || isCurrent(pull))
    .map((pull) => ({ ...pull, needsUpdate: pull.status === "open" && !isCurrent(pull) }))
    .sort((one, other) => rank(one) - rank(other));
}

/** Whether the thread's commits wait for a pull request, or for the one that is open to get them. */
export function needsPullRequest({ commitCount, projectGit, prs: [current], state }: WorkspaceRepo): boolean {
  if (!state.remote?.github || commitCount === 0 || state.merge.state === "resolving") return false;
  if (current) return current.needsUpdate || current.status === "closed";
  return projectGit !== "merged";
}

/** GitHub has merged all of the thread's commits, and the person's branch does not have them yet. */
export const isMergedElsewhere = ({ projectGit, prs: [current] }: WorkspaceRepo): boolean =>
  current?.status === "merged" && (projectGit === "ready" || projectGit === "behind");

/** Conflicts with the branch that the work goes into are in the thread's copy. */
export const isInConflict = ({ state }: WorkspaceRepo): boolean => state.merge.state === "resolving";
