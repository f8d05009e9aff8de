/*
 * Checks the delivery contract: which requests of a window are accepted, and which results and
 * states fit the reply schemas. Requests are compared with the parsed object, with the `refused`
 * marker or with the message of the rule they broke. The samples below are complete and valid, so
 * that a case differs from them in one respect only.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { commitResultSchema, delivery, pullRequestSchema } from "./delivery.ts";

const threadId = "11111111-2222-3333-4444-555555555555";
/**
 * Forty lower-case hex digits, the shortest that is accepted: `slice(1)` leaves 39 and is refused,
 * as is the upper-case form.
 */
const sha = "0123456789abcdef0123456789abcdef01234567";
/**
 * This text and the next must match the schemas' messages word for word, so rewording one there
 * means changing it here.
 */
const NO_REPO = "must be a first-level repository directory";
const NOT_RELATIVE = "must be a relative workspace path";
/**
 * Matches whatever object comes out, so these cases prove acceptance but not what the parsed
 * request holds.
 */
const ok = expect.any(Object);
const entry = { path: "a.txt", action: "update", copyHash: "a".repeat(64) };

// The empty repoDir is valid and means the folder's own repository. A name may have 255
// characters, so 256 fail, and a leading dot, a slash, a backslash or a control character fails
// too. Repeated entries are allowed: the limits of 1,000 repositories and 2,000 apply entries
// count items, not distinct ones.
test.each([
  ["delivery.commits", { repoDir: "" }, ok],
  ["delivery.commits", { repoDir: "shop api" }, ok],
  ["delivery.commits", { repoDir: ".git" }, NO_REPO],
  ["delivery.commits", { repoDir: "shop/api" }, NO_REPO],
  ["delivery.commits", { repoDir: "shop\\api" }, NO_REPO],
  ["delivery.commits", { repoDir: "shop\n" }, NO_REPO],
  ["delivery.commits", { repoDir: "shop\u007f" }, NO_REPO],
  ["delivery.commits", { repoDir: "s".repeat(256) }, NO_REPO],
  ["delivery.commit", {}, ok],
  ["delivery.commit", { repoDirs: Array(1_000).fill("") }, ok],
  ["delivery.commit", { repoDirs: Array(1_001).fill("") }, refused],
  ["delivery.commitDiff", { repoDir: "", sha, path: "a", ignoreWhitespace: true }, ok],
  ["delivery.commitDiff", { repoDir: "", sha: sha.slice(1) }, refused],
  ["delivery.commitDiff", { repoDir: "", sha: sha.toUpperCase() }, refused],
  ["delivery.commitFileContent", { repoDir: "", sha }, refused],
  ["delivery.commitFileContent", { repoDir: "", sha, path: "../a" }, NOT_RELATIVE],
  ["delivery.apply", { entries: [entry, { path: "b", action: "delete", copyHash: null }] }, ok],
  ["delivery.apply", { entries: [] }, refused],
  ["delivery.apply", { entries: Array(2_001).fill(entry) }, refused],
  ["delivery.apply", { entries: [{ ...entry, category: "clean" }] }, refused],
] as const)("%s %o", (name, request, expected) => {
  expect(received(delivery[name], { threadId, ...request })).toEqual(expected);
});

const pullRequest = {
  repoFullName: "shop/api",
  headRepoFullName: "me/api",
  headBranch: "tarn/login",
  baseBranch: "main",
  number: 12,
  url: "https://github.com/shop/api/pull/12",
  title: "Fix the login",
  status: "open",
  draft: false,
  headSha: null,
};

test.each([
  ["https://github.com/shop/api/pull/12", undefined],
  ["https://github.com/shop/api/pull/12/files", "must be a GitHub pull request URL"],
  ["https://github.com/shop/api/pull/12\n", "must be a GitHub pull request URL"],
  ["http://github.com/shop/api/pull/12", "must be a GitHub pull request URL"],
  ["https://github.com.example.org/shop/api/pull/12", "must be a GitHub pull request URL"],
])("a pull request at %j", (url, problem) => {
  // An accepted URL has no error, so the optional chain ends in undefined, which is what the first
  // case expects.
  expect(pullRequestSchema.safeParse({ ...pullRequest, url }).error?.issues[0]?.message).toBe(problem);
});

/**
 * The parent equals the commit itself, which passes because the schema checks the form of each
 * field and compares none with another.
 */
const commit = {
  sha,
  shortSha: sha.slice(0, 7),
  message: "Fix the login",
  branchName: "tarn/login",
  parentSha: sha,
  runId: null,
  authorName: "Ada",
  authorEmail: "ada@example.com",
  filesChanged: 1,
  additions: 3,
  deletions: 0,
  files: [{ path: "a.txt", status: "added", additions: 3, deletions: 0 }],
  createdAt: "2026-01-01T00:00:00.000Z",
};

test("a repository's state carries at most 500 commits", () => {
  // Only the number of commits varies, so the failure at 501 can come from nothing but the limit.
  const state = (commits: number) => ({
    kind: "git",
    repos: [
      {
        dir: "",
        name: "shop",
        branch: "tarn/login",
        baseSha: sha,
        tipSha: sha,
        identity: { name: "Ada", email: "ada@example.com", source: "settings" },
        uncommitted: false,
        isCommitting: false,
        leftOut: [],
        refusal: null,
        commits: Array(commits).fill(commit),
        merge: { state: "ready", target: "main", paths: ["a.txt"], morePaths: 0, newCommits: 1, undone: [] },
        remote: null,
        pullRequests: [pullRequest],
      },
    ],
  });
  const fits = (commits: number) => delivery["delivery.state"].reply.safeParse(state(commits)).success;
  expect([fits(500), fits(501)]).toEqual([true, false]);
});

test("a commit names the changes that it left out, and why", () => {
  // `skipped` is required even in a successful commit, and its reason must be one of the known
  // exclusion reasons.
  const result = (reason: string) => ({ status: "committed", dir: "", commit, skipped: [{ path: "link", reason }] });
  expect(commitResultSchema.safeParse(result("symlink")).success).toBe(true);
  expect(commitResultSchema.safeParse(result("too-large")).success).toBe(false);
});

test("a diff from a newer controller loses the fields that this window does not know", () => {
  const diff = { kind: "too-large", size: 3_000_000, limit: 2_097_152, totalFiles: 1 };
  // Parsing must both succeed and remove `colour`; a strict payload would throw here, and a loose
  // one would keep the field and fail the comparison.
  expect(delivery["delivery.commitDiff"].reply.parse({ ...diff, colour: "red" })).toEqual(diff);
});
