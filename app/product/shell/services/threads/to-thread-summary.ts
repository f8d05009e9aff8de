import type { LocalThreadSummary } from "#ipc/threads.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { boardStanding } from "./board-standing.ts";

/** A thread as the pages draw it, from what the controller lists. */
export function toThreadSummary(thread: LocalThreadSummary): ThreadSummary {
  const { id, title, projectId, projectSlug, projectName, latestRun, archivedAt } = thread;
  const prompt = latestRun?.prompt ?? null;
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

    ...boardStanding(latestRun),

    commitCount: 0,
    filesChanged: 0,
    additions: 0,
    deletions: 0,
    uncommitted: null,
    prStatus: null,
    prNumber: null,
    prUrl: null,
    prs: [],
    prNeedsUpdate: false,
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
