import type { PullRequest } from "#ipc/delivery.ts";
import type { ThreadGoesOn } from "#ipc/threads.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { ThreadBoardState, ThreadPromptKind } from "#shared/product/thread-vocabulary.ts";

/** What a thread's latest run waits for from the person. */
export type ThreadAttention = {
  kind: "question" | "permission" | "plan" | "response";
  runId: string;
  /** What a finished response still asks for. */
  need?: AttentionNeed;
};

export type ThreadPerson = { userId: string; name: string | null; email: string | null; avatarUrl: string | null };

/** A thread as pages, tabs and the sidebar draw it. What this device does not track stays null, empty, 0 or false. */
export type ThreadSummary = {
  id: string;
  title: string;
  projectId: string;
  projectSlug: string;
  projectName: string;

  firstPrompt: string | null;
  latestPrompt: string | null;
  latestHumanPrompt: string | null;
  latestPromptKind: ThreadPromptKind | null;
  /** Null without a run. */
  latestStatus: "queued" | "preparing" | "streaming" | "done" | "error" | "cancelled" | null;
  latestRunId: string | null;
  latestError: string | null;
  latestActivity: string | null;

  boardState: ThreadBoardState;
  /** Why the thread stands there, and what to do next. */
  boardExplanation: { reason: string; nextStep: string | null };
  attention: ThreadAttention | null;
  /** What still happens in the thread by itself; null when it is at rest. */
  goesOn: ThreadGoesOn | null;

  commitCount: number;
  filesChanged: number;
  additions: number;
  deletions: number;
  uncommitted: {
    repoCount: number;
    filesChanged: number;
    additions: number;
    deletions: number;
    /** The sandbox was reclaimed with this work in it. */
    fromReap: boolean;
  } | null;
  prStatus: PullRequest["status"] | null;
  prNumber: number | null;
  prUrl: string | null;
  prs: { status: PullRequest["status"]; hasNewerCommits: boolean }[];
  /** An open pull request lacks newer commits. */
  prNeedsUpdate: boolean;
  mergedAt: Date | null;
  hasPostMergeActivity: boolean;
  /** The work went into the project without a pull request. */
  projectMerge?: { hasNewerCommits: boolean };

  createdAt: Date;
  updatedAt: Date;
  archivedAt: Date | null;
  isStarred: boolean;
  isPinned: boolean;
  hasRecap?: true;

  parentThreadId: string | null;
  isLeadCycle: boolean;
  /** Where the thread was started from, when it was not this application. */
  source?: string;
  owner: ThreadPerson | null;
  participants: ThreadPerson[];
  participantOverflow: number;
  sandboxStatus: string | null;
  sandboxKind: string | null;
};
