/*
 * Tells how a pull request stands, by joining its own fields with the checks of its head commit.
 * The pull request is read first, because its head names the commit; check runs and commit
 * statuses are then read side by side. Both are brought into the one `Check` form, so that
 * `summarizeChecks` can count them together and `mergeReadiness` can weigh them. Entries that
 * GitHub counts but does not list are carried along as `unread`, and any of them keeps `canMerge`
 * false.
 */
import type { GithubApi, RepoAccess } from "./github-api.ts";
import type { Check, CheckSummary, MergeState } from "./merge-readiness.ts";
import { mergeReadiness, summarizeChecks } from "./merge-readiness.ts";
import { filledText, flag, flagOrNull, list, number, record, text, textOrNull } from "./reply-fields.ts";

export type PullRequestStatus = MergeState & {
  number: number;
  title: string;
  canMerge: boolean;
  /** Empty when it can merge. */
  mergeBlockReason: string;
  checks: CheckSummary;
  head: { sha: string; ref: string };
  base: { ref: string };
  repoFullName: string;
};

/**
 * `unread` is how many entries the reply counts beyond those it lists.
 */
type ReadChecks = { checks: Check[]; unread: number };

/**
 * An absent `mergeable` becomes null, not false, and so reads as "Mergeability pending" instead of
 * a conflict.
 */
const pullSchema = record({
  number,
  title: text,
  state: text,
  merged: flag,
  mergeable: flagOrNull,
  mergeable_state: textOrNull,
  head: record({ sha: text, ref: text }),
  base: record({ ref: text }),
});

const checkRunsSchema = record({
  total_count: number,
  check_runs: list(
    record({ name: text, status: text, conclusion: textOrNull, html_url: filledText, details_url: filledText }),
  ),
});

const statusesSchema = record({
  total_count: number,
  statuses: list(record({ context: text, state: text, target_url: filledText })),
});

/** How a pull request and its checks stand, and whether it can be merged. */
export async function getPullRequestStatus(
  github: GithubApi,
  { token, fullName, prNumber }: RepoAccess & { prNumber: number },
): Promise<PullRequestStatus> {
  const path = `/repos/${fullName}/pulls/${prNumber}`;
  const pull = pullSchema.parse(await github.ghGetJson({ token, path, stage: "Get pull request", repeats: true }));
  const { title, merged, mergeable, mergeable_state: mergeableState, head, base } = pull;
  const state = pull.state === "closed" ? "closed" : "open";
  // Without a commit there is nothing to ask for, and the summary of no checks has 0 in each
  // count.
  const checks = head.sha
    ? await readPullRequestChecks(github, { token, fullName, headSha: head.sha })
    : summarizeChecks([]);
  return {
    number: pull.number,
    title,
    state,
    merged,
    mergeable,
    mergeableState,
    ...mergeReadiness({ state, merged, mergeable, mergeableState, checks }),
    checks,
    head,
    base,
    repoFullName: fullName,
  };
}

/** What says whether a commit is fine: GitHub's own checks and the statuses that others report. */
export async function readPullRequestChecks(github: GithubApi, commit: RepoAccess & { headSha: string }) {
  // If one of the two fails, the whole call rejects, so half of the checks is not passed off as
  // the full set.
  const read = await Promise.all([
    readPullRequestCommitStatuses(github, commit),
    readPullRequestCheckRuns(github, commit),
  ]);
  // The order matters: statuses come first, so of a status and a check run with the same name and
  // an equally good outcome the check run is kept.
  return summarizeChecks(
    read.flatMap(({ checks }) => checks),
    read.reduce((sum, { unread }) => sum + unread, 0),
  );
}

export async function readPullRequestCheckRuns(
  github: GithubApi,
  { token, fullName, headSha }: RepoAccess & { headSha: string },
): Promise<ReadChecks> {
  const path = `/repos/${fullName}/commits/${headSha}/check-runs?per_page=100`;
  const reply = checkRunsSchema.parse(await github.ghGetJson({ token, path, stage: "List check runs", repeats: true }));
  const checks = reply.check_runs.map(({ name, status, conclusion, html_url, details_url }): Check => {
    // An empty `html_url` is read as null, so `??` moves on to `details_url` for it as well.
    return { name, status, conclusion, source: "check_run", url: html_url ?? details_url };
  });
  // With 130 counted and 100 listed this gives 30. An absent count is read as 0, and without the
  // lower bound 0 - 100 would offset unread entries of the other source when the two are added.
  return { checks, unread: Math.max(0, reply.total_count - checks.length) };
}

export async function readPullRequestCommitStatuses(
  github: GithubApi,
  { token, fullName, headSha }: RepoAccess & { headSha: string },
): Promise<ReadChecks> {
  const path = `/repos/${fullName}/commits/${headSha}/status?per_page=100`;
  const reply = statusesSchema.parse(
    await github.ghGetJson({ token, path, stage: "List commit statuses", repeats: true }),
  );
  const checks = reply.statuses.map(({ context, state, target_url }): Check => {
    // A status has one field where a check run has two. "pending" becomes a check in progress
    // without a conclusion; any other state counts as completed and becomes the conclusion, so
    // "success" passes.
    const isPending = state === "pending";
    return {
      name: context,
      status: isPending ? "in_progress" : "completed",
      conclusion: isPending ? null : state,
      source: "status",
      url: target_url,
    };
  });
  return { checks, unread: Math.max(0, reply.total_count - checks.length) };
}
