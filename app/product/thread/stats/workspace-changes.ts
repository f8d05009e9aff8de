import type { FileChange } from "#shared/events/progress.ts";

type Lines = { filesChanged: number; additions: number; deletions: number };

export type StatsCommit = Lines & { id: string; runId?: string | undefined };

export type StatsRepository = {
  repoId: string;
  hasChanges: boolean;
  uncommitted: Lines | null;
  prs: readonly { url: string; number: number; status: "open" | "merged" | "closed" }[];
};

export type WorkspaceTotals = Lines & { commits: number };

type ChangedWork = {
  commits: readonly StatsCommit[];
  repos: readonly StatsRepository[];
  /** What the runs say that they changed. */
  fileChanges: readonly FileChange[];
  /** How many files differ from the project's now, as far as that is known. */
  differingFiles?: number;
};

/** What a thread changed altogether, from the workspace where it tells and else from the runs. */
export function workspaceChanges({ commits, repos, fileChanges, differingFiles = 0 }: ChangedWork): WorkspaceTotals {
  const written = [...new Map(commits.map((commit) => [commit.id, commit])).values()];
  const open = repos.flatMap(({ hasChanges, uncommitted }) => (hasChanges && uncommitted ? [uncommitted] : []));
  const counted: readonly Omit<Lines, "filesChanged">[] =
    written.length + open.length > 0 ? [...written, ...open] : fileChanges;
  const inWorkspace = [...written, ...open].reduce((sum, { filesChanged }) => sum + filesChanged, 0);
  return {
    commits: written.length,
    filesChanged: Math.max(new Set(fileChanges.map(({ path }) => path)).size, inWorkspace, differingFiles),
    additions: counted.reduce((sum, { additions }) => sum + additions, 0),
    deletions: counted.reduce((sum, { deletions }) => sum + deletions, 0),
  };
}
