import { expect, test, vi } from "vitest";
import { PRODUCT_HANDBOOK_GUIDE } from "#lib/agent-runs/guidance/product-handbook.ts";
import { servedThread } from "#test/served-thread.ts";
import type { AgentDelivery } from "./delivery-routes.ts";

/** Every way of delivery answers with these results. */
async function delivering(...results: object[]) {
  // One mock stands behind all three methods, so a call count covers them together. The cast lets
  // a test pass just the fields that it needs.
  const deliver = vi.fn(async () => ({ results }) as never);
  const delivery: AgentDelivery = { commit: deliver, push: deliver, pullRequest: deliver };
  return { deliver, ...(await servedThread({ delivery })) };
}

/**
 * These two refusals part ways in the routes: "busy" is reported as a failure, and "no-commits" is
 * dropped. Each test adds the `dir` itself.
 */
const busy = { status: "refused", reason: "busy", message: "Wait." };
const noCommits = { status: "refused", reason: "no-commits", message: "Commit first." };

test("an agent's commit takes everything, in the words that it chose", async () => {
  const commit = { sha: "abc", shortSha: "a", message: "Add hats", branchName: "tarn/hats", files: [] };
  const counts = { filesChanged: 1, additions: 2, deletions: 0 };
  const { call, deliver, run } = await delivering(
    { status: "committed", dir: "", commit: { ...commit, ...counts }, skipped: [] },
    { status: "no-changes", dir: "app", skipped: [{ path: "current", reason: "symlink" }] },
    {
      status: "hook-failed",
      dir: "lib",
      blockedBy: "pre-commit hook",
      fixable: true,
      output: "No.",
      followUpRunId: null,
    },
    { ...busy, dir: "web" },
  );
  // Naming paths is refused before delivery is reached, so nothing gets committed by half.
  expect(await call("commit", { subject: "Add hats", paths: ["a"] })).toMatchObject({ status: "refused" });
  expect(deliver).not.toHaveBeenCalled();
  // The subject arrives trimmed, the blank body is dropped, "." turns into the folder "" and the
  // empty `paths` counts as left out.
  expect(await call("commit", { subject: " Add hats ", body: " ", repos: ["."], paths: [] })).toEqual({
    status: "committed",
    commits: [{ repo: ".", sha: "abc", shortSha: "a", message: "Add hats", branch: "tarn/hats", ...counts }],
    skipped: [{ repo: "web", reason: "Wait.", kind: "failed" }],
    hookFailed: [{ repo: "lib", output: "No.", blockedBy: "pre-commit hook", fixable: true }],
    leftOut: [{ repo: "app", path: "current", reason: "symlink" }],
  });
  const given = { subject: "Add hats" };
  expect(deliver).toHaveBeenCalledExactlyOnceWith(run.threadId, { runId: run.id, given, repoDirs: [""] });
});

test("what came to nothing is not called done, and an empty list of repositories means all", async () => {
  const { call, deliver, run } = await delivering({ ...busy, dir: "" });
  const statuses = { commit: "not_committed", "push-branch": "not_pushed", "open-pr": "not_opened" };
  for (const [tool, status] of Object.entries(statuses)) {
    expect(await call(tool, { subject: "Add hats", repos: [] })).toMatchObject({ status });
    expect(deliver).toHaveBeenLastCalledWith(run.threadId, expect.objectContaining({ repoDirs: undefined }));
  }
});

test("what has no commit yet is no failure while there is something else to tell", async () => {
  const none = await delivering({ ...noCommits, dir: "" });
  for (const tool of ["push-branch", "open-pr"]) expect(await none.call(tool)).toMatchObject({ status: "no_commits" });
  // A wrong type fails in the schema with 400. The next call is well formed, so its stack gets an
  // ordinary answer with a status.
  expect(await none.call("open-pr", { stack: [{}], title: 1 })).toEqual([400, expect.stringContaining("title")]);
  expect(await none.call("open-pr", { stack: [{}] })).toMatchObject({ status: "stack_refused" });

  const pushed = { status: "pushed", dir: "", remote: "origin", branch: "tarn/hats", sha: "abc", forced: false };
  const { call, controller, deliver, run } = await delivering(
    pushed,
    { ...noCommits, dir: "lib" },
    { ...busy, dir: "app" },
  );
  // "lib" has no commits and appears nowhere, while "app" was busy and is told as failed. One
  // pushed repository is enough for "pushed".
  expect(await call("push-branch")).toEqual({
    status: "pushed",
    pushed: [{ repo: ".", branch: "tarn/hats", remote: "origin", sha: "abc" }],
    skipped: [],
    failed: [{ repo: "app", reason: "Wait." }],
  });
  // An ordinary error from delivery becomes a 409 with its own message.
  deliver.mockRejectedValueOnce(new Error("This thread has no copy of its folder yet."));
  expect(await call("push-branch")).toEqual([409, "This thread has no copy of its folder yet."]);
  controller.runs.transition(run.id, "done");
  expect(await call("push-branch")).toEqual([403, expect.stringContaining("Only an active run may commit")]);
});

test("agents have the tools for what they tell people of deliveries", async () => {
  const { service } = await delivering();
  expect(service.tools).toContain("thread_commit");
  expect(PRODUCT_HANDBOOK_GUIDE).toContain("merges that branch into theirs");
});
