/*
 * Serves the GitHub tools of a thread's agent: reading pull requests, checks and job logs,
 * replying to reviews and resolving their threads. A call is parsed, its repository is narrowed to
 * those of the thread's pull requests, and only then does `withToken` fetch a token and ask
 * GitHub. Whatever goes wrong with GitHub becomes a `GithubRefusal`, which `route` returns as an
 * ordinary answer with a status the agent can act on. The two writing tools also demand a running
 * run and fall back on the review the run was started for.
 */
import type { z } from "zod";
import { sameRepo } from "#lib/agent-runs/pr-stage/github-full-name.ts";
import {
  githubCheckFailuresBody,
  githubJobLogBody,
  githubPrBody,
  githubPrChecksBody,
  githubReplyReviewBody,
  githubResolveReviewThreadBody,
} from "#lib/mcp/tools/github.ts";
import type { CommitAccess } from "#lib/runtime/github/actions-jobs.ts";
import { fetchCheckFailureContext } from "#lib/runtime/github/check-failures.ts";
import { postPrComment, replyToReviewComment } from "#lib/runtime/github/comments.ts";
import type { GithubApi } from "#lib/runtime/github/github-api.ts";
import { GithubRefusal } from "#lib/runtime/github/github-refusal.ts";
import { readJobLog } from "#lib/runtime/github/job-log.ts";
import { fetchHeadSha, getPullRequestDetails } from "#lib/runtime/github/pull-request-details.ts";
import { PullRequestError } from "#lib/runtime/github/pull-request-error.ts";
import { prRefFromArgs, prRefFromUrlOrNumber, selectScopedRepo } from "#lib/runtime/github/pull-request-ref.ts";
import { getPullRequestStatus } from "#lib/runtime/github/pull-request-status.ts";
import { resolveReviewThreadForComment } from "#lib/runtime/github/review-threads.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { ReviewTarget } from "../github/run-context.ts";
import { LOCAL_COMMENT_MARKER, parseGithubReviewRunContext } from "../github/run-context.ts";
import type { GithubToken } from "../github/token.ts";
import { isUnauthorized } from "../github/token.ts";
import type { ThreadPullRequest } from "../storage/delivery/delivery-records.ts";
import type { PostedComment } from "../storage/github-watch.ts";
import type { Caller } from "./host/callers.ts";
import { assertRunning } from "./host/callers.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";
import { assertMayResolve, assertMayResolveTarget } from "./review-targets.ts";

const INACTIVE = "Only an active run may answer or resolve a review.";

export type AgentGithub = {
  api: GithubApi;
  token: Pick<GithubToken, "get" | "invalidate">;
  /** Remembers what was written in the person's name, so that nobody takes it for a reviewer's words. */
  recordPosted(posted: PostedComment): void;
};

type GithubRoutesOptions = {
  github: AgentGithub;
  /** The thread's pull requests, the newest first. Agents reach their repositories alone. */
  pullRequests(threadId: string): Pick<ThreadPullRequest, "number" | "repoFullName" | "status">[];
};

/**
 * The fields with which both the check failures and the job log name their commit.
 */
type NamedCommit = Pick<z.infer<typeof githubCheckFailuresBody>, "headSha" | "prNumber" | "prUrl" | "repo">;

/**
 * Runs the work with a current token. What the work throws leaves as a `GithubRefusal`.
 */
type WithToken = <Result>(work: (token: string) => Promise<Result>) => Promise<Result>;

type Answer = (caller: Caller, body: unknown, withToken: WithToken) => Promise<{ status: string }>;

/** Lets agents read their thread's pull requests, answer reviews and resolve them, as the person on GitHub. */
export function githubRoutes({ github, pullRequests }: GithubRoutesOptions): Route[] {
  const { api, token: tokens } = github;
  // Picks the one repository a call may use, or throws if none fits or several do. Repeated names
  // are dropped so that two pull requests of one repository don't make it ambiguous. The result
  // has the stored spelling: "shop/hats" gives "Shop/Hats". Use the result for requests, not the
  // name from the call.
  const scoped = ({ threadId }: Caller, fullName: string | undefined) =>
    selectScopedRepo([...new Set(pullRequests(threadId).map(({ repoFullName }) => repoFullName))], fullName);

  const route = (name: string, kind: string, answer: Answer) => {
    const withToken: WithToken = async (work) => {
      // The token is asked for anew with each call of `withToken`, so a sign-in or sign-out counts
      // from the next one on.
      const given = await tokens.get();
      if (!given.ok) throw new GithubRefusal("no_repo_installation", given.message);
      try {
        return await work(given.token);
      } catch (error) {
        // This has to come before the error is reworded, as a `GithubRefusal` no longer shows that
        // it was a 401.
        if (isUnauthorized(error)) tokens.invalidate();
        throw githubRefusal(error, kind);
      }
    };
    return toolRoute(`POST /api/thread-mcp/${name}`, async (caller, body) => {
      try {
        return await answer(caller, body, withToken);
      } catch (error) {
        // An `HttpError` from parsing or from `assertRunning` goes on to the host and keeps its
        // HTTP status. Only refusals turn into answers.
        if (!(error instanceof GithubRefusal)) throw error;
        const { status, message } = error;
        return { status, message };
      }
    });
  };

  /** Reads of the commit that is named, or of the newest one of the pull request that is. */
  const readCommit = (
    caller: Caller,
    withToken: WithToken,
    named: NamedCommit,
    read: (commit: CommitAccess, prNumber: number | undefined) => Promise<object>,
  ) => {
    // The pull request may be missing here, since a `headSha` is enough.
    const { fullName, prNumber } = prRefFromArgs({ url: named.prUrl, number: named.prNumber, repo: named.repo });
    // The repository is settled before a token is fetched, so a call out of reach never gets to
    // GitHub.
    const repo = scoped(caller, fullName);
    return withToken(async (token) => {
      const access = { token, fullName: repo };
      // A named commit wins over a named pull request and saves the lookup. An empty `headSha`
      // counts as not named. With neither, the result is false and the call is refused.
      const headSha = named.headSha || (prNumber !== undefined && (await fetchHeadSha(api, { ...access, prNumber })));
      if (!headSha)
        throw new GithubRefusal("invalid_ref", "Provide `headSha`, or identify a PR with `prUrl` or `prNumber`.");
      return { status: "ok", repo, headSha, ...(await read({ ...access, headSha }, prNumber)) };
    });
  };

  // Finds the pull request meant by a call that names none, at most a repository.
  const newestOpen = (caller: Caller, repo: string | undefined) => {
    const pulls = pullRequests(caller.threadId);
    const isMeant = (repoFullName: string) => !repo || sameRepo(repoFullName, repo);
    // The list has the newest first, so the first match is the newest open one: with #2 closed and
    // #1 open, it is #1.
    const open = pulls.find(({ repoFullName, status }) => status === "open" && isMeant(repoFullName));
    if (open) return { fullName: open.repoFullName, prNumber: open.number };
    // One out of reach has another reason.
    if (repo || pulls.length === 0) scoped(caller, repo);
    // What gets here has a repository in reach but no open pull request. `scoped` was called above
    // only for what it throws. It is skipped when no repository is named and there are pull
    // requests, because several repositories would then be reported as ambiguous.
    throw new GithubRefusal(
      "no_open_pr",
      "This thread has no open pull request — name one with `prUrl`, or `prNumber` (plus `repo` when the project has several connected repos).",
    );
  };

  /** What a reply or a resolution is about: what is named, or else what the run was started for. */
  const reviewTarget = (caller: Caller, named: z.infer<typeof githubResolveReviewThreadBody>): ReviewTarget => {
    const { url, number, commentId = null } = named;
    // Naming a pull request sets the run's context aside entirely, its comment included. A reply
    // with just `number` is therefore a top-level comment, even in a run that was started by
    // comment 7.
    if (url || number !== undefined) {
      const { fullName, prNumber } = prRefFromUrlOrNumber(named);
      return { repoFullName: scoped(caller, fullName), prNumber, commentId };
    }
    const context = parseGithubReviewRunContext(caller.run.githubContext);
    // A `commentId` alone changes only the comment and keeps the context's pull request: 8 in a
    // run started by 7 gives comment 8 there.
    if (context) return { ...context, commentId: commentId ?? context.commentId };
    throw new GithubRefusal(
      "no_review_context",
      "This run has no PR review context of its own — name the pull request with `url`, or `number` (plus `repo` as owner/name when the project has several connected repos).",
    );
  };

  return [
    route("github-pr", "Pull request", async (caller, body, withToken) => {
      const { fullName, prNumber } = prRefFromUrlOrNumber(parseBody(githubPrBody, body));
      const repo = scoped(caller, fullName);
      const pr = await withToken((token) =>
        getPullRequestDetails(api, { token, fullName: repo, prNumber, includeReviewState: true }).catch((error) => {
          // Caught here, ahead of the general wording in `githubRefusal`, to name the pull request
          // and the repository. Other errors go on, so that `withToken` still sees a 401.
          if (!isNotFound(error)) throw error;
          throw new GithubRefusal(
            "pr_not_found",
            `PR #${prNumber} was not found on ${repo} (or the GitHub CLI login cannot see it).`,
          );
        }),
      );
      return { status: "ok", pr };
    }),

    route("github-pr-checks", "Pull request checks", async (caller, body, withToken) => {
      const { prUrl: url, prNumber: number, repo } = parseBody(githubPrChecksBody, body);
      const pull = url || number !== undefined ? prRefFromUrlOrNumber({ url, number, repo }) : newestOpen(caller, repo);
      // A pull request named by the call hasn't been checked against the thread yet. One from
      // `newestOpen` passes again with the same name.
      const fullName = scoped(caller, pull.fullName);
      const { prNumber } = pull;
      const checks = await withToken((token) => getPullRequestStatus(api, { token, fullName, prNumber }));
      return { status: "ok", checks };
    }),

    route("github-check-failures", "Check failures", async (caller, body, withToken) => {
      // The limits are taken out, and what remains in `named` is what `readCommit` needs to find
      // the commit.
      const { maxRuns, maxAnnotationsPerRun, maxChars, ...named } = parseBody(githubCheckFailuresBody, body);
      // Null says that the commit was named without a pull request.
      return readCommit(caller, withToken, named, async (commit, prNumber) => ({
        prNumber: prNumber ?? null,
        checks: await fetchCheckFailureContext(api, { ...commit, maxRuns, maxAnnotationsPerRun, maxChars }),
      }));
    }),

    route("github-job-log", "Job log", async (caller, body, withToken) => {
      const { job, pattern, context, maxMatches, maxChars, ...named } = parseBody(githubJobLogBody, body);
      return readCommit(caller, withToken, named, (commit) =>
        readJobLog(api, commit, { job, pattern, context, maxMatches, maxChars }),
      );
    }),

    route("github-reply-review", "Review reply", async (caller, body, withToken) => {
      // Checked before the body is read, so an inactive run gets the 403 whatever it sends.
      assertRunning(caller, INACTIVE);
      const { body: words, ...named } = parseBody(githubReplyReviewBody, body);
      const { repoFullName, prNumber, commentId } = reviewTarget(caller, named);
      // The marker is what tells an agent's comment from the person's own, as both are written
      // under the same login. Words that already hold it stay as they are.
      const marked = words.includes(LOCAL_COMMENT_MARKER) ? words : `${words}\n\n${LOCAL_COMMENT_MARKER}`;
      const posted = await withToken((token) => {
        const comment = { token, fullName: repoFullName, prNumber, body: marked };
        // Without a comment the words go to the pull request's conversation, otherwise into that
        // comment's thread.
        return commentId === null ? postPrComment(api, comment) : replyToReviewComment(api, { ...comment, commentId });
      });
      // Remembered only once GitHub has taken the comment and given it an id. Without an id there
      // is nothing to recognise it by later, but the reply still counts as posted.
      if (posted.id !== null)
        github.recordPosted({
          kind: commentId === null ? "issue_comment" : "review_comment",
          id: posted.id,
          key: { repoFullName, number: prNumber },
          threadId: caller.threadId,
          runId: caller.run.id,
        });
      return { status: "replied", repo: repoFullName, number: prNumber, commentId, url: posted.url };
    }),

    route("github-resolve-review-thread", "Review thread", async (caller, body, withToken) => {
      assertRunning(caller, INACTIVE);
      const named = parseBody(githubResolveReviewThreadBody, body);
      const context = parseGithubReviewRunContext(caller.run.githubContext);
      // Asked first, as it depends on the run's context alone. The second check needs the target,
      // because a call may name another comment than the one the run was started for.
      assertMayResolve(context);
      const target = reviewTarget(caller, named);
      assertMayResolveTarget(context, target);
      const { repoFullName: repo, prNumber: number, commentId } = target;
      // A reply can do without a comment, a resolution can't: threads are found by the comment
      // they start with.
      if (commentId === null)
        throw new GithubRefusal(
          "invalid_ref",
          "No review thread named. Pass the `commentId` of the thread to resolve (each entry in `unresolvedReviewThreads` from `github_get_pr` carries one). A top-level PR comment has no thread to resolve.",
        );
      const thread = { fullName: repo, prNumber: number, commentId };
      // A false result is no error of GitHub's: no open thread starts at this comment.
      if (await withToken((token) => resolveReviewThreadForComment(api, { token, ...thread })))
        return { status: "resolved", repo, number, commentId };
      throw new GithubRefusal(
        "thread_not_found",
        `No open review thread on ${repo}#${number} starts at comment ${commentId} — it may already be resolved, or the id may not be an inline review comment.`,
      );
    }),
  ];
}

/** The sentence with which an agent hears of a failure. */
function githubRefusal(error: unknown, kind: string): GithubRefusal {
  // A refusal already has its own status, such as `pr_not_found`, and must not be reworded as a
  // general one.
  if (error instanceof GithubRefusal) return error;
  if (isNotFound(error))
    return new GithubRefusal("not_found", `${kind} was not found or the GitHub App installation lost access.`);
  return new GithubRefusal("github_error", sentenceOf(error, "GitHub could not be asked."));
}

function isNotFound(error: unknown): boolean {
  return error instanceof PullRequestError && error.statusCode === 404;
}
