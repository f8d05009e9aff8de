/*
 * Pins down how checks are merged by name, which reason for not merging comes first, and what
 * happens when checks are read in part or not at all. The first two tests call the pure functions
 * with made-up values. The last goes through `getPullRequestStatus` and a server, so it also
 * covers the schemas' defaults and the counting of unread checks.
 */
import { expect, test } from "vitest";
import { githubServer } from "#test/github-server.ts";
import type { Check } from "./merge-readiness.ts";
import { mergeReadiness, summarizeChecks } from "./merge-readiness.ts";
import { getPullRequestStatus } from "./pull-request-status.ts";

const check = (name: string, conclusion: string | null, source: Check["source"] = "check_run"): Check => ({
  name,
  status: conclusion === null ? "in_progress" : "completed",
  conclusion,
  source,
  url: null,
});

test("of checks with one name the worst counts", () => {
  // The two "ci" are equally good, so the later one, a check run, stays. For "build" the failure
  // stays although a success follows. "docs" is neutral and counts in the total alone, which is
  // why 1 + 1 + 1 falls short of 4.
  const checks = [
    check("ci", "success", "status"),
    check("ci", "success"),
    check("build", "failure"),
    check("build", "success"),
    check("lint", null),
    check("docs", "neutral"),
  ];
  expect(summarizeChecks(checks)).toMatchObject({
    total: 4,
    passed: 1,
    failed: 1,
    pending: 1,
    runs: [{ name: "ci", source: "check_run" }, { conclusion: "failure" }, { name: "lint" }, { name: "docs" }],
  });
});

// The rows follow the order in which reasons are tried. The first would also fit "PR is closed",
// and the fifth also has a pending check, so both show which reason wins.
test.each([
  [{ merged: true, state: "closed" }, "Already merged"],
  [{ state: "closed" }, "PR is closed"],
  [{ mergeable: false }, "Merge conflicts"],
  [{ mergeable: null }, "Mergeability pending"],
  [{ failed: 1, pending: 1 }, "1 check failed"],
  [{ failed: 2 }, "2 checks failed"],
  [{ pending: 1 }, "Checks still running"],
  [{ unread: 1 }, "Not all checks could be read"],
  [{ mergeableState: "blocked" }, "Blocked by branch protection"],
  [{ mergeableState: "draft" }, "Still a draft"],
  [{ mergeableState: "behind" }, "Behind its base branch"],
  [{ mergeableState: "unstable" }, ""],
  [{}, ""],
] as const)("a pull request with %o", (given, mergeBlockReason) => {
  const { failed = 0, pending = 0, unread = 0, ...state } = given as Record<string, number>;
  // By itself this can be merged, so what a row overrides is the one cause of its reason. The last
  // row overrides nothing and proves it.
  const open = { state: "open", merged: false, mergeable: true, mergeableState: "clean" } as const;
  const checks = { total: 2, passed: 0, failed, pending, unread };
  const canMerge = mergeBlockReason === "";
  expect(mergeReadiness({ ...open, ...state, checks })).toEqual({ canMerge, mergeBlockReason });
});

test("checks that can't be read, or not all of them, never pass for none", async () => {
  const pull = { number: 3, title: "Hats", state: "open", mergeable: true, head: { sha: "abc", ref: "hats" } };
  // 130 counted and one listed leave 129 unread. The statuses reply has neither a list nor a count
  // and adds 0.
  const runs = { total_count: 130, check_runs: [{ name: "ci", status: "completed", conclusion: "success" }] };
  // Read anew at each request, so a later assignment changes what the server answers.
  let checks: object = { body: runs };
  const { github } = await githubServer(({ path }) => {
    if (path === "/repos/o/r/pulls/3") return { body: pull };
    return path.includes("/commits/abc/check-runs") ? checks : { body: { statuses: null } };
  });
  const read = () => getPullRequestStatus(github, { token: "t", fullName: "o/r", prNumber: 3 });
  expect(await read()).toMatchObject({
    canMerge: false,
    mergeBlockReason: "Not all checks could be read",
    checks: { passed: 1, unread: 129 },
    head: { sha: "abc", ref: "hats" },
    base: { ref: "" },
    mergeableState: null,
  });
  // A refused request has to reject; taken for an empty list, it would let the pull request look
  // ready to merge.
  checks = { status: 403, body: "Resource not accessible" };
  await expect(read()).rejects.toThrow("List check runs failed (403 Forbidden): Resource not accessible");
});
