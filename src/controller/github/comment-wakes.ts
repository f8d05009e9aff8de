import type { Run } from "../storage/runs/run.ts";
import type { FollowUpWake } from "./run-context.ts";
import { parseFollowUpContext } from "./run-context.ts";

/** So many follow-ups in a row may start for nothing but comments while the person is away. */
export const UNATTENDED_COMMENT_WAKE_CAP = 10;

/** The follow-ups of a thread since the person last wrote in it. */
export type CommentStreak = {
  /** How many of the newest were started by nothing but comments. */
  count: number;
  newestRunId: string | null;
  /** The pull request's newest commit when the last follow-up was started. */
  lastHeadSha: string | null;
  conflictSeen: boolean;
  failingHeadsSeen: ReadonlySet<string>;
};

export type PullRequestState = { headSha: string | null; isOwnHead: boolean; conflicts: boolean; isFailing: boolean };

export type WakeChange = "foreign_push" | "merge_conflict" | "check_failure";

/** Takes the thread's main runs with the newest first. */
export function summarizeCommentStreak(
  runs: Iterable<Pick<Run, "id" | "githubContext" | "promptOrigin" | "replaces">>,
): CommentStreak {
  const followUps: { id: string; isCommentOnly: boolean; wake: FollowUpWake }[] = [];
  const replaced = new Set<string | null>();
  for (const { githubContext, id, promptOrigin, replaces } of runs) {
    const context = parseFollowUpContext(githubContext);
    if (promptOrigin === "manual" || context?.trigger === "pr_comment_command") break;
    replaced.add(replaces);
    // What was begun again is one follow-up.
    if (!context || replaced.has(id)) continue;
    const { trigger, wake } = context;
    followUps.push({ id, isCommentOnly: trigger === "review_feedback" && wake.commentOnly, wake });
  }
  const end = followUps.findIndex(({ isCommentOnly }) => !isCommentOnly);
  const count = end < 0 ? followUps.length : end;
  return {
    count,
    newestRunId: count > 0 ? followUps[0]!.id : null,
    lastHeadSha: followUps[0]?.wake.headSha ?? null,
    conflictSeen: followUps.some(({ wake }) => wake.conflict),
    failingHeadsSeen: new Set(followUps.flatMap(({ wake }) => wake.failingHeadSha ?? [])),
  };
}

/** Why a follow-up may start for comments, and what else is new; null when it may not. */
export function decideCommentWake(
  { conflictSeen, count, failingHeadsSeen, lastHeadSha }: CommentStreak,
  { conflicts, headSha, isFailing, isOwnHead }: PullRequestState,
): { wake: FollowUpWake; changes: WakeChange[] } | null {
  if (headSha && headSha !== lastHeadSha && !isOwnHead)
    return { wake: { commentOnly: false, headSha }, changes: ["foreign_push"] };
  if (count < UNATTENDED_COMMENT_WAKE_CAP) return { wake: { commentOnly: true, headSha }, changes: [] };

  const isNewConflict = conflicts && !conflictSeen;
  const isNewFailure = isFailing && headSha !== null && !failingHeadsSeen.has(headSha);
  if (!isNewConflict && !isNewFailure) return null;
  return {
    wake: {
      commentOnly: false,
      headSha,
      ...(isNewConflict && { conflict: true }),
      ...(isNewFailure && { failingHeadSha: headSha }),
    },
    changes: [
      ...(isNewConflict ? ["merge_conflict" as const] : []),
      ...(isNewFailure ? ["check_failure" as const] : []),
    ],
  };
}
