/*
 * Flattens one thread record into a summary. Figures and pull request fields are derived from the
 * delivered repositories, boardStanding() supplies the place on the board, and date texts become
 * Date objects. Fields that the record has no value for are set to null, false, zero or empty.
 */
import type { DeliveredRepo, LocalThreadSummary } from "#ipc/threads.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { boardStanding } from "./board-standing.ts";

/** A thread as the pages draw it, from what the controller lists. */
export function toThreadSummary(thread: LocalThreadSummary): ThreadSummary {
  const { id, title, projectId, projectSlug, projectName, latestRun, archivedAt } = thread;
  const { delivered = [] } = thread;
  // Adds one figure over the repositories: two with 9 additions each give 18, none gives 0.
  const sumOf = (figure: (repo: DeliveredRepo) => number) => delivered.reduce((sum, repo) => sum + figure(repo), 0);
  // The later non-null assertions on pullRequest hold because of this filter.
  const proposed = delivered.filter(({ pullRequest }) => pullRequest !== null);
  // A repository with a pull request is told by that alone, even if it was merged. When none is
  // left here, projectMerge is absent from the summary.
  const merged = delivered.filter(({ mergedToProject, pullRequest }) => mergedToProject && !pullRequest);
  // Prefers the first open pull request, else takes the first of all: with a closed number 3
  // before an open number 7, 7 is shown. Without any, the status, number and URL become null.
  const pull = (proposed.find(({ pullRequest }) => pullRequest!.status === "open") ?? proposed[0])?.pullRequest;
  const prompt = latestRun?.prompt ?? null;
  // A "running" run is called "streaming" here, the word that isWorking() looks for.
  // latestActivity starts as null, and keepActivity() can carry an earlier one over.
  return {
    id,
    title,
    projectId,
    projectSlug,
    projectName,

    firstPrompt: null,
    latestPrompt: prompt,
    latestHumanPrompt: prompt,
    latestPromptKind: null,
    latestStatus: latestRun && (latestRun.status === "running" ? "streaming" : latestRun.status),
    latestRunId: latestRun?.id ?? null,
    latestError: latestRun?.error ?? null,
    latestActivity: null,

    ...boardStanding(thread),
    goesOn: thread.goesOn ?? null,

    commitCount: sumOf(({ commitCount }) => commitCount),
    filesChanged: sumOf(({ filesChanged }) => filesChanged),
    additions: sumOf(({ additions }) => additions),
    deletions: sumOf(({ deletions }) => deletions),
    uncommitted: thread.isUncommitted
      ? { repoCount: 1, filesChanged: 0, additions: 0, deletions: 0, fromReap: false }
      : null,
    prStatus: pull?.status ?? null,
    prNumber: pull?.number ?? null,
    prUrl: pull?.url ?? null,
    prs: proposed.map(({ hasNewerCommits, pullRequest }) => ({ status: pullRequest!.status, hasNewerCommits })),
    prNeedsUpdate: proposed.some(
      ({ hasNewerCommits, pullRequest }) => pullRequest!.status === "open" && hasNewerCommits,
    ),
    ...(merged.length > 0 && {
      projectMerge: { hasNewerCommits: merged.some(({ hasNewerCommits }) => hasNewerCommits) },
    }),
    mergedAt: null,
    hasPostMergeActivity: false,

    createdAt: new Date(thread.createdAt),
    updatedAt: new Date(thread.updatedAt),
    archivedAt: archivedAt === null ? null : new Date(archivedAt),
    isStarred: thread.isStarred === true,
    isPinned: thread.isPinned === true,
    ...(thread.hasRecap && { hasRecap: true }),

    parentThreadId: null,
    isLeadCycle: false,
    owner: null,
    participants: [],
    participantOverflow: 0,
    sandboxStatus: null,
    sandboxKind: null,
  };
}
