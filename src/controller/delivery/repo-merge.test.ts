/*
 * Merges the commits of threads into the person's branch in real Git repositories, and checks the
 * answers as well as what Git and the folders hold afterwards. A typical test makes a commit in
 * the thread's copy, changes the person's branch by hand, and then asks for the merge. Where both
 * sides changed the same file, the merge stays on record while a run resolves it: the test plays
 * that run by moving its status along, and `afterRun` then commits the resolution and lands it.
 * Other tests rewrite the person's history, or add hooks and filters, to see what a merge must not
 * bring along or start.
 */
import { randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { mergeResultSchema } from "#ipc/delivery.ts";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { putFile } from "#test/thread-copy.ts";
import { reclaimWorkspace } from "../storage/reclaim-workspace.ts";
import type { GitCall } from "../workspace/git/git-runner.ts";
import { createGitWriter } from "./git-writer.ts";

type Delivered = Awaited<ReturnType<typeof deliveredThread>>;

/** A thread whose commit and a newer one of the person's change the same repository. */
async function behind(theirs: Record<string, string>): Promise<Delivered> {
  // `lib` is a second repository that the thread never commits in, so a merge there has nothing to
  // take.
  const thread = await deliveredThread({ "": { "hats.txt": "wool\n", "shoes.txt": "leather\n" }, lib: { a: "1\n" } });
  const { copy, delivery, git, root, threadId } = thread;
  // The thread commits first, from the start that it shares with main. The person's commit comes
  // after it, so that the two histories part and the thread is behind.
  await change(copy, { "hats.txt": "felt\n" });
  await delivery.commit(threadId);
  await change(root, theirs);
  // `--all` stages tracked files only, so `theirs` has to name files that the repository already
  // holds.
  git("", "commit", "--all", "--message=Theirs");
  return thread;
}

/** Ends the run that resolves conflicts. */
function endRun({ controller, threadId }: Delivered, status: "done" | "error"): void {
  // The latest run has to be one that still prepares and whose prompt names the file in conflict,
  // so a merge that started no run fails here. Ending the run lands nothing yet: the tests call
  // `afterRun` for that.
  const run = controller.runs.listForThread(threadId).at(-1)!;
  expect(run).toMatchObject({ status: "preparing", intent: { prompt: expect.stringContaining("hats.txt") } });
  controller.runs.transition(run.id, "running");
  controller.runs.transition(run.id, status);
}

test("a thread is brought up to date with a target that moved on, and then merged", async () => {
  const thread = await behind({ "shoes.txt": "canvas\n" });
  const { copy, delivery, git, root, state, threadId } = thread;
  // `paths` lists what the thread changes, not what the person did: `shoes.txt` is absent although
  // it is why the thread is behind.
  expect((await state())[0]).toMatchObject({ merge: { state: "behind", target: "main", paths: ["hats.txt"] } });
  expect(await delivery.merge(threadId, "lib")).toMatchObject({ reason: "no-commits" });
  // The third argument is the branch that the person confirmed. Main is checked out, so confirming
  // `release` is refused before anything moves.
  expect(await delivery.merge(threadId, "", "release")).toMatchObject({ reason: "switched" });
  expect(mergeResultSchema.parse(await delivery.merge(threadId, ""))).toEqual({
    status: "merged",
    target: "main",
    sha: git("", "rev-parse", "main"),
  });
  // An empty status shows that the checked-out files moved along with the branch. Had just the ref
  // moved, Git would list them as changed.
  expect(git("", "status", "--porcelain")).toBe("");
  const files = (folder: string) =>
    Promise.all(["hats.txt", "shoes.txt"].map((name) => readFile(join(folder, name), "utf8")));
  // The merge goes both ways: the person's folder gets `felt`, and the thread's copy gets `canvas`
  // from bringing it up to date.
  expect([await files(root), await files(copy)]).toEqual(Array(2).fill(["felt\n", "canvas\n"]));
  // Newest first: the merge commit that brought main in belongs to no run, and the thread's own
  // commit comes below it.
  expect((await state())[0]).toMatchObject({
    uncommitted: false,
    merge: { state: "merged" },
    commits: [{ message: expect.stringMatching(/^Merge branch 'main' into tarn\//), runId: null }, {}],
  });
  expect(await thread.controller.files.changes(threadId)).toMatchObject({ files: [] });
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "already-merged" });
});

test("a merged file whose line ends Git has converted is no change of the thread any more", async () => {
  const { controller, copy, delivery, git, threadId } = await deliveredThread({
    "": { ".gitattributes": "* text=auto\n" },
  });
  // With `text=auto` Git stores the line end as a single LF, so the 6 bytes written here become
  // the 5 that `cat-file` reports. The file must still not count as a change.
  await change(copy, { "hats.txt": "felt\r\n" });
  await delivery.commit(threadId);
  await delivery.merge(threadId, "");
  expect(git("", "cat-file", "-s", "main:hats.txt")).toBe("5");
  expect(await controller.files.changes(threadId)).toMatchObject({ files: [] });
});

test("conflicts are resolved in the thread, and the merge that was asked for lands by itself", async () => {
  const thread = await behind({ "hats.txt": "straw\n" });
  const { controller, copy, delivery, git, root, state, threadId } = thread;
  // This lists every ref with its object, so the comparison below shows that a merge with
  // conflicts moves none of the person's branches. The markers are in the thread's copy alone.
  const before = git("", "for-each-ref");
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "resolving" });
  expect(git("", "for-each-ref")).toBe(before);
  expect(await readFile(join(copy, "hats.txt"), "utf8")).toContain("<<<<<<<");
  expect((await state())[0]!.merge).toMatchObject({ message: expect.stringContaining("are being resolved") });
  // The run has not ended yet, so there is nothing to commit or to land.
  expect(await delivery.afterRun(threadId)).toBeNull();

  endRun(thread, "error");
  expect(await delivery.afterRun(threadId)).toBeNull();
  expect((await state())[0]!.merge).toMatchObject({ message: expect.stringContaining("no run is resolving them") });
  // Pressing again while no run is at work starts a new run on the same pending merge.
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "resolving" });
  endRun(thread, "error");
  await delivery.afterRun(threadId);

  // The process ended when the next run was on record, and not asked for.
  const runId = randomUUID();
  // Puts an id on record that no run has. `afterRun` must start a run with exactly this id, not
  // with a fresh one.
  controller.delivery.setMerging(threadId, { ...controller.delivery.branch(threadId)!.merging!, runId });
  expect(await delivery.afterRun(threadId)).toBeNull();
  expect(controller.runs.listForThread(threadId).at(-1)!.id).toBe(runId);

  await change(copy, { "hats.txt": "felt and straw\n" });
  endRun(thread, "done");
  // One call commits the resolution and also lands it, because the target was confirmed when the
  // merge was first asked for.
  expect(await delivery.afterRun(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect(await readFile(join(root, "hats.txt"), "utf8")).toBe("felt and straw\n");
  expect(git("", "log", "-1", "--format=%s", "main")).toMatch(/^Merge branch 'main' into tarn\//);
  expect((await state())[0]).toMatchObject({ uncommitted: false, merge: { state: "merged" } });
});

test("conflicts whose resolution failed are resolved by the run that is sent in its place, and then merged", async () => {
  const thread = await behind({ "hats.txt": "straw\n" });
  const { controller, copy, delivery, git, state, threadId } = thread;
  await delivery.merge(threadId, "");
  endRun(thread, "error");
  await delivery.afterRun(threadId);
  // The pending merge still names the run that failed. The repeated run has to count as its
  // successor, so that the state changes back and the merge lands without another press.
  controller.repeat(controller.runs.listForThread(threadId).at(-1)!.id);
  expect((await state())[0]!.merge).toMatchObject({ message: expect.stringContaining("are being resolved") });
  await change(copy, { "hats.txt": "felt and straw\n" });
  endRun(thread, "done");
  expect(await delivery.afterRun(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect(git("", "show", "main:hats.txt")).toBe("felt and straw");
});

/** A thread whose commit sits on one of the person's that they had better not made. */
async function onSecret(options: Parameters<typeof deliveredThread>[1] = {}): Promise<Delivered> {
  const thread = await deliveredThread({ "": { "hats.txt": "wool\n" } }, options);
  const { controller, delivery, git, root, threadId } = thread;
  await change(root, { secret: "1\n" });
  git("", "add", "--all");
  git("", "commit", "--message=Secret");
  // The first copy was made before the Secret commit. Giving it up and preparing the workspace
  // again makes the thread begin from that commit.
  await reclaimWorkspace(controller.database, controller.workspaces.forThread(threadId)!.id);
  const { hostPath: copy } = await controller.prepareWorkspace(threadId);
  await change(copy, { "hats.txt": "felt\n" });
  await delivery.commit(threadId, { given: { subject: "Make hats" } });
  return thread;
}

test.each([["amended"], ["thrown away"]])(
  "a commit that the person has %s does not come back with a thread that began from it",
  async (how) => {
    const { controller, delivery, git, state, threadId } = await onSecret();
    // Takes the file out of the amended commit too. Nothing is then left in it, which is why the
    // amend needs `--allow-empty`.
    if (how === "amended") git("", "rm", "--quiet", "secret");
    git(
      "",
      ...(how === "amended"
        ? ["commit", "--amend", "--allow-empty", "--message=Empty"]
        : ["reset", "--hard", "HEAD~1"]),
    );

    // Only the thread's own commit counts as new. Secret lies below it on the branch, but is not
    // the thread's.
    expect((await state())[0]!.merge).toMatchObject({ state: "behind", paths: ["hats.txt"], newCommits: 1 });
    const { branchName } = controller.delivery.branch(threadId)!;
    // Remembers where main is, so that the squash below can be undone for the second half of the
    // test.
    git("", "branch", "before");
    git("", "merge", "--squash", branchName);
    git("", "commit", "--quiet", "--message=All of it");
    // After the squash main holds all of the thread's content without having its commits. That
    // counts as merged, and nothing is moved onto a new base.
    expect(await delivery.merge(threadId, "")).toMatchObject({ status: "already-merged", target: "main" });

    git("", "reset", "--hard", "before");
    expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
    expect(git("", "ls-files")).toBe(".gitignore\nhats.txt");
    expect(git("", "log", "--format=%s")).not.toContain("Secret");
    // The thread's commit was made anew on top of main under its old message, with no merge
    // commit, as one would have brought Secret back as a parent.
    expect(git("", "log", "-1", "--format=%s")).toBe("Make hats");
    expect((await state())[0]).toMatchObject({ uncommitted: false, merge: { state: "merged" } });
  },
);

test("work on a first commit that the person has amended can be merged", async () => {
  const { copy, delivery, git, state, threadId } = await deliveredThread({ "": {} });
  await change(copy, { "hats.txt": "felt\n" });
  await delivery.commit(threadId);
  // Amending the very first commit leaves main and the thread's branch with no common ancestor.
  git("", "commit", "--amend", "--message=Start");
  expect((await state())[0]!.merge).toMatchObject({ state: "behind", paths: ["hats.txt"], newCommits: 1 });
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  expect(git("", "log", "--format=%s")).toBe("Sell hats, please\nStart");
});

test("a commit that the person amends while a merge begins does not come back with it", async () => {
  const writer = createGitWriter();
  let amend = () => {};
  // Passes calls on to the real writer, but has the person amend right before a `worktree` command
  // runs. `Object.assign` carries over the writer's own properties, so that the function can take
  // its place.
  const asked = Object.assign((call: GitCall) => {
    if (call.argv[0] === "worktree") amend();
    return writer(call);
  }, writer);
  const { delivery, git, threadId } = await onSecret({ git: asked });
  // Set after the setup, so that the setup's own Git calls do not trigger it. It disarms itself
  // first and so happens once.
  amend = () => {
    amend = () => {};
    git("", "rm", "--quiet", "secret");
    git("", "commit", "--amend", "--allow-empty", "--message=Empty");
  };
  // The first try finds that the base was dropped under it and gives up. The second sees this from
  // the start and puts the commit onto the amended one.
  expect(await delivery.merge(threadId, "")).toMatchObject({ message: expect.stringContaining("Merge again.") });
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  expect(git("", "log", "--format=%s")).not.toContain("Secret");
});

test("newer work of the person's that a resolved conflict lacks goes only when they press", async () => {
  // The NUL byte makes Git take the file for binary, so it can't write markers. The person's
  // version is put aside in the copy, and the prompt names its path.
  const thread = await behind({ "hats.txt": "straw\0\n" });
  const { alerts, controller, copy, delivery, git, root, state, threadId } = thread;
  await delivery.merge(threadId, "");
  const { intent } = controller.runs.listForThread(threadId).at(-1)!;
  const [, aside] = /hats\.txt: both changed it, .*`(.+)`/.exec(intent.prompt)!;
  expect(await readFile(join(copy, aside!), "utf8")).toBe("straw\0\n");
  // The run ends well but leaves `hats.txt` as the thread had it, so the resolution lacks the
  // person's `straw`.
  endRun(thread, "done");
  expect(await delivery.afterRun(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect(git("", "log", "-1", "--format=%s", "main")).toBe("Theirs");
  expect(alerts).toMatchObject([{ title: "Not merged into main", body: expect.stringContaining("hats.txt") }]);
  // `undone` warns that a merge would take back the person's newer version. The next press accepts
  // that.
  expect((await state())[0]!.merge).toMatchObject({ state: "ready", undone: ["hats.txt"] });
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  expect(await readFile(join(root, "hats.txt"), "utf8")).toBe("felt\n");
});

test("what a thread does after conflicts that nobody resolved stays out of the target until it is merged", async () => {
  const thread = await behind({ "hats.txt": "straw\n" });
  const { controller, copy, delivery, git, threadId } = thread;
  await delivery.merge(threadId, "");
  endRun(thread, "error");
  await delivery.afterRun(threadId);
  await change(copy, { "hats.txt": "felt\n" });
  // The commit itself succeeds. What must not happen is that it lands on the strength of a
  // confirmation given before the failed run.
  expect(await delivery.commit(threadId, { unasked: true })).toMatchObject({ results: [{ status: "committed" }] });
  await delivery.afterRun(threadId);
  expect(git("", "log", "-1", "--format=%s", "main")).toBe("Theirs");
  expect(controller.delivery.branch(threadId)).toMatchObject({ merging: null, landingInto: null });
});

test.for([false, true])(
  "programs that an agent adds to the repository do not run when a merge lands by itself (a filter: %s)",
  async (hasFilter, { skip }) => {
    skip(hasFilter && !(await writeLimit()), "Without a limit nothing of an agent's runs on this machine.");
    const thread = await behind({ "hats.txt": "straw\n" });
    const { copy, delivery, git, root, state, threadId } = thread;
    // A relative hooks path is looked up in the working tree, so hooks that the agent commits
    // would become the person's once they are merged.
    git("", "config", "core.hooksPath", "hooks");
    if (hasFilter) git("", "config", "filter.shout.smudge", "tr a-z A-Z");
    await delivery.merge(threadId, "");
    const hook = { text: "#!/bin/sh\ntouch ran\n", mode: 0o755 };
    for (const name of ["post-merge", "reference-transaction"]) await putFile(copy, `hooks/${name}`, hook);
    // Without the configured filter Git ignores the attribute, and the text stays as it is.
    await change(copy, { "hats.txt": "felt and straw\n", ".gitattributes": "*.txt filter=shout\n" });
    endRun(thread, "done");
    await delivery.afterRun(threadId);
    expect(await readdir(root)).not.toContain("ran");
    // Without the filter its files would not be what they should.
    expect((await state())[0]!.merge.state).toBe(hasFilter ? "ready" : "merged");
    // With the filter, this press is what merges, and the person's own filter now runs: `felt and
    // straw` arrives in capitals. Without it the work had landed already.
    await delivery.merge(threadId, "");
    const hats = await readFile(join(root, "hats.txt"), "utf8");
    expect(hats).toBe(hasFilter ? "FELT AND STRAW\n" : "felt and straw\n");
  },
);
