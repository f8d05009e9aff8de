/*
 * Reshapes the workspace's repositories into the flat records that the stats use. Ids and paths
 * are prefixed with the repository, so "a.ts" in repository "web" becomes "web:a.ts" and cannot
 * collide with its namesake elsewhere.
 */
import type { WorkspaceRepo } from "../../workspace/changes/repos/workspace-repo.ts";
import type { StatsCommit, StatsRepository } from "./workspace-changes.ts";

/** The thread's commits in all of its repositories. */
export function statsCommits(repos: readonly WorkspaceRepo[]): StatsCommit[] {
  return repos.flatMap(({ repoId, state }) =>
    state.commits.map(({ additions, deletions, files, filesChanged, runId, sha }) => ({
      id: `${repoId}:${sha}`,
      runId: runId ?? undefined,
      paths: files.map(({ path }) => `${repoId}:${path}`),
      filesChanged,
      additions,
      deletions,
    })),
  );
}

/**
 * One entry for each repository, in the given order; `uncommitted` is null throughout.
 */
export function statsRepositories(repos: readonly WorkspaceRepo[]): StatsRepository[] {
  return repos.map(({ hasChanges, prs, repoId }) => ({ repoId, hasChanges, uncommitted: null, prs }));
}
