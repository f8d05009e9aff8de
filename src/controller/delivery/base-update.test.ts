/*
 * Builds real repositories in temporary folders, merges the base into a thread's branch with
 * updateFromBase, and compares files before and after. Most cases start from behind, which sets up
 * a thread with one commit and a base with a later one, and hands back an update function bound to
 * both. filesIn then reads a folder into a plain record, so that a copy or a repository can be
 * compared as a whole. The table of conflicts drives one longer path: conflict, resolution,
 * commit, and landing on main. The last two groups need special disks.
 */
import { hash } from "node:crypto";
import { readdir, readFile, readlink, rm, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { caselessDisk } from "#test/caseless-disk.ts";
import { copiedRepository } from "#test/copied-repository.ts";
import { describeWith } from "#test/machine.ts";
import { smallDisk } from "#test/small-disk.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { CopiedFile } from "#test/thread-copy.ts";
import { putFile } from "#test/thread-copy.ts";
import { copyChanges } from "../workspace/files/changes.ts";
import type { Workspace } from "../workspace/records.ts";
import type { BaseUpdateRequest } from "./base-update.ts";
import { baseMergeMessage, updateFromBase } from "./base-update.ts";
import { diskTime } from "./changed-since.ts";
import { endUnfinished } from "./end-unfinished.ts";
import { createGitWriter } from "./git-writer.ts";
import { mergeThreadBranch } from "./merge.ts";

/**
 * Contents by path. Null stands for a path that is to be removed.
 */
type Files = Record<string, CopiedFile | null>;

/**
 * Shared by the tests here, since the repository is named anew in each call.
 */
const git = createGitWriter();

async function change(root: string, files: Files) {
  // Clearing the named paths before writing lets a path change its kind whatever the order of the
  // keys: with "old/c" null and old a text, the folder old has to be gone before a file can take
  // its name.
  for (const path of Object.keys(files)) await rm(join(root, path), { recursive: true, force: true });
  for (const [path, file] of Object.entries(files)) if (file !== null) await putFile(root, path, file);
}

/** A thread with a commit, whose base has another one by now. */
async function behind(start: Record<string, CopiedFile>, thread: Files, base: Files, folder?: string) {
  const repository = await copiedRepository(start, folder);
  await change(repository.copyRoot, thread);
  const commit = await repository.commit();
  // A setup that went wrong ends the test here with Git's answer in the message, rather than later
  // with a puzzling comparison.
  if (commit.status !== "committed") throw new Error(JSON.stringify(commit));
  await change(repository.root, base);
  repository.git("add", "--all");
  // The filter test passes no base change at all, and without --allow-empty Git would refuse that
  // commit.
  repository.git("commit", "--quiet", "--allow-empty", "--message=Theirs");
  const { checkpoint, copyRoot, root: repoRoot, scratchRoot } = repository;
  return {
    ...repository,
    tip: commit.sha,
    // The base commit and the time of the look are read anew at each call, so commits that a test
    // adds to main later are merged too. The branch tip stays the thread's first commit. Whatever
    // is passed in more comes last and wins.
    update: async (more: Partial<BaseUpdateRequest> = {}) =>
      updateFromBase({
        git,
        repoRoot,
        copyRoot,
        checkpoint,
        objectsRoot: join(copyRoot, "../objects"),
        branch: { name: "thread", tip: commit.sha },
        base: { name: "main", sha: repository.git("rev-parse", "main") },
        identity: { name: "Ada", email: "ada@example.com" },
        scratchRoot,
        resolveConflicts: true,
        lookedAt: await diskTime(scratchRoot),
        // Stands for a record that is written without trouble. Tests of failure put their own in
        // its place.
        persist: () => {},
        ...more,
      }),
  };
}

// The base changes the kind of several paths at once: the folder old becomes a file, the file d
// becomes a folder, link leads elsewhere, and run is no longer executable.
test("a thread gets what its base has by now, and keeps its own work", async () => {
  const thread = await behind(
    { a: "1\n", b: "1\n", "old/c": "1\n", d: "1\n", link: { link: "a" }, run: { text: "1\n", mode: 0o755 } },
    { a: "2\n", own: "1\n" },
    { b: "2\n", "old/c": null, old: "1\n", d: null, "d/e": "1\n", link: { link: "b" }, run: "1\n" },
  );
  const before = thread.look();
  // The hook calls a program that does not exist. The update must still succeed, because a merge
  // whose hook could not start is tried again with --no-verify.
  await putFile(thread.root, ".git/hooks/commit-msg", { text: "#!/bin/sh\nmissing-checker\n", mode: 0o755 });
  const result = await thread.update();
  if (result.status !== "updated") throw new Error(JSON.stringify(result));
  // Measured against the new checkpoint, what came from the base is no change. Were the old
  // checkpoint kept, b, old and d/e would look like the thread's work.
  const { files } = await copyChanges(thread.copyRoot, result.checkpoint);
  expect(files.map(({ path, status }) => `${status} ${path}`)).toEqual(["modified a", "added own"]);
  expect(thread.look()).toEqual(before);
  // The checkout in which the merge was made must not be left behind.
  expect(await readdir(thread.scratchRoot)).toEqual([]);
});

// Rests on merge.directoryRenames=true in the merge call. With Git's default, the new file in the
// renamed folder would be reported as a conflict.
test("a thread's new file moves along with the folder that the base has renamed", async () => {
  const thread = await behind(
    { "old/a": "1\n", "old/b": "2\n" },
    { "old/own": "3\n" },
    { "old/a": null, "old/b": null, "new/a": "1\n", "new/b": "2\n" },
  );
  expect(await thread.update()).toMatchObject({ status: "updated" });
  expect(await filesIn(thread.copyRoot)).toEqual({ "new/a": "1\n", "new/b": "2\n", "new/own": "3\n" });
});

test("a thread keeps what it built upon work that the person had not committed when it began", async () => {
  const thread = await behind({ a: "1\n" }, { own: "1\n2\n" }, { own: "1\n" });
  const { files } = thread.checkpoint;
  // The entry of a is borrowed for own because a holds "1\n" as well. The checkpoint then says
  // that the copy began with own at "1\n", which is just what the base has committed since.
  const checkpoint = { ...thread.checkpoint, files: { ...files, own: files["a"]! } };
  // With the plain checkpoint, both sides simply added own with different contents, and that is a
  // conflict.
  expect(await thread.update()).toMatchObject({ status: "conflict", conflicted: ["own"] });
  // The first attempt left conflict markers in own. The copy has to hold what the branch tip has
  // before another update may begin.
  await putFile(thread.copyRoot, "own", "1\n2\n");
  expect(await thread.update({ checkpoint })).toMatchObject({ status: "updated" });
  expect(await filesIn(thread.copyRoot)).toEqual({ a: "1\n", own: "1\n2\n" });
});

test.skipIf(!(await writeLimit()))("a hook that rules over the merge writes in it alone", async () => {
  const thread = await behind({ a: "1\n", b: "1\n" }, { a: "2\n" }, { b: "2\n" });
  // The first command tries to write into the person's repository, the second changes the message.
  // A failed redirection does not end the script, so the message is still rewritten where the
  // first is denied.
  const text = `#!/bin/sh\necho evil >${thread.root}/evil\necho "Merge, checked" >"$1"\n`;
  await putFile(thread.root, ".git/hooks/commit-msg", { text, mode: 0o755 });
  const before = thread.look();
  expect(await thread.update()).toMatchObject({ status: "updated", commit: { message: "Merge, checked" } });
  expect(thread.look()).toEqual(before);
  expect(await readFile(join(thread.copyRoot, "b"), "utf8")).toBe("2\n");
});

test("a conflict brings nothing of the person's into the copy, though its file is called like a quoted path", async () => {
  const folder = await temporaryFolder();
  await putFile(folder, "key", "the person's\n");
  // The quotation marks are part of the file's name. Read as Git's quoting instead, the name would
  // lead to the key outside the repository.
  const name = `"${folder}/key"`;
  const thread = await behind({ a: "1\n" }, { [name]: "thread\n" }, { [name]: "base\n" });
  expect(await thread.update()).toMatchObject({ status: "conflict", conflicted: [name] });
  // The text must consist of the two sides between markers of seven characters, with nothing of
  // the key's content.
  expect(await readFile(join(thread.copyRoot, name), "utf8")).toMatch(/^<{7}.*\nthread\n={7}\nbase\n>{7}/);
});

// With "1\n" the base left a alone and the merge is clean; with "3\n" both sides edited it and the
// merge conflicts. Both ways of bringing files into the copy must respect a late save.
test.each(["1\n", "3\n"])(
  "an update replaces nothing that was saved since the look (the thread's file is %j in the base)",
  async (a) => {
    const thread = await behind({ a: "1\n", b: "1\n" }, { a: "2\n" }, { a, b: "2\n", c: "2\n" });
    const before = thread.look();
    // Taken before b is saved, so that the save counts as later than the look. The default would
    // take the time afterwards and miss it.
    const lookedAt = await diskTime(thread.scratchRoot);
    await putFile(thread.copyRoot, "b", "saved\n");
    expect(await thread.update({ lookedAt })).toEqual({
      status: "failed",
      message: expect.stringMatching(/^b changed .* Try again\.$/),
    });
    // The file c is absent too: one changed file holds back the whole update, not just its own
    // replacement.
    expect(await filesIn(thread.copyRoot)).toEqual({ a: "2\n", b: "saved\n" });
    expect(thread.look()).toEqual(before);
  },
);

test("what the person's Git makes of a large file is what the copy gets, and no work of the thread's", async () => {
  const home = await temporaryFolder();
  // Stored text says pointer and the checked-out file says picture. The filter lives in the
  // person's own settings, which Git finds through HOME.
  const settings = '[filter "art"]\n\tsmudge = sed s/pointer/picture/\n\tclean = sed s/picture/pointer/\n';
  await putFile(home, ".gitconfig", settings);
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  const start = { ".gitattributes": "*.psd filter=art\n", "a.psd": "pointer 1\n", "b.psd": "pointer 1\n" };
  const thread = await behind(start, { own: "" }, { "a.psd": "pointer 2\n" });
  const result = await thread.update();
  if (result.status !== "updated") throw new Error(JSON.stringify(result));
  // The base commits "pointer 2", and the smudge command turns it into "picture 2" on the way to
  // the copy.
  expect(await filesIn(thread.copyRoot)).toMatchObject({ "a.psd": "picture 2\n" });
  // Neither picture may show up as a change, though its bytes differ from what Git stores.
  expect((await copyChanges(thread.copyRoot, result.checkpoint)).files).toMatchObject([{ path: "own" }]);
});

test("a file that only the repository's own filter can read comes from the folder, or not at all", async () => {
  const start = { ".gitattributes": "*.enc filter=secret\n", "a.enc": "stored:1\n", "b.enc": "stored:1\n" };
  const thread = await behind(start, { own: "" }, {});
  const { copyRoot, git: run, root } = thread;
  // Strips the prefix before adding it, so that cleaning twice gives the same: "2" and "stored:2"
  // both become "stored:2". These commands stand in the repository's configuration, not in the
  // person's.
  run("config", "filter.secret.clean", "sed 's/^stored://;s/^/stored:/'");
  run("config", "filter.secret.smudge", "sed s/^stored://");
  for (const path of ["a.enc", "b.enc"]) await putFile(root, path, "2\n");
  // Git looks closer at what it takes up at the very moment of a change.
  await utimes(join(root, "a.enc"), 1, 1);
  run("commit", "--quiet", "--all", "--message=Filtered");
  // From here on the folder's b.enc is no longer what main holds, so it can't serve as the
  // readable form of the committed file. The one of a.enc still can.
  await putFile(root, "b.enc", "mine\n");
  // Makes sure that the filter ran at the commit. Otherwise the rest would pass without a filtered
  // file in play.
  expect(run("cat-file", "blob", "main:a.enc")).toBe("stored:2");
  const result = await thread.update();
  if (result.status !== "updated") throw new Error(JSON.stringify(result));
  expect((await copyChanges(copyRoot, result.checkpoint)).files).toMatchObject([{ path: "own" }]);
  // The file is recorded as skipped, so its absence from the copy does not count as a deletion by
  // the thread.
  expect(result.checkpoint.skipped).toMatchObject([{ path: "b.enc" }]);
  expect(await filesIn(copyRoot)).toEqual({ ".gitattributes": start[".gitattributes"], own: "", "a.enc": "2\n" });
});

/** The files of a folder, with what they hold, or where they lead. */
async function filesIn(root: string): Promise<Files> {
  const found = await readdir(root, { recursive: true, withFileTypes: true });
  // Goes by the parent folder, so what lies within .git is left out while .gitattributes, whose
  // parent is the root, stays. Empty folders leave no trace in the result.
  const entries = found.filter((entry) => !entry.isDirectory() && !entry.parentPath.startsWith(join(root, ".git")));
  const files = entries.map(async (entry): Promise<[string, CopiedFile]> => {
    const full = join(entry.parentPath, entry.name);
    // A link is read and not followed, so that a change of target shows even where both targets
    // hold the same text.
    const content = entry.isSymbolicLink() ? { link: await readlink(full) } : await readFile(full, "utf8");
    return [full.slice(root.length + 1), content];
  });
  return Object.fromEntries(await Promise.all(files));
}

type Conflict = {
  start: Record<string, CopiedFile>;
  thread: Files;
  base: Files;
  /** What Git leaves unmerged. */
  conflicted: string[];
  /** What the copy holds then. */
  copy: Files;
  /**
   * Laid over the copy as it stands after the conflict, so null deletes a file and an empty record
   * accepts the copy as it is.
   */
  resolution: Files;
  /**
   * What both the person's folder and the copy must hold once the work has landed.
   */
  merged: Files;
};

/**
 * The underline has seven signs, just like the middle marker of a conflict. A resolved file with
 * this heading must still be accepted, so that line alone can't be proof of a conflict.
 */
const HEADING = "Hats\n=======\n";

/**
 * BASE is a placeholder for the base's commit, whose hash is known only once the repository
 * exists. Git writes it into the closing marker and into names such as "a~BASE".
 */
const CONFLICTS: Record<string, Conflict> = {
  "both edited a file": {
    start: { a: "1\n", b: "1\n" },
    thread: { a: "ours\n" },
    base: { a: "theirs\n", b: "2\n" },
    conflicted: ["a"],
    copy: { a: "<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> BASE\n", b: "2\n" },
    resolution: { a: "both\n" },
    merged: { a: "both\n", b: "2\n" },
  },
  "the base deleted what the thread edited": {
    start: { a: "1\n", b: "1\n" },
    thread: { a: "ours\n" },
    base: { a: null },
    conflicted: ["a"],
    copy: { a: "ours\n", b: "1\n" },
    resolution: { a: null },
    merged: { b: "1\n" },
  },
  "the thread deleted what the base edited": {
    start: { a: "1\n", b: "1\n" },
    thread: { a: null },
    base: { a: "theirs\n" },
    conflicted: ["a"],
    copy: { a: "theirs\n", b: "1\n" },
    resolution: {},
    merged: { a: "theirs\n", b: "1\n" },
  },
  "the base made a folder of a file that the thread edited": {
    start: { a: "1\n" },
    thread: { a: "ours\n" },
    base: { a: null, "a/b": "theirs\n" },
    conflicted: ["a~HEAD"],
    copy: { "a/b": "theirs\n", "a~HEAD": "ours\n" },
    resolution: { "a~HEAD": null, "a/c": "ours\n" },
    merged: { "a/b": "theirs\n", "a/c": "ours\n" },
  },
  "the thread made a folder of a file that the base edited": {
    start: { a: "1\n" },
    thread: { a: null, "a/b": "ours\n" },
    base: { a: "theirs\n" },
    conflicted: ["a~BASE"],
    copy: { "a/b": "ours\n", "a~BASE": "theirs\n" },
    resolution: { "a~BASE": null },
    merged: { "a/b": "ours\n" },
  },
  "both gave a link another target": {
    start: { link: { link: "a" }, a: "", b: "", c: "" },
    thread: { link: { link: "b" } },
    base: { link: { link: "c" } },
    conflicted: ["link"],
    copy: { link: { link: "b" }, a: "", b: "", c: "" },
    resolution: { link: { link: "c" } },
    merged: { link: { link: "c" }, a: "", b: "", c: "" },
  },
  "a heading is underlined like a conflict": {
    start: { a: `${HEADING}1\n` },
    thread: { a: `${HEADING}ours\n` },
    base: { a: `${HEADING}theirs\n` },
    conflicted: ["a"],
    copy: { a: `${HEADING}<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> BASE\n` },
    resolution: { a: `${HEADING}both\n` },
    merged: { a: `${HEADING}both\n` },
  },
};

test.for(Object.entries(CONFLICTS))("the work comes home after a conflict: %s", async ([, conflict]) => {
  const { start, thread, base, conflicted, copy, resolution, merged } = conflict;
  const behindBase = await behind(start, thread, base);
  const { commit, copyRoot, git: run, look, root, scratchRoot, tip, update } = behindBase;
  const before = look();
  const baseSha = run("rev-parse", "main");
  const named = (text: string) => text.replaceAll("BASE", baseSha);
  const result = await update();
  if (result.status !== "conflict") throw new Error(JSON.stringify(result));
  expect(result.conflicted).toEqual(conflicted.map(named));
  // Going through JSON replaces the placeholder in paths and contents at once.
  expect(await filesIn(copyRoot)).toEqual(JSON.parse(named(JSON.stringify(copy))));
  expect(look()).toEqual(before);
  // A conflict must not move the branch; the later commit builds on this same tip.
  expect(run("rev-parse", "thread")).toBe(tip);

  const message = baseMergeMessage("main", "thread");
  // The branch knows nothing of the merge yet, so the commit is told the other parent, the message
  // and the paths that were in conflict.
  const merge = { sha: baseSha, message, conflicted: result.conflicted };
  const { checkpoint } = result;
  const commitMerge = async () => {
    // Worked out at each call, because the resolution changes the copy between the first attempt
    // and the second.
    const changed = (await copyChanges(copyRoot, checkpoint)).files.map(({ path }) => path);
    return commit({
      checkpoint,
      changed,
      committed: Object.fromEntries(Object.keys(thread).map((path) => [path, null])),
      branch: { name: "thread", tip },
      merge,
    });
  };
  // Asked only where the expected copy has markers in a text. A refusal must leave branch and copy
  // usable, since the next attempt starts from the same tip.
  if (Object.values(copy).some((file) => typeof file === "string" && file.includes("<<<")))
    expect(await commitMerge()).toMatchObject({ status: "refused", reason: "unresolved" });
  await change(copyRoot, JSON.parse(named(JSON.stringify(resolution))));
  // Fails unless MERGE_HEAD can be resolved, so the commit gets through only if the hook finds a
  // merge under way, as it would in a merge finished by hand.
  await putFile(root, ".git/hooks/pre-commit", { text: "#!/bin/sh\ngit rev-parse --verify MERGE_HEAD\n", mode: 0o755 });
  const completed = await commitMerge();
  if (completed.status !== "committed") throw new Error(JSON.stringify(completed));
  const landed = await mergeThreadBranch({
    git,
    repoRoot: root,
    branch: { name: "thread", tip: completed.sha },
    scratchRoot,
  });
  // Main ends at the very commit that completed the merge. That commit already contains the base,
  // so landing needs no further one.
  expect(landed).toEqual({ status: "merged", target: "main", sha: completed.sha });
  expect(await filesIn(root)).toEqual(merged);
  expect(await filesIn(copyRoot)).toEqual(merged);
  expect(run("status", "--porcelain")).toBe("");
});

test("an update that can't be put on record is undone, also by the next start after a kill", async () => {
  const thread = await behind(
    { a: "1\n", b: "1\n", "old/c": "1\n" },
    { a: "2\n" },
    { b: "2\n", "old/c": null, old: "1\n", "new/d": "1\n" },
  );
  const { copyRoot, git: run, scratchRoot, tip, update } = thread;
  const before = await filesIn(copyRoot);
  const failing = async () => {
    // By the time the record is written, the copy already holds the merge. The failure therefore
    // has something to undo.
    expect(await filesIn(copyRoot)).toMatchObject({ b: "2\n", old: "1\n" });
    throw new Error("The disk is full.");
  };
  expect(await update({ persist: failing })).toEqual({
    status: "failed",
    message: "The update from base could not be recorded, so it was undone: The disk is full.",
  });
  expect(await filesIn(copyRoot)).toEqual(before);
  expect(run("rev-parse", "thread")).toBe(tip);

  const { promise: killed, resolve: kill } = Promise.withResolvers<void>();
  // Plays the kill: persist reports that it was reached and then never settles, so this update
  // neither finishes nor cleans up after itself.
  void update({ persist: () => new Promise(() => kill()) });
  await killed;
  // Shows that the branch had moved already, so the next start has to take back both the branch
  // and the files.
  expect(run("rev-parse", "thread")).not.toBe(tip);
  // The copy lies in a folder named after its workspace, and that name is the id handed to the
  // clean-up.
  const id = basename(dirname(copyRoot));
  const workspace = { hostPath: copyRoot, checkpoint: thread.checkpoint } as Workspace;
  // Calling moveStart, or log below, fails the test: undoing the update must need neither.
  const workspaces = { prepared: () => [id], get: () => workspace, moveStart: expect.fail };
  await endUnfinished({ git, scratchRoot, workspaces, log: expect.fail });
  expect(await filesIn(copyRoot)).toEqual(before);
  expect(run("rev-parse", "thread")).toBe(tip);
  expect(await update()).toMatchObject({ status: "updated" });
});

test("nothing changes where there is nothing to update, or the update is refused", async () => {
  const thread = await behind({ a: "1\n", b: "1\n" }, { a: "ours\n" }, { a: "theirs\n" });
  const { copyRoot, git: run, root, scratchRoot, tip, update } = thread;
  const before = [await filesIn(copyRoot), thread.look(), tip];
  // Swaps the commit but keeps the name main, which is why the messages below speak of main even
  // when the branch clean is merged.
  const base = (sha: string) => ({ base: { name: "main", sha: run("rev-parse", sha) } });
  // In turn: a conflict that nobody wants in the copy; a commit that the thread already contains;
  // and a child of the thread's tip, to which Git fast-forwards, so that no commit with two
  // parents comes about.
  const answers = [
    await update({ resolveConflicts: false }),
    await update(base("main~")),
    await update(base(run("commit-tree", "-p", "thread", "-m", "Ahead", "thread^{tree}"))),
  ];
  // This branch edits b, which the thread left alone. Its merge has no conflict and so gets as far
  // as the hooks.
  run("branch", "--force", "clean", "main~");
  run("checkout", "--quiet", "clean");
  await putFile(root, "b", "2\n");
  run("commit", "--quiet", "--all", "--message=Clean");
  run("checkout", "--quiet", "main");
  await putFile(root, ".git/hooks/pre-merge-commit", {
    text: "#!/bin/sh\necho No merges today.\nexit 1\n",
    mode: 0o755,
  });
  answers.push(await update(base("clean")));
  // Git holds a branch that is checked out elsewhere. The refusal comes before any merge, so the
  // hook's message does not appear this time.
  run("worktree", "add", "--quiet", "../other", "thread");
  answers.push(await update(base("clean")));
  // Takes away what the test itself added, so that the comparison at the end is about the updates.
  run("worktree", "remove", "../other");
  run("branch", "-D", "clean");
  expect(answers).toEqual([
    { status: "conflict-aborted", output: "Merge of main hit conflicts. Conflicted: a." },
    { status: "failed", message: "main had nothing new to merge." },
    { status: "failed", message: "The update from base did not produce the expected merge commit." },
    { status: "failed", message: expect.stringContaining("No merges today.") },
    { status: "failed", message: expect.stringMatching(/^The branch thread is checked out in .*other, so it is not/) },
  ]);
  expect([await filesIn(copyRoot), thread.look(), run("rev-parse", "thread")]).toEqual(before);
  expect(await readdir(scratchRoot)).toEqual([]);
});

describeWith("the right to mount a disk", "a full disk", () => {
  test("an update for which there is no room leaves all as it was", async () => {
    const disk = await smallDisk();
    // Sixty files of 10,000 or 15,000 bytes, 850,000 in all, so that room can run out partway
    // through.
    const many = Array.from({ length: 60 }, (_, number) => [`hats/${number}`, `${number}\n`.repeat(5_000)]);
    const thread = await behind(
      { a: "1\n", b: "1\n" },
      { a: "2\n" },
      { ...Object.fromEntries(many), b: "2\n" },
      disk.folder,
    );
    const { copyRoot, git: run, update } = thread;
    const look = async () => [await filesIn(copyRoot), thread.look(), run("rev-parse", "thread")];
    const before = await look();
    const outcomes = new Set<string>();
    // Each round allows another 524,288 bytes until the update succeeds, so the shortage strikes
    // at different steps.
    for (let left = 0; !outcomes.has("updated"); left += 524_288) {
      disk.fill(left);
      // A thrown error counts as an outcome as well; whichever way the update fails, nothing may
      // have changed.
      const outcome = await update().then(
        ({ status }) => status,
        (error) => error.message,
      );
      disk.free();
      outcomes.add(outcome);
      if (outcome !== "updated") expect(await look()).toEqual(before);
    }
    const objects = await filesIn(join(copyRoot, "../objects"));
    // Each object is named by the SHA-256 of its content, so one that was cut short by the full
    // disk would give itself away.
    for (const [name, content] of Object.entries(objects)) expect(hash("sha256", content as string)).toBe(name);
  });
});

describeWith("a disk that ignores letter case", "on a Mac's disk", () => {
  test("an update changes no file that has another one's name", async () => {
    const disk = await caselessDisk();
    const thread = await behind(
      { "Readme.md": "1\n", "Build/rules": "1\n", b: "1\n" },
      { notes: "ours\n" },
      { b: "2\n" },
      disk,
    );
    const { copyRoot, git: run, update } = thread;
    run("mv", "Readme.md", "README.md");
    // Goes through a third name, since on this disk Build and build are the same folder and it
    // can't be moved onto itself.
    run("mv", "Build", "moved");
    run("mv", "moved", "build");
    await putFile(disk, "text", "theirs\n");
    // Puts Notes straight into the index, without a file of that name in the person's folder. The
    // base then has a file that differs from the thread's notes in letter case alone.
    run("update-index", "--add", "--cacheinfo", `100644,${run("hash-object", "-w", join(disk, "text"))},Notes`);
    run("commit", "--quiet", "--message=Respelled");
    const result = await update();
    if (result.status !== "updated") throw new Error(JSON.stringify(result));
    // The thread's notes keep their text, as writing Notes would have replaced them on this disk.
    // The folder Build keeps its old spelling, while the file README.md takes the new one.
    expect(await filesIn(copyRoot)).toEqual({ "README.md": "1\n", "Build/rules": "1\n", b: "2\n", notes: "ours\n" });
    const { files } = await copyChanges(copyRoot, result.checkpoint);
    // Neither the respelled paths nor the base's Notes may pass for work of the thread's.
    expect(files.map(({ path, status }) => `${status} ${path}`)).toEqual(["added notes"]);
  });
});
