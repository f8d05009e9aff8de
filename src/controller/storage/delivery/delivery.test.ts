/*
 * Checks the delivery store by writing through its methods and reading the rows back from a
 * temporary database. Each test builds its own store through one helper, so no state passes
 * between tests, but within a test every step builds on the rows that the earlier ones left, and
 * the order of calls matters. Covered are a thread's branch and its commits, updates from the base
 * that must move branch and workspace checkpoint together, the limits on what is read, and the
 * state of pull requests.
 */
import { expect, test } from "vitest";
import { DELIVERY_LIMITS, deliveryCommitSchema, pullRequestSchema } from "#ipc/delivery.ts";
import { temporaryDatabase } from "#test/database.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import type { Checkpoint } from "../../workspace/records.ts";
import { responseDecisions } from "../response-decisions.ts";
import { Workspaces } from "../workspaces.ts";
import { Delivery } from "./delivery.ts";
import type { NewCommit, ThreadPullRequest } from "./delivery-records.ts";

const BASE = "a".repeat(40);
const FIRST = "b".repeat(40);
const SECOND = "c".repeat(40);
const UPSTREAM = "d".repeat(40);
/**
 * `RUN.replace("1", "2")` changes only the first 1, giving `6f2de0bb-…`: still shaped like a run's
 * id, but of another run.
 */
const RUN = "6f1de0bb-0c3b-4a41-9f5e-000000000001";

/**
 * One file lies in the outer repository and one in the nested `app`, so that a test can tell
 * whether a change to one repository's start leaves the other's entries alone.
 */
const started: Checkpoint = {
  version: 1,
  head: BASE,
  indexHash: null,
  files: { "a.ts": { hash: "1", mode: 0o644 }, "app/b.ts": { hash: "2", mode: 0o644 } },
  gitBlobs: {},
  excludedRoots: [],
  untracked: [],
  skipped: [],
  skippedCount: 0,
  repos: [{ dir: "app", head: BASE, indexHash: null }],
};

/**
 * `more` is spread last and wins. The totals are not worked out from `files`, so a test that
 * passes other files still has 2 additions and 1 deletion.
 */
function commit(sha: string, more: Partial<NewCommit> = {}): NewCommit {
  return {
    sha,
    parent: BASE,
    merged: null,
    message: "Add it",
    files: [{ path: "a.ts", status: "modified", additions: 2, deletions: 1 }],
    additions: 2,
    deletions: 1,
    runId: RUN,
    author: { name: "Ada", email: "ada@example.com" },
    ...more,
  };
}

/**
 * Both stores share the one database, so a checkpoint that `delivery` moves can be read back
 * through `workspaces`. The thread comes from `markPrepared`, which also stores `started` as its
 * checkpoint.
 */
async function store() {
  const database = await temporaryDatabase();
  const [workspaceId] = addWorkspaces(database, 1);
  const workspaces = new Workspaces(database);
  const { threadId } = workspaces.markPrepared(workspaceId!, started);
  return {
    database,
    workspaces,
    workspaceId: workspaceId!,
    threadId,
    delivery: new Delivery({ database, workspaces }),
  };
}

test("a branch keeps the name of its first commit, and what its commits hold adds up", async () => {
  const { delivery, threadId } = await store();
  expect(() => delivery.recordCommit(threadId, commit(FIRST), {})).toThrow("The thread branch is not reserved.");
  delivery.reserveBranch(threadId, "tarn/one-1111", BASE);
  // Reserving twice gives back the first reservation: neither the second name nor its base is
  // taken over.
  expect(delivery.reserveBranch(threadId, "tarn/two-2222", FIRST)).toMatchObject({
    branchName: "tarn/one-1111",
    baseSha: BASE,
  });
  // Nothing is committed yet, so the name may still change.
  expect(delivery.renameUncommitted(threadId, "tarn/one-3333").branchName).toBe("tarn/one-3333");

  // The maps of files add up by path: `a.ts` goes from `file:-:1` to `file:-:2`, `big.bin` joins
  // through `recordSeen`, and the null of `old.ts` is kept as an entry of its own.
  delivery.recordCommit(threadId, commit(FIRST), { "a.ts": "file:-:1", "old.ts": null });
  delivery.recordSeen(threadId, { "big.bin": "skip:1:1" });
  delivery.recordMerge(threadId, { sha: FIRST, target: "main" });
  delivery.setRecommit(threadId, RUN, 2);
  expect(delivery.branch(threadId)).toMatchObject({
    mergedSha: FIRST,
    mergedInto: "main",
    mergedAt: expect.any(String),
  });
  delivery.recordCommit(threadId, commit(SECOND, { parent: FIRST }), { "a.ts": "file:-:2" });
  // Git can come to the same commit again.
  delivery.recordCommit(threadId, commit(FIRST, { message: "Again" }), {});
  // After a commit, renaming changes nothing and does not throw. The new commits also cleared the
  // merge and set the attempt from 2 back to 0, but left the run's id.
  expect(delivery.renameUncommitted(threadId, "tarn/other-4444")).toMatchObject({
    branchName: "tarn/one-3333",
    tipSha: FIRST,
    committed: { "a.ts": "file:-:2", "old.ts": null, "big.bin": "skip:1:1" },
    mergedSha: null,
    mergedInto: null,
    mergedAt: null,
    recommitRunId: RUN,
    recommitAttempt: 0,
  });
  // Recording `FIRST` again made it the tip, yet added no second entry: its old message and its
  // place after `SECOND` remain.
  expect(delivery.commits(threadId).map(({ sha, message }) => [sha, message])).toEqual([
    [SECOND, "Add it"],
    [FIRST, "Add it"],
  ]);
  expect([delivery.ownsCommit(threadId, FIRST), delivery.forRepo("app").ownsCommit(threadId, FIRST)]).toEqual([
    true,
    false,
  ]);
});

test("an update from base moves the copy's start with the branch, or neither", async () => {
  const { database, delivery, threadId, workspaceId, workspaces } = await store();
  const app = delivery.forRepo("app");
  app.reserveBranch(threadId, "tarn/one-1111", BASE);
  // Seen from `app`, this checkpoint's `head` is that repository's own. Recorded below, it becomes
  // the head of the `app` entry and its empty `files` drop `app/b.ts`, while the outer head and
  // `a.ts` stay.
  const start = { workspaceId, checkpoint: { ...started, head: UPSTREAM, files: {}, repos: [] } };
  const merging = { sha: UPSTREAM, into: "main", paths: ["b.ts"], runId: RUN };
  const conflict = { ...start, merging, landingInto: "main" };

  database.sqlite.exec("UPDATE workspaces SET status = 'error'");
  expect(() => app.recordConflict(threadId, conflict)).toThrow("The thread's copy is not ready.");
  expect(app.branch(threadId)).toMatchObject({ merging: null, landingInto: null });
  database.sqlite.exec("UPDATE workspaces SET status = 'prepared'");
  // The branch is reserved in `app` only, so the same thread has none in the outer repository. The
  // failed update must leave the checkpoint as it was.
  const missing = { ...start, commit: commit(FIRST), files: {}, baseSha: UPSTREAM };
  expect(() => delivery.recordBaseUpdate(threadId, missing)).toThrow("The thread branch is not reserved.");
  expect(workspaces.get(workspaceId).checkpoint).toEqual(started);

  app.recordConflict(threadId, conflict);
  expect(app.branch(threadId)).toMatchObject({ merging, landingInto: "main" });
  expect(workspaces.get(workspaceId).checkpoint).toEqual({
    ...started,
    files: { "a.ts": started.files["a.ts"] },
    repos: [{ dir: "app", head: UPSTREAM, indexHash: null }],
  });
  expect(app.pendingMergeResolutions()).toEqual([{ threadId, repoDir: "app", runId: RUN }]);
  // Only the recorded run can be taken, and only once. The merge itself stays pending, with a null
  // `runId`.
  expect([RUN.replace("1", "2"), RUN, RUN].map((run) => app.takeMergingRun(threadId, run))).toEqual([
    false,
    true,
    false,
  ]);
  app.recordCommit(threadId, commit(FIRST), {});
  expect(app.branch(threadId)).toMatchObject({ merging: { ...merging, runId: null }, baseSha: BASE });
  // An ordinary commit left the merge open and the base at `BASE`. This one has the merged commit
  // as its second parent, which ends the merge and moves the base to `UPSTREAM`.
  app.recordCommit(threadId, commit(SECOND, { merged: UPSTREAM, runId: null }), {});
  expect(app.branch(threadId)).toMatchObject({ merging: null, baseSha: UPSTREAM, tipSha: SECOND });
  expect([app.takeLanding(threadId), app.takeLanding(threadId)]).toEqual(["main", null]);

  app.setRecommit(threadId, RUN, 2);
  expect(delivery.pendingRecommits()).toEqual([{ threadId, repoDir: "app", runId: RUN }]);
  expect([RUN.replace("1", "2"), RUN, RUN].map((run) => app.takeRecommit(threadId, run))).toEqual([null, 2, null]);
});

test("what is read of a commit fits a reply", async () => {
  const { delivery, threadId } = await store();
  delivery.reserveBranch(threadId, "tarn/one-1111", BASE);
  const file = { path: "a", status: "added", additions: 1, deletions: 0 } as const;
  // Even without the path of 1,200 characters, one short entry more than the limit is left, so the
  // list has to be cut. `filesChanged` still counts them all.
  const files = [{ ...file, path: "a/".repeat(600) }, ...Array(DELIVERY_LIMITS.commitFiles + 1).fill(file)];
  const author = { name: "A".repeat(501), email: "a" };
  delivery.recordCommit(threadId, commit(FIRST, { files, author, message: "m".repeat(30_000) }), {});
  const [read] = delivery.commits(threadId);
  expect(deliveryCommitSchema.parse(read).filesChanged).toBe(files.length);
});

test("a pull request keeps the time at which GitHub says it was decided", async () => {
  const { database, delivery, threadId } = await store();
  const opened = {
    repoFullName: "Ada/App",
    headRepoFullName: "Ada/App",
    headBranch: "tarn/one-1111",
    baseBranch: "main",
    number: 1,
    url: "https://github.com/Ada/App/pull/1",
    title: "Add it",
    draft: true,
    headSha: FIRST,
  };
  delivery.upsertPullRequest(threadId, opened);
  const undecided = {
    title: "Add it",
    status: "open",
    draft: false,
    headSha: null,
    mergedAt: null,
    closedAt: null,
  } as const;
  const merged = { ...undecided, status: "merged" } as const;
  const at = "2026-01-01T00:00:00Z";
  const noticed = expect.not.stringMatching(at);
  const times = () => {
    const [{ mergedAt, closedAt }] = delivery.pullRequests(threadId) as [ThreadPullRequest];
    return { mergedAt, closedAt, settles: responseDecisions(database, threadId).prDecisions[0]!.merged_at };
  };
  // Each row starts from what the one before left. A time from GitHub replaces the noticed one and
  // outlasts a later answer without a time; only GitHub's own time reaches `settles`. Closing
  // clears the merge time, and reopening clears both.
  for (const [seen, expected] of [
    [merged, { mergedAt: noticed, closedAt: null, settles: null }],
    [merged, { mergedAt: noticed, closedAt: null, settles: null }],
    [
      { ...merged, mergedAt: at },
      { mergedAt: at, closedAt: null, settles: at },
    ],
    [merged, { mergedAt: at, closedAt: null, settles: at }],
    [
      { ...undecided, status: "closed" },
      { mergedAt: null, closedAt: noticed, settles: null },
    ],
    [undecided, { mergedAt: null, closedAt: null, settles: null }],
  ] as const) {
    expect(delivery.syncPullRequest(threadId, opened, seen)).toBe(true);
    expect(times()).toEqual(expected);
  }
  // `undecided` came with a null `headSha`, yet the head known from `opened` is kept.
  const [{ mergedAt: _, closedAt: __, lastSyncedAt, createdAt: ___, ...read }] = delivery.pullRequests(threadId) as [
    ThreadPullRequest,
  ];
  expect([pullRequestSchema.parse(read), lastSyncedAt]).toEqual([
    { ...opened, draft: false, status: "open" },
    expect.any(String),
  ]);

  const pushed = "b".repeat(40);
  // The repository is found despite the different case. The push clears the sync time of an open
  // pull request; the same push after the merge below does not.
  delivery.recordPushedHead(threadId, "ada/app", opened.headBranch, pushed);
  expect(delivery.pullRequests(threadId)).toMatchObject([{ headSha: pushed, lastSyncedAt: null }]);
  delivery.syncPullRequest(threadId, opened, merged);
  delivery.recordPushedHead(threadId, "ada/app", opened.headBranch, pushed);
  expect(delivery.pullRequests(threadId)).toMatchObject([{ lastSyncedAt: expect.any(String) }]);
  // Another one from the same branch.
  delivery.upsertPullRequest(threadId, { ...opened, number: 2 });
  // Number 2 has taken the place of number 1, so a late answer about number 1 finds no row and
  // must not mark the new one as merged.
  expect(delivery.syncPullRequest(threadId, opened, merged)).toBe(false);
  expect(delivery.pullRequests(threadId)).toMatchObject([{ number: 2, status: "open", mergedAt: null }]);
});
