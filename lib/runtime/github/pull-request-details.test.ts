/*
 * Holds the reading of a pull request to its limits, and its review threads to their rules. Two
 * tests let `githubServer` answer by path with small replies, so the fields left out of these also
 * show which defaults the schemas fill in. The second reads and resolves threads from the same
 * data, then looks at the last request that went out. The third needs no server and compares
 * comment bodies with their exact cut form.
 */
import { expect, test } from "vitest";
import { githubServer } from "#test/github-server.ts";
import { getPullRequestDetails } from "./pull-request-details.ts";
import { capReviewCommentBody } from "./review-comment-body.ts";
import { resolveReviewThreadForComment } from "./review-threads.ts";

const access = { token: "t", fullName: "o/r", prNumber: 3 };

test("a large pull request is cut to what an agent can read, and says so", async () => {
  // A patch of 5,000 characters is over the 4,000 for one file, so sixteen cut ones use up the
  // 64,000 for the whole pull request.
  const files = Array.from({ length: 100 }, (_, index) => ({ filename: `${index}.ts`, patch: "+".repeat(5_000) }));
  const { github } = await githubServer(({ path }) => {
    // 101 changed files against 100 listed make `filesTruncated` true, while the one commit
    // counted is also listed.
    if (path === "/repos/o/r/pulls/3") return { body: { number: 3, commits: 1, changed_files: 101, user: null } };
    if (path.includes("/files")) return { body: [{ filename: "logo.png" }, ...files.slice(1)] };
    if (path.includes("/commits")) return { body: [{ sha: "0123456789abcdef", commit: { message: "Add hats" } }] };
    return undefined;
  });
  const details = await getPullRequestDetails(github, { ...access, includeReviewState: true });
  expect(details).toMatchObject({
    author: null,
    state: "open",
    commits: [{ sha: "0123456789ab", message: "Add hats" }],
    commitsTruncated: false,
    filesTruncated: true,
    unresolvedReviewThreads: [],
    reviewStateError: "graphql failed (404): ",
  });
  const [logo, ...changed] = details.files;
  expect(logo).toMatchObject({ patch: null, patchTruncated: false });
  expect(changed.every(({ patchTruncated }) => patchTruncated)).toBe(true);
  expect(changed.filter(({ patch }) => patch?.length === 4_000)).toHaveLength(16);
  // Of the 99 files with a patch 16 keep a part, which leaves 83. The logo came without one and
  // takes nothing from the budget.
  expect(changed.filter(({ patch }) => patch === null)).toHaveLength(83);
});

test("open review threads are told by the comment that resolves them", async () => {
  const thread = (id: string, isResolved: boolean, ...comments: number[]) => ({
    id,
    isResolved,
    comments: { nodes: comments.map((databaseId) => ({ databaseId, path: "a.ts", body: "Why?", author: null })) },
  });
  const reviews = ["Too many hats.", " "].map((body) => ({
    state: "CHANGES_REQUESTED",
    body,
    author: { login: "ada" },
  }));
  // A is resolved and C has no comment to answer, so B alone is told. Its comment 5 comes back as
  // a reply.
  const nodes = [thread("A", true, 1), thread("B", false, 2, 5), thread("C", false)];
  const { github, requests } = await githubServer(({ path, body }) => {
    if (path !== "/graphql") return { body: {} };
    const { query } = body as { query: string };
    const data = query.startsWith("mutation")
      ? { resolveReviewThread: { thread: { isResolved: true } } }
      : {
          repository: {
            pullRequest: { reviewDecision: "CHANGES_REQUESTED", reviews: { nodes: reviews }, reviewThreads: { nodes } },
          },
        };
    return { body: { data } };
  });
  expect(await getPullRequestDetails(github, { ...access, includeReviewState: true })).toMatchObject({
    reviewDecision: "CHANGES_REQUESTED",
    unresolvedReviewCount: 1,
    unresolvedReviewThreads: [
      { commentId: 2, path: "a.ts", line: null, author: null, body: "Why?", replies: [{ author: null, body: "Why?" }] },
    ],
    reviews: [{ state: "changes_requested", author: "ada", body: "Too many hats." }],
  });
  expect(await resolveReviewThreadForComment(github, { ...access, commentId: 9 })).toBe(false);
  // Comment 5 is a reply, not the one B is told by, yet it leads to the same thread.
  expect(await resolveReviewThreadForComment(github, { ...access, commentId: 5 })).toBe(true);
  expect(requests.at(-1)?.body).toMatchObject({ variables: { threadId: "B" } });
});

const log = "x".repeat(5_000);
// In the second row the tags, the padded summary and the log make 9 + 9 + 6 + 10 + 5,000 + 10 =
// 5,044 characters. In the third the folded part has 20 characters and its note would have 28, so
// it stays, and 3,980 of the log fill up the 4,000.
test.each([
  ["hidden notes", "<!-- bot -->Fix this.\n\n\n\nSoon. <!-- open", "Fix this.\n\nSoon. <!-- open"],
  [
    "long folded parts",
    `Fix.<details><summary> Logs </summary>${log}</details><details>a</details>`,
    "Fix.[Logs — 5044 chars omitted]<details>a</details>",
  ],
  [
    "too long a rest",
    `<details>a</details>${log}`,
    `<details>a</details>${log.slice(20, 4_000)}\n[…comment truncated — 5020 chars total]`,
  ],
])("a review comment loses %s", (_, body, capped) => {
  expect(capReviewCommentBody(body)).toBe(capped);
});
