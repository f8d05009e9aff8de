/*
 * Reads how a thread's pull request stands and closes it on request. Both operations first look
 * the number up among the thread's stored pull requests, so an unknown one is refused before
 * GitHub is asked for anything. Reading uses the GitHub API with the token that the token source
 * hands out. Closing uses the GitHub CLI, then updates the stored record and announces the change.
 * A missing token or a failed request reaches the caller as DeliveryRefused.
 */
import type { PullRequestStatus } from "#ipc/delivery.ts";
import type { Log } from "#lib/log.ts";
import type { GithubApi } from "#lib/runtime/github/github-api.ts";
import { outcomeOf } from "#lib/runtime/github/merge-readiness.ts";
import { getPullRequestStatus } from "#lib/runtime/github/pull-request-status.ts";
import type { ReviewState } from "#lib/runtime/github/review-threads.ts";
import { fetchPullRequestReviewState } from "#lib/runtime/github/review-threads.ts";
import { cutText } from "#shared/cut-text.ts";
import { GH_MISSING } from "../base/tool-process.ts";
import { DeliveryRefused } from "../delivery/delivery-refused.ts";
import type { GithubCli } from "../delivery/github-cli.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import type { ThreadPullRequest } from "../storage/delivery/delivery-records.ts";
import { digestExcerpt } from "./review-text.ts";
import type { GithubToken } from "./token.ts";
import { isUnauthorized } from "./token.ts";

type ThreadPullRequestsOptions = {
  delivery: Delivery;
  api: GithubApi;
  token: Pick<GithubToken, "get" | "invalidate">;
  gh: GithubCli;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
};

type Named = { threadId: string; repoDir: string; number: number };

const MOST_CHECKS = 200;
const MOST_THREADS = 100;
const NAME_LENGTH = 255;
const URL_LENGTH = 2_000;

/** What the person sees of their threads' pull requests, and does to them. */
export class ThreadPullRequests {
  readonly #options: ThreadPullRequestsOptions;

  constructor(options: ThreadPullRequestsOptions) {
    this.#options = options;
  }

  async status(named: Named): Promise<PullRequestStatus> {
    const { api, log, token: tokens } = this.#options;
    const { number: prNumber, repoFullName: fullName } = this.#find(named);
    const given = await tokens.get();
    // Thrown before the try below, so the caller gets the token's own message and not the general
    // one about GitHub.
    if (!given.ok) throw new DeliveryRefused(given.message);
    const pull = { token: given.token, fullName, prNumber };
    try {
      // The two reads run side by side, and if one fails no half-filled status is returned.
      const [status, review] = await Promise.all([
        getPullRequestStatus(api, pull),
        fetchPullRequestReviewState(api, pull),
      ]);
      const { canMerge, merged, mergeable, mergeBlockReason, state } = status;
      const { failed, passed, pending } = status.checks;
      // Failed runs come before pending ones, so the cut to MOST_CHECKS drops pending ones first:
      // of 150 failed and 100 pending, all 150 and 50 pending remain. The counts are taken before
      // the cut. A URL that is too long becomes null, since a shortened one would lead elsewhere.
      const open = (["failed", "pending"] as const).flatMap((outcome) =>
        status.checks.runs
          .filter((run) => outcomeOf(run) === outcome)
          .map(({ name, url }) => ({
            name: cutText(name, NAME_LENGTH),
            url: url && url.length <= URL_LENGTH ? url : null,
            failed: outcome === "failed",
          })),
      );
      const checks = { passed, failed, pending, open: open.slice(0, MOST_CHECKS) };
      return { state, merged, mergeable, canMerge, mergeBlockReason, checks, review: reviewOf(review) };
    } catch (error) {
      // Other failures, such as a 404, keep the token. After a refusal the next call reads a new
      // one.
      if (isUnauthorized(error)) tokens.invalidate();
      log(`Reading how ${fullName}#${prNumber} stands failed.`, error);
      throw new DeliveryRefused(`GitHub did not tell how #${prNumber} stands. It is asked again soon.`);
    }
  }

  /** The branch stays, there and here. */
  async close(named: Named): Promise<{ closed: true }> {
    const { changed, delivery, gh } = this.#options;
    const pull = this.#find(named);
    const answer = await gh(["pr", "close", String(pull.number), "--repo", pull.repoFullName]);
    if (!answer) throw new DeliveryRefused(GH_MISSING);
    // An empty stderr is taken for a timeout. The outcome is unknown then, so the stored record
    // stays as it is.
    if (answer.exitCode !== 0)
      throw new DeliveryRefused(
        answer.stderr.trim().replace(/^X /, "") || "GitHub CLI took too long. Look on GitHub whether it is closed.",
      );
    // The record is updated before the announcement, so whoever looks again finds it closed.
    delivery.forRepo(named.repoDir).syncPullRequest(named.threadId, pull, { ...pull, status: "closed" });
    changed(named.threadId);
    return { closed: true };
  }

  /** A window reaches the pull requests of its threads alone. */
  #find({ number, repoDir, threadId }: Named): ThreadPullRequest {
    const pulls = this.#options.delivery.forRepo(repoDir).pullRequests(threadId);
    const pull = pulls.find((known) => known.number === number);
    if (!pull) throw new DeliveryRefused(`This thread has no pull request #${number}.`);
    return pull;
  }
}

/**
 * Only the first MOST_THREADS unresolved threads are passed on, each with an excerpt in place of
 * its whole body.
 */
function reviewOf({ reviewDecision: decision, unresolvedThreads }: ReviewState): PullRequestStatus["review"] {
  const threads = unresolvedThreads.slice(0, MOST_THREADS).map(({ author, body, commentId, line, path }) => ({
    commentId,
    excerpt: digestExcerpt(body),
    author,
    path,
    line,
  }));
  return { decision, threads };
}
