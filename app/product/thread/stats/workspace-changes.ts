import type { FileChange } from "#shared/events/progress.ts";

export type Lines = { filesChanged: number; additions: number; deletions: number };

export type StatsCommit = Lines & {
  id: string;
  runId?: string | undefined;
  /** The files that it changed, each named the same in every commit. Of a very large one some are missing. */
  paths: readonly string[];
};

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
  /** What differs from the project's files now, as far as that is known. Lines are counted once somebody looks. */
  differing?: Lines | undefined;
};

/**
 * What a thread changed altogether, from the workspace where it tells. Else it comes from the runs or from what differs
 * now, whichever knows of more files: lines of the one would not fit the files of the other.
 */
export function workspaceChanges({ commits, repos, fileChanges, differing }: ChangedWork): WorkspaceTotals {
  const written = [...new Map(commits.map((commit) => [commit.id, commit])).values()];
  const open = repos.flatMap(({ hasChanges, uncommitted }) => (hasChanges && uncommitted ? [uncommitted] : []));
  const told = { filesChanged: new Set(fileChanges.map(({ path }) => path)).size, ...linesOf(fileChanges) };
  if (written.length + open.length > 0) {
    const work = [...written, ...open];
    const committed = new Set(written.flatMap(({ paths }) => paths)).size;
    const inCommits = Math.max(committed, ...written.map(({ filesChanged }) => filesChanged));
    const inWorkspace = open.reduce((sum, { filesChanged }) => sum + filesChanged, inCommits);
    return { commits: written.length, filesChanged: Math.max(told.filesChanged, inWorkspace), ...linesOf(work) };
  }
  const knowsMore =
    differing &&
    (differing.filesChanged > told.filesChanged ||
      (differing.filesChanged === told.filesChanged && differing.additions + differing.deletions > 0));
  return { commits: 0, ...(knowsMore ? differing : told) };
}

function linesOf(changes: readonly Omit<Lines, "filesChanged">[]): Omit<Lines, "filesChanged"> {
  return {
    additions: changes.reduce((sum, { additions }) => sum + additions, 0),
    deletions: changes.reduce((sum, { deletions }) => sum + deletions, 0),
  };
}
