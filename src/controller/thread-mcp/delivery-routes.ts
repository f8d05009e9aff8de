/*
 * Turns an agent's calls to commit, push or open a pull request into calls to the thread's
 * delivery, and its results into answers by repository. Each route parses its body, maps
 * repository names to folders, calls delivery and sorts the results by status. Several
 * repositories can end differently in one call, so an answer carries successes and failures side
 * by side. `deliveryRoute` wraps all three: it demands a running run and turns unexpected errors
 * into 409.
 */
import type { CommitResult, PullRequestResult, PushResult } from "#ipc/delivery.ts";
import { commitBody, openPrBody, pushBody } from "#lib/mcp/tools/delivery.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { LocalDelivery } from "../delivery/local-delivery.ts";
import type { Caller } from "./host/callers.ts";
import { assertRunning } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

export type AgentDelivery = Pick<LocalDelivery, "commit" | "push" | "pullRequest">;

/** An agent that made more such files made them on purpose. */
const MOST_LEFT_OUT = 100;

/**
 * Push and pull request share this answer. It is given when no repository succeeded and none
 * failed for a reason worth telling.
 */
const NO_COMMITS = {
  status: "no_commits",
  message: "Nothing is committed on the thread branch yet: commit with thread_commit first.",
};

/** Lets agents commit their thread's work, push it and open a pull request for it. */
export function deliveryRoutes(delivery: AgentDelivery): Route[] {
  return [
    deliveryRoute("POST /api/thread-mcp/commit", async ({ run, threadId }, body) => {
      const { subject, body: details, repos, paths } = parseBody(commitBody, body);
      // An empty list passes, since it asks for nothing in particular.
      if (paths?.length)
        return {
          status: "refused",
          message:
            "Tarn Local commits every change in the copy at once; it cannot commit some paths only yet. Commit without `paths`.",
        };
      // A body of blanks is left out altogether; any other is passed on untrimmed.
      const given = { subject, ...(details?.trim() && { body: details }) };
      const { results } = await delivery.commit(threadId, { runId: run.id, given, repoDirs: repoDirs(repos) });
      const commits = results.flatMap((result) => {
        if (result.status !== "committed") return [];
        const { sha, shortSha, message, branchName: branch, filesChanged, additions, deletions } = result.commit;
        return [{ repo: repoName(result), sha, shortSha, message, branch, filesChanged, additions, deletions }];
      });
      // Refusals of a commit go under `skipped` with a kind, whereas the other two routes list
      // theirs under `failed`.
      const skipped = refusals(results).map((refused) => ({ ...refused, kind: "failed" }));
      const hookFailed = results.flatMap((result) => {
        if (result.status !== "hook-failed") return [];
        const { output, blockedBy, fixable } = result;
        return [{ repo: repoName(result), output, blockedBy, fixable }];
      });
      // Not every kind of result has a `skipped` list, hence the test with `in`. A repository
      // without a commit can still have files that were left out.
      const leftOut = results.flatMap((result) =>
        "skipped" in result ? result.skipped.map(({ path, reason }) => ({ repo: repoName(result), path, reason })) : [],
      );
      // If files were left out and nothing else happened, the answer is "not_committed" with their
      // list, not "no_changes".
      if (commits.length + skipped.length + hookFailed.length + leftOut.length === 0)
        return { status: "no_changes", message: "There are no uncommitted changes in the copy." };
      return {
        status: commits.length > 0 ? "committed" : "not_committed",
        commits,
        skipped,
        hookFailed,
        leftOut: leftOut.slice(0, MOST_LEFT_OUT),
      };
    }),
    deliveryRoute("POST /api/thread-mcp/push-branch", async ({ threadId }, body) => {
      const { repos } = parseBody(pushBody, body);
      // Unlike a commit, a push is not given the run, just the thread and the folders.
      const { results } = await delivery.push(threadId, { repoDirs: repoDirs(repos), unasked: true });
      const pushed = results.flatMap((result) => {
        if (result.status !== "pushed") return [];
        const { branch, remote, sha } = result;
        return [{ repo: repoName(result), branch, remote, sha }];
      });
      const failed = refusals(results);
      if (pushed.length + failed.length === 0) return NO_COMMITS;
      // `skipped` is empty by design of the answer: a repository without commits is passed over
      // silently, and other refusals stand in `failed`.
      return { status: pushed.length > 0 ? "pushed" : "not_pushed", pushed, skipped: [], failed };
    }),
    deliveryRoute("POST /api/thread-mcp/open-pr", async ({ threadId }, body) => {
      const { body: text, draft, repos, stack, title } = parseBody(openPrBody, body);
      if (stack?.length)
        return {
          status: "stack_refused",
          message:
            "Tarn Local opens one pull request per repository; stacked pull requests are not available here yet. Call again without `stack`.",
        };
      const { results } = await delivery.pullRequest(threadId, {
        repoDirs: repoDirs(repos),
        draft,
        title,
        body: text,
        unasked: true,
      });
      const prs = results.flatMap((result) => {
        // Whatever is not refused carries a pull request, be it new or found to exist already.
        if (result.status === "refused") return [];
        // This `draft` is the state of the pull request itself and hides the one that the agent
        // asked for. The two can differ when the pull request existed before.
        const { draft, number: prNumber, url: prUrl } = result.pullRequest;
        return [{ repo: repoName(result), prNumber, prUrl, existing: result.status === "existing", draft }];
      });
      const failed = refusals(results);
      if (prs.length + failed.length === 0) return NO_COMMITS;
      return { status: prs.length > 0 ? "opened" : "not_opened", prs, skipped: [], failed };
    }),
  ];
}

/**
 * The check for a running run stands before the `try`, so its error keeps its own status.
 */
function deliveryRoute(key: string, answer: (caller: Caller, body: unknown) => Promise<object>): Route {
  return toolRoute(key, async (caller, body) => {
    assertRunning(caller, "Only an active run may commit, push or open a pull request for its thread.");
    try {
      // Without `await` here, a rejected promise would slip past the `catch` and miss the 409.
      return await answer(caller, body);
    } catch (error) {
      // An HttpError, such as one for a body that doesn't parse, passes through unchanged.
      throw error instanceof HttpError ? error : new HttpError(409, sentenceOf(error, "Delivery failed."));
    }
  });
}

/**
 * Agents name the project's own repository ".", since they name every other one by its folder. An empty list is how some
 * of them leave an argument out.
 */
function repoDirs(repos: readonly string[] = []): string[] | undefined {
  // [".", "lib"] becomes ["", "lib"]. An empty list becomes undefined, not an empty choice of
  // repositories.
  return repos.length > 0 ? repos.map((repo) => (repo === "." ? "" : repo)) : undefined;
}

/**
 * The way back from `repoDirs`: the folder "" is told as ".", so an agent can pass the name in its
 * next call.
 */
function repoName({ dir }: { dir: string }): string {
  return dir || ".";
}

/** Why there was nothing to do for a repository is no failure. */
function refusals(
  results: readonly (CommitResult | PushResult | PullRequestResult)[],
): { repo: string; reason: string }[] {
  // "no-commits" is filtered out here, which is why callers can take an empty list together with
  // no success to mean that there was nothing to do.
  return results.flatMap((result) =>
    result.status === "refused" && result.reason !== "no-commits"
      ? [{ repo: repoName(result), reason: result.message }]
      : [],
  );
}
