/*
 * These tests drive the delivery of a thread's work against real Git repositories and folders on
 * disk: from the thread's copy onto branches, on into the person's checkout, or straight into a
 * folder without Git. A test changes files in the copy, calls commit, merge, push or apply, and
 * then compares what the delivery reports with what Git and the disk hold. The steps of a test
 * build on each other, since branches, runs and refusals stay on record between them. Lists learn
 * of changes through a state read, so a row is checked after one, or after an action that ends
 * with one.
 */
import { randomUUID } from "node:crypto";
import { readdir, readFile, rename, rm, stat, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { RepoDeliveryState } from "#ipc/delivery.ts";
import { applyResultSchema } from "#ipc/delivery.ts";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { Delivery } from "../storage/delivery/delivery.ts";
import { SET_ASIDE } from "../workspace/set-aside.ts";

// The empty key is the repository at the root, and "lib" is a second repository inside its folder.
test("a thread's work in two repositories is committed under one name, each part where it belongs", async () => {
  const { controller, copy, delivery, git, state, threadId } = await deliveredThread({
    "": { "shoes.txt": "leather\n" },
    lib: { "price.txt": "1\n" },
  });
  // With nothing changed, the commit returns before it reserves branches, so no branch is on
  // record afterwards either.
  expect(await delivery.commit(threadId)).toEqual({ results: [] });
  expect(controller.delivery.branches(threadId)).toEqual([]);

  await change(copy, { "hats.txt": "felt\n", "lib/price.txt": "2\n" });
  expect((await state()).map(({ dir, uncommitted, branch }) => [dir, uncommitted, branch])).toEqual([
    ["", true, null],
    ["lib", true, null],
  ]);
  const { results } = await delivery.commit(threadId);
  // One file counts for the root, though two changed below its folder: lib/price.txt belongs to
  // the inner repository, where its path is price.txt.
  expect(results).toMatchObject([
    {
      status: "committed",
      dir: "",
      commit: { message: expect.stringMatching(/^Sell hats, please\n/), filesChanged: 1 },
    },
    { status: "committed", dir: "lib", commit: { files: [{ path: "price.txt", status: "modified" }] } },
  ]);
  const [shop, lib] = await state();
  const { branch, tipSha } = shop!;
  // Names are reserved for the thread's repositories together, before the first one commits. That
  // is how both end up with the same random ending.
  expect([branch, lib!.branch]).toEqual([expect.stringMatching(/^tarn\/sell-hats-please-[0-9a-f]{4}$/), branch]);
  expect(git("lib", "show", `${branch}:price.txt`)).toBe("2");
  expect((await state()).map(({ uncommitted }) => uncommitted)).toEqual([false, false]);
  expect(await delivery.commitFiles({ threadId, repoDir: "", sha: tipSha! })).toMatchObject({
    files: [{ path: "hats.txt", status: "added" }],
  });

  // What is as it was at the start is no change any more, and all the same not yet what the branch has.
  await change(copy, { "hats.txt": null });
  expect((await state()).map(({ uncommitted }) => uncommitted)).toEqual([true, false]);
  await delivery.commit(threadId);
  // The branch now has one commit that adds hats.txt and one that removes it, so its tree equals
  // that of main although its history does not.
  expect(git("", "diff", "--stat", "main", branch!)).toBe("");
  // Open pull requests get it in the background.
  await vi.waitFor(() => expect(controller.holds.isHeld(threadId)).toBe(false));
});

test("a commit that a crash kept off the record is on it with the next one", async () => {
  const { copy, delivery, state, threadId } = await deliveredThread({ "": { a: "1\n" } });
  // Fails the first call alone. By then the commit exists in Git but not on record, as after a
  // kill between the two steps; the next commit gets the real method again.
  const record = vi.spyOn(Delivery.prototype, "recordCommit").mockImplementationOnce(() => {
    throw new Error("The process is gone.");
  });
  // The spy sits on the prototype that other tests share, so it has to go even when this test
  // fails.
  onTestFinished(() => void record.mockRestore());
  await change(copy, { a: "2\n" });
  // An error other than RepoUnavailable is not turned into a refused result, so it rejects the
  // whole call. The look at the copy in the finally block still runs.
  await expect(delivery.commit(threadId)).rejects.toThrow("gone");
  // Whoever was not there can read why.
  expect((await state())[0]!.refusal).toMatchObject({ reason: "failed", message: "The process is gone." });
  await change(copy, { a: "3\n" });
  await delivery.commit(threadId);
  const [{ commits, uncommitted }] = (await state()) as [RepoDeliveryState];
  // Two commits are listed, newest first, and the newer one has the older as its parent: the
  // commit that was missing from the record was found again, not made anew.
  expect([commits.length, commits[0]!.parentSha, uncommitted]).toEqual([2, commits[1]!.sha, false]);
});

test("what a hook refuses goes back to the agent three times, and is committed when a run ends well", async ({
  skip,
}) => {
  skip(!(await writeLimit()), "Without a limit nothing of an agent's runs on this machine.");
  const { controller, copy, delivery, log, root, state, threadId } = await deliveredThread({
    "": { a: "1\n" },
    lib: { b: "1\n" },
  });
  // The hook refuses as long as a file called ugly lies in the folder that is committed. It is
  // installed in the root repository alone, so lib commits without it.
  const hook = '#!/bin/sh\nif [ -e ugly ]; then echo "ugly: no"; exit 1; fi\n';
  await writeFile(join(root, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  await change(copy, { ugly: "1\n", "lib/b": "2\n" });
  const { results } = await delivery.commit(threadId);
  // One refusal does not stop the other repository. The repair run is asked for after both had
  // their turn, since a new run makes the thread busy.
  expect(results).toMatchObject([
    { status: "hook-failed", output: "ugly: no", followUpRunId: expect.any(String) },
    { status: "committed", dir: "lib" },
  ]);
  // The repair run has not ended yet, so a commit in between is told to wait.
  expect(await delivery.commit(threadId, { repoDirs: [""] })).toMatchObject({ results: [{ reason: "busy" }] });

  // Plays the newest run of the thread to its end, after checking that it is a repair and that its
  // prompt quotes the hook. A cancelled run goes there straight from preparing.
  const end = (status: "done" | "cancelled") => {
    const run = controller.runs.listForThread(threadId).at(-1)!;
    expect(run).toMatchObject({
      promptOrigin: "automation",
      intent: { mode: "implementing", prompt: expect.stringContaining("ugly: no") },
    });
    controller.runs.transition(run.id, "preparing");
    if (status === "done") controller.runs.transition(run.id, "running");
    controller.runs.transition(run.id, status);
  };
  // The repair is still under way, so there is nothing to follow up yet.
  expect(await delivery.afterRun(threadId)).toBeNull();
  end("done");
  // The commit above asked for the first repair. Here the first two rounds ask for the second and
  // the third, and the last round gets null: three repairs in total, with ugly still there.
  for (const followUpRunId of [expect.any(String), expect.any(String), null]) {
    const followed = await delivery.afterRun(threadId);
    expect(followed).toMatchObject({ results: [{ status: "hook-failed", followUpRunId }] });
    // The last round started no run, so there is none to end.
    if (followUpRunId) end("done");
  }
  expect(log).toEqual([expect.stringContaining("not handing it off again")]);
  const refusals = async () => (await state()).map(({ refusal }) => refusal);
  // The refusal stays visible for the person after the attempts are used up, with no run at work
  // on it.
  expect(await refusals()).toEqual([expect.objectContaining({ output: "ugly: no", followUpRunId: null }), null]);

  // Nothing is committed by itself here, so the agent has to do it.
  controller.updateThreadSettings(threadId, { autoCommit: false });
  // A commit that is asked for again after the last attempt hands the refusal to the agent once
  // more.
  await delivery.commit(threadId);
  expect(controller.runs.listForThread(threadId).at(-1)!.intent.prompt).toContain("`thread_commit`");
  end("cancelled");
  await change(copy, { ugly: null, pretty: "1\n" });
  // A cancelled run is not followed by a commit, even though the hook would pass by now. It takes
  // the explicit commit below.
  expect([await delivery.afterRun(threadId), await delivery.afterRun(threadId)]).toEqual([null, null]);
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect(await refusals()).toEqual([null, null]);

  // What was said of work that is gone says nothing of other work.
  await change(copy, { ugly: "1\n" });
  await delivery.commit(threadId);
  await change(copy, { ugly: null });
  // Without ugly the copy equals the branch again, so the repository is not among the uncommitted
  // ones and no hook runs.
  expect(await delivery.commit(threadId)).toEqual({ results: [] });
  await change(copy, { pretty: "2\n" });
  expect(await refusals()).toEqual([null, null]);
});

test("a repair that failed leads on once it is sent again, and none begins by itself where agents only answer", async ({
  skip,
}) => {
  skip(!(await writeLimit()), "Without a limit nothing of an agent's runs on this machine.");
  const { controller, copy, delivery, root, state, threadId } = await deliveredThread({ "": { a: "1\n" } });
  const hook = '#!/bin/sh\nif [ -e ugly ]; then echo "ugly: no"; exit 1; fi\n';
  await writeFile(join(root, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  await change(copy, { ugly: "1\n" });
  controller.threads.setMode(threadId, "asking");
  const refused = { status: "hook-failed", followUpRunId: null };
  // In asking mode a commit that nobody asked for reports the refusal but starts no repair. The
  // same commit without this flag, below, does start one.
  expect(await delivery.commit(threadId, { unasked: true })).toMatchObject({ results: [refused] });

  await delivery.commit(threadId);
  const { runs } = controller;
  // Looks up the newest run at each call, so after the repeat it means the run that was sent
  // again.
  const repair = () => runs.listForThread(threadId).at(-1)!.id;
  for (const status of ["preparing", "error"] as const) runs.transition(repair(), status);
  // The repair ended in an error, so nothing is committed after it.
  expect(await delivery.afterRun(threadId)).toBeNull();
  // No start has to look at it.
  expect(controller.delivery.pendingRecommits()).toEqual([]);
  controller.repeat(repair());
  // Sending the run again makes the commit wait for it once more, so that its good end leads to a
  // commit.
  expect(controller.delivery.pendingRecommits()).toHaveLength(1);
  await change(copy, { ugly: null, pretty: "1\n" });
  for (const status of ["preparing", "running", "done"] as const) runs.transition(repair(), status);
  expect(await delivery.afterRun(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect((await state())[0]).toMatchObject({ uncommitted: false, refusal: null });
});

test("what hooks make of a commit comes into the copy too, but for what an agent has changed since", async () => {
  const writeMessage = vi.fn(async () => null);
  const thread = await deliveredThread({ "": { hats: "wool\n", caps: "1\n" } }, { writeMessage });
  const { controller, copy, delivery, git, log, root, state, threadId } = thread;
  // Turns each staged file that still exists into capitals, stages it again, and adds a file of
  // its own. The shell drops the last newline of the output and echo puts one back, so "felt"
  // becomes "FELT" with the same ending.
  const hook = `#!/bin/sh
for file in $(git diff --cached --name-only --diff-filter=d); do echo "$(tr a-z A-Z <$file)" >$file; git add $file; done
echo made >made; git add made
`;
  await writeFile(join(root, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  await change(copy, { hats: "felt\n", caps: "two\n" });
  // The message is written while the commit is under way, so this stands for an agent that edits
  // caps at that moment. The commit has taken "two" by then.
  writeMessage.mockImplementationOnce(async () => {
    await change(copy, { caps: "three\n" });
    return null;
  });
  await delivery.commit(threadId);
  const files = (folder: string) =>
    Promise.all(["hats", "caps", "made"].map((name) => readFile(join(folder, name), "utf8")));
  // hats was untouched since, so it takes the hook's version, and made is new. caps keeps "three",
  // because the branch's "TWO" would overwrite newer work.
  expect(await files(copy)).toEqual(["FELT\n", "three\n", "made\n"]);
  expect((await state())[0]!.uncommitted).toBe(true);

  await delivery.commit(threadId);
  await delivery.merge(threadId, "");
  expect([await files(root), await files(copy)]).toEqual(Array(2).fill(["FELT\n", "THREE\n", "made\n"]));
  expect(await controller.files.changes(threadId)).toMatchObject({ files: [] });

  // Nothing is left of this by the hook.
  await change(copy, { hats: "felt\n" });
  // The hook turns "felt" into "FELT", which the branch already has, so there is nothing left to
  // commit.
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ status: "no-changes" }] });
  // The commit at the start and two of the thread: the merge added none of its own, and neither
  // did the attempt without changes.
  expect(git("", "log", "--oneline", "--all").split("\n")).toHaveLength(3);
  expect([(await state())[0]!.uncommitted, log]).toEqual([false, []]);
});

test("a change inside a large file and thousands of new files come home whole", async () => {
  const large = "x".repeat(34_000_000);
  const { controller, copy, delivery, root, state, threadId } = await deliveredThread({ "": { data: large } });
  // One more than the 2,000 files that the list for the window holds.
  const many = Array.from({ length: 2_001 }, (_, file) => `many/${file}`);
  // The first character changes and the size stays the same, so the size alone does not give the
  // change away.
  await change(copy, { data: `y${large.slice(1)}`, ...Object.fromEntries(many.map((path) => [path, path])) });
  // The window's list is cut.
  expect(await controller.files.changes(threadId)).toMatchObject({
    files: { length: 2_000 },
    counts: { modified: 1, added: 2_001 },
    truncated: true,
  });
  // 2,001 new files and one modified: the commit works from the full changes, not from the list
  // that was cut.
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ commit: { filesChanged: 2_002 } }] });
  await change(copy, { data: `z${large.slice(1)}`, "many/0": null });
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ commit: { filesChanged: 2 } }] });
  expect(await state()).toMatchObject([{ uncommitted: false }]);
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  // The new first character is followed by the old content, so the second commit's change came
  // through the merge too.
  expect((await readFile(join(root, "data"), "utf8")).slice(0, 2)).toBe("zx");
});

test("lists tell how far a thread's work has come home", async () => {
  const { controller, copy, delivery, threadId } = await deliveredThread({ "": { a: "1\n" } });
  // The flag comes first, then one entry for each repository with delivered work, so a lone flag
  // means that nothing is delivered yet.
  const listed = () => {
    const { delivered, isUncommitted } = controller.threads.row(threadId);
    return [isUncommitted, ...delivered];
  };
  await change(copy, { a: "2\n" });
  // Rows are not computed when they are read. This read of the state is what stores the flag.
  await delivery.state(threadId);
  expect(listed()).toEqual([true]);
  await delivery.commit(threadId);
  const repo = { commitCount: 1, additions: 1, mergedToProject: false, hasNewerCommits: false, pullRequest: null };
  expect(listed()).toEqual([false, expect.objectContaining(repo)]);
  await delivery.merge(threadId, "");
  expect(listed()).toEqual([false, expect.objectContaining({ ...repo, mergedToProject: true })]);
  await change(copy, { a: "3\n" });
  await delivery.commit(threadId);
  // A later commit does not take the merge back: mergedToProject stays true, and hasNewerCommits
  // tells that the project lacks the newest work.
  const newer = { commitCount: 2, mergedToProject: true, hasNewerCommits: true };
  expect(listed()).toEqual([false, expect.objectContaining(newer)]);
});

test("a branch that leaves no room for those of threads is named", async () => {
  const { copy, delivery, git, threadId } = await deliveredThread({ "": { a: "1\n" } });
  // Git can't have a branch called tarn next to branches below tarn/, since one name would have to
  // be a file and a folder of refs at once.
  git("", "branch", "tarn");
  await change(copy, { a: "2\n" });
  await expect(delivery.commit(threadId)).rejects.toThrow("The repository shop has a branch called tarn");
});

test("what lies beside the repositories of a folder is applied to it", async () => {
  const { controller, copy, delivery, root, state, threadId } = await deliveredThread({
    api: { a: "1\n" },
    web: { w: "1\n" },
  });
  const listed = () => {
    const { isUnapplied, isUncommitted } = controller.threads.row(threadId);
    return { isUnapplied, isUncommitted };
  };
  await change(copy, { "compose.yml": "web:\n", "web/w": "2\n" });
  expect(await delivery.state(threadId)).toMatchObject({ kind: "git", unapplied: { clean: 1, total: 1 } });
  // The list shows one thing at a time, and uncommitted work goes before unapplied work.
  // compose.yml shows up there once web is committed.
  expect(listed()).toEqual({ isUnapplied: false, isUncommitted: true });
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ dir: "web", status: "committed" }] });
  expect((await state()).map(({ uncommitted }) => uncommitted)).toEqual([false, false]);
  expect(listed()).toEqual({ isUnapplied: true, isUncommitted: false });
  // A runId marks a commit by an agent, which gets an error that it can read. The same call by the
  // person would answer with empty results.
  const ofAgent = delivery.commit(threadId, { runId: randomUUID(), given: { subject: "Compose" } });
  await expect(ofAgent).rejects.toThrow("beside the Git repositories");

  const plan = await controller.applyPlan(threadId);
  expect(plan).toMatchObject({ entries: [{ path: "compose.yml", category: "clean", action: "create" }] });
  const { copyHash } = (plan as { entries: { copyHash: string }[] }).entries[0]!;
  // The second entry lies inside a repository, whose files come home by commits. Asking for it
  // here must not write it, so web/w in the folder keeps "1".
  await delivery.apply(threadId, [
    { path: "compose.yml", action: "create", copyHash },
    { path: "web/w", action: "update", copyHash },
  ]);
  expect([await readFile(join(root, "compose.yml"), "utf8"), await readFile(join(root, "web/w"), "utf8")]).toEqual([
    "web:\n",
    "1\n",
  ]);
  expect(await delivery.state(threadId)).not.toHaveProperty("unapplied");
  expect(listed()).toEqual({ isUnapplied: false, isUncommitted: false });
});

test("a repository that was removed keeps no other from coming home", async () => {
  const { copy, delivery, root, state, threadId } = await deliveredThread({ api: { a: "1\n" }, web: { w: "1\n" } });
  await change(copy, { "api/a": "2\n", "web/w": "2\n" });
  // The repository's folder is gone from where the thread knows it, as if the person had renamed
  // it.
  await rename(join(root, "api"), join(root, "server"));
  // The failure to open api becomes a result of its own, in the order of the repositories, and web
  // is committed after it.
  const [refused, committed] = (await delivery.commit(threadId)).results;
  expect(refused).toMatchObject({
    status: "refused",
    dir: "api",
    message: expect.stringContaining("no longer a directory"),
  });
  expect(committed).toMatchObject({ status: "committed", dir: "web" });
  expect(await state()).toMatchObject([{ uncommitted: true, refusal: { dir: "api" } }, { uncommitted: false }]);
  expect(await delivery.merge(threadId, "web")).toMatchObject({ status: "merged" });
  expect((await delivery.push(threadId)).results).toMatchObject([{ dir: "api", status: "refused" }, { dir: "web" }]);
  await rename(join(root, "server"), join(root, "api"));

  // Now the other side is missing: the repository is back, but the thread's copy of it is gone.
  await rm(join(copy, "api"), { recursive: true });
  await change(copy, { "web/w": "3\n" });
  expect((await delivery.commit(threadId)).results).toMatchObject([{ status: "refused" }, { status: "committed" }]);
});

test("a plain folder gets what the person confirmed", async () => {
  const { controller, copy, delivery, root, threadId } = await deliveredThread({});
  const isListed = () => controller.threads.row(threadId).isUnapplied;
  await change(copy, { "hats.txt": "felt\n", "shoes.txt": "leather\n", "socks.txt": "wool\n" });
  expect(await delivery.state(threadId)).toMatchObject({ kind: "folder", unapplied: { clean: 3 } });
  // Without a repository the commit does no more than refresh the lists, which is why the row
  // below tells of unapplied work.
  expect(await delivery.commit(threadId)).toEqual({ results: [] });
  expect(isListed()).toBe(true);
  const ofAgent = delivery.commit(threadId, { runId: randomUUID(), given: { subject: "Sell" } });
  await expect(ofAgent).rejects.toThrow("no Git repository to commit to");
  // Makes a new plan at each call, since an entry's copyHash stands for the content that was
  // planned. Conflicts are left out.
  const clean = async () => {
    const plan = await controller.applyPlan(threadId);
    if (plan.status !== "ok") throw new Error("There is no plan.");
    return plan.entries.flatMap((entry) => {
      if (entry.category !== "clean") return [];
      const { action, copyHash, path } = entry;
      return [{ action, copyHash, path }];
    });
  };
  const [hats, shoes] = await clean();
  // This happens after the plan was made, so shoes.txt is no longer what was confirmed. It is
  // skipped and becomes a conflict, while hats.txt is still written.
  await change(root, { "shoes.txt": "mine\n" });
  const result = await delivery.apply(threadId, [hats!, shoes!]);
  expect(applyResultSchema.parse(result)).toEqual({
    applied: [{ path: "hats.txt", action: "create" }],
    skipped: [{ path: "shoes.txt", reason: "changed", message: expect.any(String) }],
    notApplied: [{ path: "shoes.txt", category: "conflict" }],
  });
  expect(await readdir(root)).toEqual(["hats.txt", "shoes.txt"]);

  // What agents do to these files next is no conflict with what the folder got from them.
  await change(copy, { "hats.txt": "felt and straw\n" });
  // hats.txt is compared with what the folder got last time, so it is an update. socks.txt was
  // clean before but not asked for, so it is still waiting.
  const update = await clean();
  expect(update).toMatchObject([{ path: "hats.txt", action: "update" }, { path: "socks.txt" }]);
  await delivery.apply(threadId, update);
  await change(copy, { "hats.txt": null });
  await delivery.apply(threadId, await clean());
  expect(await readdir(root)).toEqual(["shoes.txt", "socks.txt"]);
  expect(await controller.files.changes(threadId)).toMatchObject({ files: [{ path: "shoes.txt" }] });
  // A conflict counts as unapplied too.
  expect(isListed()).toBe(true);
  // With the same content on both sides the conflict is gone, without anything being applied.
  await change(root, { "shoes.txt": "leather\n" });
  await delivery.state(threadId);
  expect(isListed()).toBe(false);

  // Of a file that both changed the person keeps theirs, and the thread goes on from that.
  await change(root, { "shoes.txt": "mine\n" });
  await change(copy, { "shoes.txt": "the thread's\n" });
  // Keeping takes the person's version into the copy. The thread's own version is not lost: it
  // moves into a folder named after the file, under the place for what is set aside.
  await delivery.apply(threadId, [{ path: "shoes.txt", action: "keep" }]);
  expect([await readFile(join(root, "shoes.txt"), "utf8"), await readFile(join(copy, "shoes.txt"), "utf8")]).toEqual(
    Array(2).fill("mine\n"),
  );
  expect(isListed()).toBe(false);
  const [aside] = await readdir(join(copy, SET_ASIDE, "shoes.txt"));
  expect(await readFile(join(copy, SET_ASIDE, "shoes.txt", aside!), "utf8")).toBe("the thread's\n");
  await change(copy, { "shoes.txt": "both\n" });
  // The version that was kept is the new common ground, so the thread's next edit is a clean
  // update and no second conflict.
  expect(await clean()).toMatchObject([{ path: "shoes.txt", action: "update" }]);

  await writeFile(join(copy, "film"), "");
  // Makes the empty file 34,000,000 bytes long without writing its content.
  await truncate(join(copy, "film"), 34_000_000);
  await delivery.apply(threadId, await clean());
  expect(await stat(join(root, "film"))).toMatchObject({ size: 34_000_000 });

  // A thread's folder in its place is left alone.
  await change(copy, { "shoes.txt": null });
  // This takes a call of its own, after the file is removed: one path can't be a file and a folder
  // at the same time.
  await change(copy, { "shoes.txt/left": "1\n" });
  await change(root, { "shoes.txt": "mine again\n" });
  const { skipped } = await delivery.apply(threadId, [{ path: "shoes.txt", action: "keep" }]);
  // Taking the person's file would mean replacing a whole folder of the thread, so the entry fails
  // and the folder keeps what it holds.
  expect(skipped).toMatchObject([{ path: "shoes.txt", reason: "failed" }]);
  expect(await readdir(join(copy, "shoes.txt"))).toEqual(["left"]);
});
