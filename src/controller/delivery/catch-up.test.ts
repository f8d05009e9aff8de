/*
 * Runs whole threads against a Git repository to pin down when a thread's copy moves on to newer
 * work and when it stays put. A test commits the thread's work, changes the person's branch by
 * merge, reset, revert or a commit of their own, then calls `catchUp` and reads the copy's files,
 * the reported state and Git's own listing. The steps depend on their order, since each call acts
 * on what the one before left on the branch, in the copy and on record.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { reclaimWorkspace } from "../storage/reclaim-workspace.ts";
import { selectDeliveredWork } from "../storage/threads/delivered-work.ts";

type Thread = Awaited<ReturnType<typeof deliveredThread>>;

/** A thread with one commit, which changes hats.txt. */
async function committed(): Promise<Thread> {
  const thread = await deliveredThread({ "": { "hats.txt": "wool\n", "shoes.txt": "leather\n" } });
  await change(thread.copy, { "hats.txt": "felt\n" });
  await thread.delivery.commit(thread.threadId);
  return thread;
}

/**
 * Reads the record anew at each call, so a test sees the current tip. The thread must have
 * committed before, as there may be no branch on record until then.
 */
const branchOf = ({ controller, threadId }: Thread) => controller.delivery.branch(threadId)!;
const subjects = ({ git }: Thread) => git("", "log", "--format=%s", "main").split("\n");
const hats = ({ copy }: Thread) => readFile(join(copy, "hats.txt"), "utf8");

/**
 * Commits on whatever the person's folder has checked out. Staging everything means that anything
 * else left in that folder goes into the commit too.
 */
async function theirs({ git, root }: Thread, files: Record<string, string>): Promise<void> {
  await change(root, files);
  git("", "add", "--all");
  git("", "commit", "--quiet", "--message=Theirs");
}

// The count is that of main at the end: the starting commit, the thread's first work, "Theirs" and
// the thread's second work make 4, however the first work got there.
test.each<[how: string, merge: (thread: Thread) => unknown, commits: number]>([
  ["by Tarnwick", ({ delivery, threadId }) => delivery.merge(threadId, ""), 4],
  ["by the person's Git", (thread) => thread.git("", "merge", "--quiet", branchOf(thread).branchName), 4],
  [
    "as one commit of the target's",
    (thread) => {
      // A squash leaves the thread's tip outside main's history, so the thread can count as merged
      // here only by what main contains.
      thread.git("", "merge", "--squash", branchOf(thread).branchName);
      thread.git("", "commit", "--quiet", "--message=Squashed");
    },
    4,
  ],
])("a thread that was merged %s goes on from what its project has by then", async (_, merge, commits) => {
  const thread = await committed();
  const { controller, copy, delivery, git, state, threadId } = thread;
  await merge(thread);
  expect((await state())[0]!.merge.state).toBe("merged");
  await vi.waitFor(async () => expect(await controller.files.changes(threadId)).toMatchObject({ files: [] }));

  await theirs(thread, { "discount.js": "half\n", "hats.txt": "felt, half price\n" });
  // Paths come sorted and the news ends without a line break, so the one required after
  // discount.js shows that hats.txt follows it.
  expect(await delivery.catchUp(threadId)).toMatch(
    /^New commits on main \(\d\):\n- \w+ Theirs\n(?:.|\n)*\n- discount\.js\n/,
  );
  expect(await delivery.catchUp(threadId)).toBeNull();
  expect([await hats(thread), await readFile(join(copy, "discount.js"), "utf8")]).toEqual([
    "felt, half price\n",
    "half\n",
  ]);
  expect((await state())[0]).toMatchObject({ uncommitted: false, merge: { state: "merged" } });

  await change(copy, { "hats.txt": "felt, free\n" });
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  // discount.js is not among the paths, because the copy now starts from the commit that brought
  // it.
  expect((await state())[0]!.merge).toMatchObject({ state: "ready", paths: ["hats.txt"], newCommits: 1 });
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  expect(subjects(thread)).toHaveLength(commits);
  expect(git("", "status", "--porcelain")).toBe("");
});

test("a merge that the person takes back is one that is still to be made", async () => {
  const thread = await committed();
  const { controller, delivery, git, state, threadId } = thread;
  await delivery.merge(threadId, "");
  git("", "reset", "--quiet", "--hard", "HEAD~1");
  expect((await state())[0]!.merge).toMatchObject({ state: "ready", newCommits: 1 });
  const lists = selectDeliveredWork(controller.database, "id = ?", threadId);
  expect(lists.get(threadId)).toMatchObject([{ mergedToProject: false, hasNewerCommits: false }]);
  // Main no longer has the thread's tip and the copy still holds that work, so there is nothing to
  // move to.
  expect(await delivery.catchUp(threadId)).toBeNull();
  await delivery.merge(threadId, "");

  // Unlike the reset, a revert keeps the thread's commit in main's history and undoes its content.
  // The thread stays merged, and the copy takes "wool" from main.
  git("", "revert", "--no-edit", "HEAD");
  await delivery.catchUp(threadId);
  expect(await hats(thread)).toBe("wool\n");
});

test("work that is not committed keeps a thread where it is", async () => {
  const thread = await committed();
  const { copy, delivery, threadId } = thread;
  await delivery.merge(threadId, "");
  await theirs(thread, { "shoes.txt": "canvas\n" });
  // The edit is to another file than the one main changed, which shows that any uncommitted work
  // holds back the whole copy.
  await change(copy, { "hats.txt": "straw\n" });
  expect(await delivery.catchUp(threadId)).toBeNull();
  expect(await readFile(join(copy, "shoes.txt"), "utf8")).toBe("leather\n");
});

test("a copy that is made anew goes on from the thread's commits that were not merged", async () => {
  const thread = await committed();
  const { controller, delivery, git, root, state, threadId } = thread;
  await reclaimWorkspace(controller.database, controller.workspaces.forThread(threadId)!.id);
  await theirs(thread, { "shoes.txt": "canvas\n" });
  // The path comes from this answer, since `thread.copy` belongs to the reclaimed copy.
  const { hostPath: copy } = await controller.prepareWorkspace(threadId);
  // Main lacks the thread's tip, so the copy moves to the tip's files, based on the merge base of
  // its start and that tip. That puts it behind "Theirs" again.
  await delivery.catchUp(threadId);
  expect(await readFile(join(copy, "hats.txt"), "utf8")).toBe("felt\n");
  expect((await state())[0]).toMatchObject({ uncommitted: false, merge: { state: "behind", newCommits: 1 } });
  await change(copy, { "more.txt": "1\n" });
  await delivery.commit(threadId);
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  expect(git("", "ls-files")).toBe(".gitignore\nhats.txt\nmore.txt\nshoes.txt");
  expect(await readFile(join(root, "hats.txt"), "utf8")).toBe("felt\n");
});

test("a copy that is made anew and could not go on from them begins another branch", async () => {
  const thread = await committed();
  const { controller, delivery, git, threadId } = thread;
  const { branchName, tipSha } = branchOf(thread);
  await reclaimWorkspace(controller.database, controller.workspaces.forThread(threadId)!.id);
  const { hostPath: copy } = await controller.prepareWorkspace(threadId);
  // This edit comes before the catch-up, so the new copy can't take over the earlier commits, and
  // its next commit can't continue their branch.
  await change(copy, { "hats.txt": "straw\n" });
  expect(await delivery.catchUp(threadId)).toBeNull();
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect(branchOf(thread).branchName).not.toBe(branchName);
  expect(git("", "rev-parse", branchName)).toBe(tipSha);
});

test("the commit that a copy began from stays as long as the copy, whatever becomes of its branch", async () => {
  const { controller, copy, delivery, git, threadId } = await deliveredThread({ "": { "hats.txt": "wool\n" } });
  // An orphan branch shares no history with main, so once main is deleted neither branch leads to
  // the commit that the copy began from.
  git("", "checkout", "--quiet", "--orphan", "other");
  git("", "commit", "--quiet", "--message=Other");
  git("", "branch", "-D", "main");
  await delivery.catchUp(threadId);
  // Reflog entries would keep the old commit alive as well. With them expired, the immediate prune
  // removes whatever nothing else holds, and the commit below would fail without its base.
  git("", "reflog", "expire", "--expire=now", "--all");
  git("", "gc", "--quiet", "--prune=now");
  await change(copy, { "hats.txt": "felt\n" });
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  await delivery.catchUp(threadId);
  expect(git("", "for-each-ref", "refs/tarnwick")).toBe("");
  expect(controller.workspaces.prepared()).toHaveLength(1);
});

test("conflicts are over when the person has merged the thread by themselves", async () => {
  const thread = await committed();
  const { controller, delivery, git, root, state, threadId } = thread;
  // The thread has "felt" where main now has "straw", so hats.txt conflicts, while shoes.txt
  // changed on one side only.
  await theirs(thread, { "hats.txt": "straw\n", "shoes.txt": "canvas\n" });
  await delivery.merge(threadId, "");
  const run = controller.runs.listForThread(threadId).at(-1)!;
  // Ends the thread's latest run in an error, passing through "running" first, so the conflicts
  // are still unresolved when `afterRun` looks.
  for (const status of ["running", "error"] as const) controller.runs.transition(run.id, status);
  await delivery.afterRun(threadId);
  expect((await state())[0]).toMatchObject({ uncommitted: true, merge: { state: "resolving" } });

  // Git exits with an error on the conflict but leaves the merge open, and the commit below
  // concludes it with both parents.
  expect(() => git("", "merge", branchOf(thread).branchName)).toThrow();
  await change(root, { "hats.txt": "felt and straw\n" });
  git("", "commit", "--quiet", "--all", "--no-edit");
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "already-merged" });
  expect(await hats(thread)).toBe("felt and straw\n");
  expect((await state())[0]).toMatchObject({ uncommitted: false, merge: { state: "merged" } });
});
