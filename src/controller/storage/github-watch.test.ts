/*
 * Runs the watch's store against a temporary database: which pull requests it lists, what it
 * remembers of each, and which comments it knows as posted in the person's name. Each test gets
 * its own database from `open`, with the store and the helpers working on the same one. The first
 * test is one sequence, where each step builds on the rows the earlier ones left, so its order
 * matters.
 */
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { AWAITS_FOLDER } from "../workspace/folders/folder-grants.ts";
import { Delivery } from "./delivery/delivery.ts";
import { GithubWatchStore } from "./github-watch.ts";
import { Workspaces } from "./workspaces.ts";

async function open() {
  const thread = await temporaryRuns();
  const { database } = thread;
  const delivery = new Delivery({ database, workspaces: new Workspaces(database) });
  // The number also makes the branch, so 2 gives "tarn/2", and two threads can hold the same pull
  // request.
  const addPull = (threadId: string, number: number, repoDir = "") =>
    delivery.forRepo(repoDir).upsertPullRequest(threadId, {
      repoFullName: "Ada/Shop",
      headRepoFullName: "Ada/Shop",
      headBranch: `tarn/${number}`,
      baseBranch: "main",
      number,
      url: `https://github.com/Ada/Shop/pull/${number}`,
      title: "Add hats",
      draft: false,
      headSha: null,
    });
  return { ...thread, addPull, store: new GithubWatchStore(database) };
}

test("open pull requests are watched with what was handled of each, but only those of threads with a copy that are in use", async () => {
  const { addPull, newThread, sqlite, store, threadId } = await open();
  const [other, archived, inFolder] = [newThread(), newThread(), newThread()];
  addPull(threadId, 2);
  addPull(threadId, 1, "app");
  addPull(other, 2);
  addPull(archived, 3);
  addPull(inFolder, 4);
  // Of the five pull requests these two updates drop numbers 3 and 4; the other three come back in
  // the order they were added.
  sqlite.prepare("UPDATE threads SET archived_at = '2026' WHERE id = ?").run(archived);
  sqlite.prepare("UPDATE threads SET place = 'directory' WHERE id = ?").run(inFolder);
  const [first, second, third] = store.watched();
  expect([first, second, third]).toMatchObject([
    { threadId, repoDir: "", headBranch: "tarn/2", key: { repoFullName: "Ada/Shop", number: 2 }, watch: null },
    { threadId, repoDir: "app", key: { number: 1 }, watch: null },
    { threadId: other, watch: null },
  ]);

  const marks = { reviewMark: 5, commentMark: 7, handledUntil: 9, ciHandledSha: "a" };
  // `touch` only updates, and nothing was saved for the second one yet, so its `watch` must stay
  // null below.
  store.touch(second!);
  store.save(first!, { fingerprint: "seen", marks });
  store.save(third!, { fingerprint: "seen", marks });
  // Saving again takes the upsert's update path, where null must replace the earlier "seen" and
  // "a".
  store.save(third!, { fingerprint: null, marks: { ...marks, ciHandledSha: null } });
  expect(store.watched().map(({ watch }) => watch)).toEqual([
    { fingerprint: "seen", marks },
    null,
    { fingerprint: null, marks: { ...marks, ciHandledSha: null } },
  ]);
  // Number 2 is open in both threads, so this leaves only number 1 in "app".
  sqlite.exec("UPDATE thread_prs SET status = 'merged' WHERE pr_number = 2");
  expect(store.watched()).toHaveLength(1);
  expect([store.openCount(threadId), store.openCount(other)]).toEqual([1, 0]);
  sqlite.exec("UPDATE projects SET removed_at = '2026'");
  expect(store.watched()).toEqual([]);
  // Brings the project back, so that only the folder grant can empty the next list.
  sqlite.exec("UPDATE projects SET removed_at = NULL");
  // What is written there now would count as handled, though no run could start.
  sqlite.exec(`INSERT INTO folder_grants (id, project_id, host_path, device, inode, kind, revision, granted_at)
    VALUES ('g', 'p', '/shop', '${AWAITS_FOLDER}', '', 'git', 1, '')`);
  expect(store.watched()).toEqual([]);
});

test("knows what was posted in the person's name", async () => {
  const { store, submit, threadId } = await open();
  const posted = { kind: "review_comment", id: 70, key: { repoFullName: "Ada/Shop", number: 2 }, threadId } as const;
  store.recordPosted({ ...posted, runId: submit().id });
  // Recording a known comment again must not throw.
  store.recordPosted({ ...posted, runId: null });
  // The lower-case name must find what was stored as "Ada/Shop".
  expect(store.posted({ repoFullName: "ada/shop", number: 2 })).toEqual(new Set(["review_comment:70"]));
  expect(store.posted({ repoFullName: "ada/shop", number: 1 })).toEqual(new Set());
});
