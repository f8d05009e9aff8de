/*
 * Drives the GitHub tool routes through a served thread, with a test GitHub server whose replies
 * each test scripts. A test builds its thread with `pullRequestThread`, calls tools as the run
 * would, and compares both the answer and the requests that reached the server. Token and
 * `recordPosted` are mocks, so a test can also change the sign-in midway or read what was
 * remembered. `startedBy` rewrites the run's stored context between calls, and the calls after it
 * are answered by the new context.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { githubServer } from "#test/github-server.ts";
import { servedThread } from "#test/served-thread.ts";
import type { TokenResult } from "../github/token.ts";

type Replies = Parameters<typeof githubServer>[0];

/** A run whose thread opened these pull requests, in this order. */
async function pullRequestThread(pulls: [repo: string, status?: string][], reply: Replies = () => undefined) {
  const { github: api, requests } = await githubServer(reply);
  const recordPosted = vi.fn();
  const given: TokenResult = { ok: true, token: "made-up" };
  // `get` is a mock of its own so that a test can swap its answer later, as the signed-out case
  // does.
  const token = { get: vi.fn(async (): Promise<TokenResult> => given), invalidate: vi.fn() };
  const thread = await servedThread({ github: { api, token, recordPosted } });
  const { database, delivery } = thread.controller;
  pulls.forEach(([repoFullName, status = "open"], index) => {
    // Numbers follow the position across all repositories: the first pair becomes #1, the second
    // #2. That keeps them unique, so the update below can find its row by number alone. The last
    // pair counts as the newest.
    const number = index + 1;
    delivery.upsertPullRequest(thread.run.threadId, {
      repoFullName,
      headRepoFullName: repoFullName,
      headBranch: `tarn/${number}`,
      baseBranch: "main",
      number,
      url: `https://github.com/${repoFullName}/pull/${number}`,
      title: "Add hats",
      draft: false,
      headSha: null,
    });
    // The record handed to the upsert carries no status, so closed and merged ones are set in the
    // table directly.
    database.sqlite.prepare("UPDATE thread_prs SET status = ? WHERE pr_number = ?").run(status, number);
  });
  /** Has the run answer what happened on GitHub. */
  const startedBy = (context: object) =>
    database.sqlite
      .prepare("UPDATE runs SET github_context_json = ? WHERE id = ?")
      .run(JSON.stringify(context), thread.run.id);
  return { ...thread, requests, recordPosted, token, startedBy };
}

test("agents reach the repositories of their thread's pull requests and no others", async () => {
  const none = await pullRequestThread([]);
  // With no pull requests there is no repository in reach, and even a call that names nothing must
  // say so instead of asking for a commit or a number.
  for (const tool of ["github-pr-checks", "github-check-failures", "github-job-log"])
    expect(await none.call(tool)).toMatchObject({ status: "no_repo_installation" });

  // #1 in Shop/Hats is merged, #2 in shop/shoes is open. A merged pull request still keeps its
  // repository in reach, and the message below lists the newest first.
  const { call, requests, service } = await pullRequestThread([["Shop/Hats", "merged"], ["shop/shoes"]]);
  expect(service.tools).toContain("github_get_pr");
  const url = "https://github.com/other/secret/pull/1/files?w=1";
  expect(await call("github-pr", { url })).toEqual({
    status: "repo_not_connected",
    message: '"other/secret" is not connected in this scope. Connected repos: shop/shoes, Shop/Hats.',
  });
  expect(await call("github-pr", { url: "https://example.com/o/r/pull/1" })).toMatchObject({ status: "invalid_ref" });
  // The number alone doesn't tell which of the two repositories is meant.
  expect(await call("github-pr", { number: 1 })).toMatchObject({ status: "ambiguous_repo" });
  expect(await call("github-pr", { repo: "shop/hats" })).toMatchObject({ status: "invalid_ref" });
  // The repository is found despite the other spelling, but its one pull request is merged. The
  // next call gets a different status because its repository is out of reach altogether.
  expect(await call("github-pr-checks", { repo: "shop/hats" })).toMatchObject({ status: "no_open_pr" });
  expect(await call("github-pr-checks", { repo: "other/secret" })).toMatchObject({ status: "repo_not_connected" });
  expect(await call("github-job-log", { repo: "shop/hats" })).toMatchObject({ status: "invalid_ref" });
  // Each refusal above was reached before anything was sent to GitHub.
  expect(requests).toEqual([]);

  // The default reply scripts nothing, which reaches the route as a 404. The message carries the
  // stored spelling, Shop/Hats, not the one the call used.
  expect(await call("github-pr", { repo: "shop/hats", number: 9 })).toEqual({
    status: "pr_not_found",
    message: "PR #9 was not found on Shop/Hats (or the GitHub CLI login cannot see it).",
  });
  // A commit's name leads nowhere else.
  await call("github-check-failures", { repo: "shop/hats", headSha: "../../../other/secret/commits/main" });
  // The commit's name has to fill a single path segment: were its slashes sent as they are, the
  // path would climb out of /repos/Shop/Hats.
  expect(requests.at(-1)?.path).toMatch(/^\/repos\/Shop\/Hats\/commits\/[^/]+\/(?:check-runs|status)\?/);
});

test("a specialist of the forum reads the pull requests of its project, and answers none", async () => {
  const { agentOf, controller, project, service } = await pullRequestThread([["shop/hats"]], ({ path }) =>
    path === "/repos/shop/hats/pulls/1" ? { body: { number: 1, title: "Add hats", head: {}, base: {} } } : { body: [] },
  );
  // Starts another thread in the same project under the given agent, and takes its first run
  // through "preparing" to "running", because the tools want a running run.
  const start = (slug: string) => {
    const intent = { prompt: "Is it sound?", mode: "asking" as const };
    const request = { threadId: randomUUID(), projectId: project.id, intent };
    const { firstRun } = controller.threads.start(request, { agent: { slug, bind() {} } });
    controller.runs.transition(firstRun.id, "preparing");
    return controller.runs.transition(firstRun.id, "running");
  };
  const reviewer = await agentOf(start("reviewer"));
  expect(await service.grant(reviewer.run.id)).toMatchObject({ github: true });
  const { call } = await agentOf(reviewer.run);
  // The reviewer's own thread opened nothing, so #1 can only come from the project's other thread.
  expect(await call("github-pr", { number: 1 })).toMatchObject({ status: "ok", pr: { title: "Add hats" } });
  // A pair of status and text is how an `HttpError` arrives. A `GithubRefusal` would have come
  // back as an object with a status.
  expect(await call("github-reply-review", { number: 1, body: "Sound." })).toEqual([403, expect.any(String)]);
  expect(await service.grant(start("project_lead").id)).toMatchObject({ github: false });
});

test("without a name the newest open pull request is read, as it stands on GitHub", async () => {
  // #2 is newer but closed, so the checks must be read from #1.
  const { call, token } = await pullRequestThread([["shop/hats"], ["shop/hats", "closed"]], ({ path }) => {
    if (path === "/repos/shop/hats/pulls/1")
      return { body: { number: 1, mergeable: true, head: { sha: "abc", ref: "tarn/1" } } };
    // Only the commit status can be read. The check runs get a 401, and that has to fail the whole
    // call.
    return path.includes("/status") ? { body: {} } : { status: 401, body: { message: "Bad credentials" } };
  });
  // Checks that can't be read are not taken for none.
  expect(await call("github-pr-checks")).toEqual({
    status: "github_error",
    message: 'List check runs failed (401 Unauthorized): {"message":"Bad credentials"}',
  });
  // The 401 makes the route drop its token, so that the next call doesn't go on with a refused
  // one.
  expect(token.invalidate).toHaveBeenCalledOnce();
  // The sign-in's own message reaches the agent word for word.
  token.get.mockResolvedValue({ ok: false, state: "signed-out", message: "Sign in." });
  expect(await call("github-pr-checks")).toEqual({ status: "no_repo_installation", message: "Sign in." });
});

test("what an agent replies is marked and remembered as its own", async () => {
  const { call, controller, recordPosted, requests, run, startedBy } = await pullRequestThread([["shop/hats"]], () => ({
    status: 201,
    body: { id: 70, html_url: "https://github.com/shop/hats/pull/1#r70" },
  }));
  const reply = (body: object) => call("github-reply-review", body);
  // Neither the call nor the run names a pull request yet, so there is nothing to reply to.
  expect(await reply({ body: "Done." })).toMatchObject({ status: "no_review_context" });
  // The spaces around the words are gone before the marker is added. A named pull request without
  // a comment gets a top-level comment, hence the `issues` path below.
  expect(await reply({ body: " Done. ", number: 1 })).toEqual({
    status: "replied",
    repo: "shop/hats",
    number: 1,
    commentId: null,
    url: "https://github.com/shop/hats/pull/1#r70",
  });
  expect(requests.at(-1)).toMatchObject({
    path: "/repos/shop/hats/issues/1/comments",
    body: { body: "Done.\n\n<!-- tarn-local -->" },
  });

  startedBy({ trigger: "review_feedback", repoFullName: "shop/hats", prNumber: 1, installationId: 0, commentId: 7 });
  // Pull request and comment 7 now come from the run's context, so the reply goes into that
  // comment's thread. The marker is already in the words and must not be added twice.
  await reply({ body: "Done.<!-- tarn-local -->" });
  expect(requests.at(-1)).toMatchObject({
    path: "/repos/shop/hats/pulls/1/comments/7/replies",
    body: { body: "Done.<!-- tarn-local -->" },
  });
  // The server answers both posts with id 70, so the two records differ only in their kind. The
  // refused first reply left none.
  const posted = { id: 70, key: { repoFullName: "shop/hats", number: 1 }, threadId: run.threadId, runId: run.id };
  expect(recordPosted.mock.calls).toEqual([
    [{ kind: "issue_comment", ...posted }],
    [{ kind: "review_comment", ...posted }],
  ]);
  controller.runs.transition(run.id, "done");
  expect(await reply({ body: "Done." })).toEqual([403, "Only an active run may answer or resolve a review."]);
});

test("a run that answers a review resolves only what it was started for", async () => {
  // A thread that starts at comment 7. The one scripted body serves both the search for the thread
  // and its resolution.
  const thread = { id: "A", comments: { nodes: [{ databaseId: 7 }] } };
  const { call, startedBy } = await pullRequestThread([["shop/hats"]], () => ({
    body: {
      data: {
        repository: { pullRequest: { reviewThreads: { nodes: [thread] } } },
        resolveReviewThread: { thread: { isResolved: true } },
      },
    },
  }));
  const resolve = (body: object) => call("github-resolve-review-thread", body);
  // A pull request has no thread of its own to resolve, so a comment must be named. Comment 8 then
  // finds no thread, and 7 does.
  expect(await resolve({ number: 1 })).toMatchObject({ status: "invalid_ref" });
  expect(await resolve({ number: 1, commentId: 8 })).toMatchObject({ status: "thread_not_found" });
  expect(await resolve({ number: 1, commentId: 7 })).toMatchObject({ status: "resolved", repo: "shop/hats" });

  const context = { trigger: "review_feedback", repoFullName: "shop/hats", prNumber: 1, installationId: 0 };
  startedBy({ ...context, commentId: 7 });
  // An empty call takes everything from the context. Naming comment 8 instead leaves what the run
  // was started for and is refused, though it is the same pull request.
  expect(await resolve({})).toMatchObject({ status: "resolved", commentId: 7 });
  expect(await resolve({ commentId: 8 })).toMatchObject({ status: "resolution_not_allowed" });
  // Now even the run's own comment may not be resolved.
  startedBy({ ...context, commentId: 7, resolutionAllowed: false });
  expect(await resolve({})).toMatchObject({ message: expect.stringContaining("discussion-only") });
});
