import type { Log } from "#lib/log.ts";
import type { AlertKind } from "#lib/notifications/push/alert-policy.ts";
import { threadSubject } from "#shared/notifications/subjects.ts";
import type { NewGithubFollowUp } from "../facade/automation-runs.ts";
import type { WatchedPullRequest } from "../storage/github-watch.ts";
import type { InboxAlert } from "../storage/notifications.ts";
import type { GithubFollowUp } from "../storage/runs/github-follow-ups.ts";
import type { Run } from "../storage/runs/run.ts";
import type { CommentStreak } from "./comment-wakes.ts";
import { decideCommentWake, summarizeCommentStreak, UNATTENDED_COMMENT_WAKE_CAP } from "./comment-wakes.ts";
import type { Feedback, PullRequestDetail } from "./feedback.ts";
import type { FixStreak } from "./fix-streak.ts";
import { summarizeFixStreak, UNATTENDED_FIX_CAP } from "./fix-streak.ts";
import type { Activity } from "./fold-activity.ts";
import { foldActivity } from "./fold-activity.ts";
import { ciFixPrompt, digestItem, renderReviewTargets, reviewPrompt, reviewTarget } from "./follow-up-prompts.ts";
import { digestExcerpt } from "./review-text.ts";
import type { FollowUpContext } from "./run-context.ts";
import { LOCAL_INSTALLATION_ID, parseFollowUpContext } from "./run-context.ts";

export type FollowUpServices = {
  /** The thread's main runs, oldest first. */
  listRuns(threadId: string): Run[];
  /** Offers the thread's follow-up that still waits; null when none does or it takes nothing on. */
  foldQueued(threadId: string, fold: (waiting: GithubFollowUp) => GithubFollowUp | null): string | null;
  /** The thread's follow-up that still waits. */
  queued(threadId: string): Run | undefined;
  saveContext(runId: string, githubContext: FollowUpContext): void;
  cancel(runId: string): Promise<unknown>;
  submit(followUp: NewGithubFollowUp): string;
  /** Whether the thread made that commit. */
  ownsCommit(threadId: string, sha: string): boolean;
  /** Null for a thread without one. */
  threadTitle(threadId: string): string | null;
  alert(alert: InboxAlert & { alert: AlertKind }): void;
  log: Log;
};

type Subject = Pick<WatchedPullRequest, "threadId" | "key">;
/** `handled` notes what was answered, in the same step in which the answer is stored. */
type Handled = { handled(): void };

export type DispatchOutcome = { status: "folded" | "queued"; runId: string } | { status: "paused" };

/** Has the thread's agent repair what failed on a commit, by what the checks say, unless that never helps. */
export function dispatchCiFix(
  followUps: FollowUpServices,
  { threadId, key }: Subject,
  { failureText, handled, headSha }: Handled & { headSha: string; failureText: string },
): DispatchOutcome {
  const excerpt = failureText ? digestExcerpt(failureText) : null;
  const item = { kind: "ci_failure", id: headSha, key, author: null, excerpt, url: null } as const;
  const activity = { items: [item], reviewTargets: [], failingHeadSha: headSha };
  const folded = fold(followUps, threadId, activity, handled);
  if (folded) return folded;
  const streak = summarizeFixStreak(followUps.listRuns(threadId).reverse(), key);
  if (streak.count >= UNATTENDED_FIX_CAP) {
    tellFixesPaused(followUps, { threadId, key }, streak);
    return { status: "paused" };
  }
  const runId = followUps.submit({
    threadId,
    prompt: ciFixPrompt(failureText),
    githubContext: {
      trigger: "ci_failure",
      repoFullName: key.repoFullName,
      prNumber: key.number,
      installationId: LOCAL_INSTALLATION_ID,
      wake: { commentOnly: false, headSha, failingHeadSha: headSha },
    },
    handled,
  });
  return { status: "queued", runId };
}

/** Has the thread's agent answer what reviewers said, unless that went on by itself for too long. */
export function dispatchReviewFollowUp(
  followUps: FollowUpServices,
  { threadId, key }: Subject,
  { detail, handled, items }: Handled & { items: readonly Feedback[]; detail: PullRequestDetail },
): DispatchOutcome {
  const targets = items.map((item) => reviewTarget(key, item));
  const activity = {
    items: items.map((item) => digestItem(key, item)),
    reviewTargets: targets,
    inFull: (count: number) => renderReviewTargets(key, items, detail, count),
  };
  const folded = fold(followUps, threadId, activity, handled);
  if (folded) return folded;

  const { conflicts, headSha, isFailing } = detail;
  const runs = followUps.listRuns(threadId).reverse();
  const streak = summarizeCommentStreak(runs);
  const isOwnHead = headSha !== null && followUps.ownsCommit(threadId, headSha);
  // Checks that no repair turns green are no news, or a bot that comments on each push would keep all this going.
  const isNewFailure = isFailing && summarizeFixStreak(runs, key).count < UNATTENDED_FIX_CAP;
  const admitted = decideCommentWake(streak, { conflicts, headSha, isFailing: isNewFailure, isOwnHead });
  if (!admitted) {
    tellPaused(followUps, { threadId, key }, streak);
    return { status: "paused" };
  }
  const runId = followUps.submit({
    threadId,
    prompt: reviewPrompt(key, items, { changes: admitted.changes, detail }),
    githubContext: {
      trigger: "review_feedback",
      ...targets[0],
      installationId: LOCAL_INSTALLATION_ID,
      resolutionAllowed: true,
      targets,
      wake: admitted.wake,
    },
    handled,
  });
  return { status: "queued", runId };
}

/** The checks of the pull request pass now: whoever was to repair them has done it, and the next failure is a new one. */
export function noteChecksPassed(followUps: FollowUpServices, { threadId, key }: Subject): void {
  const { newest } = summarizeFixStreak(followUps.listRuns(threadId).reverse(), key);
  if (!newest) return;
  const { context, runId } = newest;
  followUps.saveContext(runId, { ...context, wake: { ...context.wake, passedSince: true } });
}

/** Cancels the thread's follow-up that still waits, when it was for nothing but checks. None of them fails any more. */
export async function withdrawCiFix({ cancel, log, queued }: FollowUpServices, threadId: string): Promise<void> {
  const waiting = queued(threadId);
  if (!waiting || !isCiFix(waiting)) return;
  log(`The GitHub follow-up ${waiting.id} on thread ${threadId} is no longer needed.`);
  // Else what comes next would join it.
  await cancel(waiting.id);
}

/** Whether a run is for nothing but checks that failed. */
export function isCiFix({ githubContext }: Pick<Run, "githubContext">): boolean {
  return parseFollowUpContext(githubContext)?.trigger === "ci_failure";
}

/** Leaves to the person what outsiders said. */
export function noticeHeldFeedback(
  { alert }: FollowUpServices,
  { threadId, key }: Subject,
  items: readonly Feedback[],
): void {
  if (items.length === 0) return;
  const place = `${key.repoFullName}#${key.number}`;
  const authors = new Set(items.map(({ author }) => (author.login ? `@${author.login}` : "someone")));
  const [what, verb] = items.length === 1 ? ["A review comment", "was"] : [`${items.length} review comments`, "were"];
  alert({
    eventKey: `github-held:${place}:${Math.max(...items.map(({ id }) => id))}`,
    subject: threadSubject(threadId),
    alert: "response_needs_you",
    title: `New review feedback on #${key.number}`,
    body: `${what} from ${[...authors].join(", ")} on ${place} ${verb} not addressed automatically: only people with write access and the repository’s apps start work on this Mac. Ask the thread to address it if you want it handled.`,
  });
}

function fold({ foldQueued }: FollowUpServices, threadId: string, activity: Activity, handled: () => void) {
  const runId = foldQueued(threadId, (waiting) => {
    const folded = foldActivity(waiting, activity);
    if (folded) handled();
    return folded;
  });
  return runId === null ? null : { status: "folded" as const, runId };
}

function tellFixesPaused({ alert, log, threadTitle }: FollowUpServices, subject: Subject, streak: FixStreak): void {
  const { key, threadId } = subject;
  log(`Repairs of failing checks on thread ${threadId} paused after ${streak.count} in a row.`);
  const title = threadTitle(threadId);
  alert({
    eventKey: `github-fixes-paused:${threadId}:${streak.newest!.runId}`,
    tag: `github-fixes-paused:${threadId}`,
    subject: threadSubject(threadId),
    alert: "pr_settled",
    title: "Tarn — Checks still fail",
    body: `${title ? `"${title}"` : "Your thread"} — ${UNATTENDED_FIX_CAP} repairs in a row have not made the checks of PR #${key.number} pass, so new failures start no more of them. Write in the thread how to go on.`,
  });
}

function tellPaused(
  followUps: FollowUpServices,
  { threadId, key }: Subject,
  { count, newestRunId }: CommentStreak,
): void {
  const { alert, log, threadTitle } = followUps;
  log(`GitHub follow-ups on thread ${threadId} paused after ${count} comment-only follow-ups in a row.`);
  const title = threadTitle(threadId);
  alert({
    eventKey: `github-paused:${threadId}:${newestRunId ?? "none"}`,
    tag: `github-paused:${threadId}`,
    subject: threadSubject(threadId),
    alert: "pr_settled",
    title: "Tarn — GitHub follow-ups paused",
    body: `${title ? `"${title}"` : "Your thread"} — ${UNATTENDED_COMMENT_WAKE_CAP} follow-ups in a row on PR #${key.number} were started only by review comments, so new comments won’t start more. Open comments stay on the PR: reply in the thread to pick them up. A push by someone else, a failing check or a merge conflict also resumes them.`,
  });
}
