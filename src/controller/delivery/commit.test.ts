/*
 * Checks the commits made from a thread's copy by running them on real repositories with real Git.
 * Each test gets a repository and a copy of it, edits the copy, commits, and then asks Git what
 * the branch "thread" holds. No state is kept between two commits of a test: the sha and
 * fingerprints of one result have to be handed to the next call as the branch's tip and as what is
 * committed. A call that leaves the tip out stands for a thread that has no commit on record.
 */
import { execFileSync } from "node:child_process";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { copiedRepository } from "#test/copied-repository.ts";
import { runGit } from "#test/repository.ts";
import type { CopiedFile } from "#test/thread-copy.ts";
import { putFile } from "#test/thread-copy.ts";
import { currentFingerprint } from "./fingerprints.ts";

/**
 * In the edits below, "run.sh" and "no-run.sh" keep their text, so the executable bit is the only
 * thing that can bring them into the commit.
 */
const program = (text: string) => ({ text, mode: 0o755 });

/** A path, with what is there before and after. */
const EDITS: [path: string, before: CopiedFile | null, after: CopiedFile | null][] = [
  ["changed.txt", "1\n", "2\n"],
  ["renamed.txt", "same\n", null],
  ["deep/er/renamed.txt", null, "same\n"],
  ["run.sh", "1\n", program("1\n")],
  ["no-run.sh", program("1\n"), "1\n"],
  ["bytes.bin", "\0\x01", "\0\x01\0"],
  ["empty", null, ""],
  ["large.txt", "1\n", "x".repeat(2_000_000)],
  ["link", { link: "changed.txt" }, { link: "run.sh" }],
  ["was-link", { link: "changed.txt" }, "a file\n"],
  ["was-file", "a file\n", { link: "changed.txt" }],
  ["was-folder/a", "a\n", null],
  ["was-folder/b", "b\n", null],
  ["was-folder", null, "a file\n"],
  ["to-folder", "a file\n", null],
  ["to-folder/a/b", null, "b\n"],
  [" odd: 'name' \"é\" *.txt", null, "odd\n"],
  ["-rf", "1\n", "2\n"],
  [":(top)x", "1\n", "2\n"],
  [":(exclude)*", null, "1\n"],
  ["target/out.txt", null, "built\n"],
  ["dist/out.js", "1\n", null],
  ["ignored.log", "tracked all the same\n", "2\n"],
  ["windows.txt", "1\r\n", "1\r\n2\r\n"],
  ["lines.bat", "1\r\n", "1\r\n2\r\n"],
  ["filtered.up", "abc\n", "abcd\n"],
  ["sub/.gitattributes", null, "*.txt text eol=crlf\n"],
  ["sub/windows.txt", null, "1\r\n"],
];

/**
 * These rules are in the starting commit, so they hold for the edits too. No path among the edits
 * ends in ".tmp", which is why the test can expect nothing to be skipped.
 */
const RULES = {
  ".gitattributes": "*.txt text=auto\n*.bat text eol=crlf\n*.up filter=up\n",
  ".gitignore": "*.tmp\n",
};

// The hook row needs more than the changed files: ".gitignore" is not edited, so the hook's test
// fails, and the commit with it, unless the checkout in which it runs is filled with the rest of
// the commit.
test.each([
  ["few files", 0, false],
  ["many files", 100, false],
  ["a hook, which sees all files", 0, true],
])("a commit is what Git would make of the same edits, with %s", async (_, more, hasHook) => {
  // Paths without a state before must stay out of the start, as "was-folder" could not lie beside
  // "was-folder/a".
  const before = EDITS.flatMap(([path, file]) => (file === null ? [] : [[path, file] as const]));
  const { commit, copyRoot, git, look, root } = await copiedRepository({ ...RULES, ...Object.fromEntries(before) });
  git("config", "filter.up.clean", "tr a-z A-Z");
  if (hasHook) await putFile(root, ".git/hooks/pre-commit", program("#!/bin/sh\ntest -f .gitignore -a -f lines.bat\n"));

  // The twin is taken after the filter and the hook are set up, so that its "git add" cleans
  // "filtered.up" in the same way: "abcd" is stored as "ABCD" on both sides.
  const twin = `${root}-twin`;
  execFileSync("cp", ["-a", root, twin]);
  for (const folder of [copyRoot, twin]) {
    for (const [path] of before) await rm(join(folder, path), { force: true, recursive: true });
    // Removing "was-folder/a" and "was-folder/b" leaves their empty folder behind, and a file
    // could not be written in its place. For "to-folder", already gone as a file, "force" makes
    // this a no-op.
    for (const path of ["was-folder", "to-folder"]) await rm(join(folder, path), { force: true, recursive: true });
    for (const [path, , after] of EDITS) if (after !== null) await putFile(folder, path, after);
    for (let number = 0; number < more; number++) await putFile(folder, `many/${number}.js`, `${number}\n`);
  }
  // A tree's id follows from the names, modes and contents below it, so one comparison of ids
  // covers every file. It also covers line endings and filters, because Git applies them while
  // adding.
  runGit(twin, "add", "--all");
  const expected = runGit(twin, "write-tree").trim();

  const untouched = look();
  const result = await commit();
  expect(result).toMatchObject({ status: "committed", skipped: [] });
  expect(git("rev-parse", "thread^{tree}")).toBe(expected);
  expect(look()).toEqual(untouched);
});

test("what is no work of the thread's stays out, and counts as seen until it changes", async () => {
  const { commit, copyRoot, git, root } = await copiedRepository({ "hats.txt": "1\n", "out/old.txt": "1\n" });
  // The rule covers both files in "out", but ignore rules are not asked about a path that the
  // commit before has. So "out/old.txt" is committed and only "out/mine.txt" is left out.
  await putFile(root, ".git/info/exclude", "out/\n");
  await putFile(copyRoot, "hats.txt", "2\n");
  await putFile(copyRoot, "out/old.txt", "2\n");
  await putFile(copyRoot, "out/mine.txt", "the person ignores it\n");
  await putFile(copyRoot, "keys", { link: "/etc/passwd" });
  await putFile(copyRoot, ".env", "SECRET=1\n");
  await putFile(copyRoot, "src\\hats.txt", "1\n");
  execFileSync("mkfifo", [join(copyRoot, "pipe")]);

  const changed = ["hats.txt", "out/old.txt", "out/mine.txt", "keys", ".env", "pipe", "src\\hats.txt"];
  const result = await commit({ changed });
  if (result.status !== "committed") throw new Error(result.status);
  expect(result.files.map(({ path }) => path)).toEqual(["hats.txt", "out/old.txt"]);
  expect(Object.fromEntries(result.skipped.map(({ path, reason }) => [path, reason]))).toEqual({
    ".env": "ignored",
    keys: "symlink",
    "out/mine.txt": "ignored",
    pipe: "special-file",
    "src\\hats.txt": "unportable-name",
  });

  const { fingerprints } = result;
  // Uses the old fingerprint for each new look, as the choice of paths for a next commit does.
  // Left-out paths have fingerprints as well, so they can be compared like committed ones.
  const differing = async () => {
    const now = await Promise.all(changed.map((path) => currentFingerprint(copyRoot, path, fingerprints[path])));
    return changed.filter((path, index) => now[index] !== fingerprints[path]);
  };
  expect(await differing()).toEqual([]);
  await putFile(copyRoot, "hats.txt", "3\n");
  // This file grows by a byte, whereas "hats.txt" went from "2" to "3" at the same length, so size
  // alone would not show both changes.
  await putFile(copyRoot, ".env", "SECRET=12\n");
  expect(await differing()).toEqual(["hats.txt", ".env"]);
  expect(git("show", "thread:hats.txt")).toBe("2");
});

test("a thread takes back what it had committed", async () => {
  const { commit, copyRoot, git } = await copiedRepository({ "hats.txt": "1\n" });
  await putFile(copyRoot, "hats.txt", "2\n");
  await putFile(copyRoot, "caps.txt", "1\n");
  const first = await commit();
  if (first.status !== "committed") throw new Error(first.status);
  await putFile(copyRoot, "hats.txt", "1\n");
  await rm(join(copyRoot, "caps.txt"));
  // "hats.txt" is back to what the copy started with, so a comparison with the start no longer
  // lists it. It is looked at again because the fingerprints of the first commit name it.
  // "caps.txt" counts as a deletion because the parent, now the first commit, has it.
  const next = { committed: first.fingerprints, branch: { name: "thread", tip: first.sha } };
  expect(await commit({ ...next, given: { subject: "fix: undo", body: "It was wrong." } })).toMatchObject({
    status: "committed",
    parent: first.sha,
    message: "fix: undo\n\nIt was wrong.\n\nCo-authored-by: TarnWick <commits@tarnwick.invalid>",
  });
  expect(git("rev-parse", "thread^{tree}")).toBe(git("rev-parse", "main^{tree}"));
});

// Each row gives the expected reason, the tip on record and the Git command that disturbs the
// branch. In the first row a branch exists though none is on record; in the last, the recorded
// commit does not exist and no command is needed.
test.each([
  ["branch-moved", "main", ["branch", "thread"]],
  ["checked-out", "thread", ["checkout", "--quiet", "thread"]],
  ["branch-moved", "thread", ["update-ref", "refs/heads/thread", "main"]],
  ["missing-base", "0".repeat(40), []],
])("a branch that is not as the thread left it stays so: %s", async (reason, tip, ...[argv]) => {
  const { commit, copyRoot, git, look } = await copiedRepository({ "hats.txt": "1\n" });
  await putFile(copyRoot, "hats.txt", "2\n");
  if (tip === "thread") await commit();
  // The tip has to be read before the command runs: "update-ref" moves the branch to main, and
  // reading it afterwards would put the moved commit on record, leaving nothing to refuse.
  const branch = { name: "thread", tip: tip === "main" ? null : tip === "thread" ? git("rev-parse", tip) : tip };
  if (argv.length > 0) git(...argv);
  await putFile(copyRoot, "hats.txt", "3\n");
  // Refs are compared as well, since a refusal may neither move nor create a branch.
  const before = [look(), git("for-each-ref")];
  expect(await commit({ branch })).toMatchObject({ status: "refused", reason });
  expect([look(), git("for-each-ref")]).toEqual(before);
});

test("a branch that the person deleted comes back with the thread's next commit", async () => {
  const { commit, copyRoot, git } = await copiedRepository({ "hats.txt": "1\n" });
  await putFile(copyRoot, "hats.txt", "2\n");
  const first = await commit();
  if (first.status !== "committed") throw new Error(first.status);
  // Deleting a branch leaves its commit among Git's objects, so the recorded tip can still serve
  // as the parent.
  git("branch", "--quiet", "-D", "thread");
  await putFile(copyRoot, "hats.txt", "3\n");
  const next = await commit({ branch: { name: "thread", tip: first.sha } });
  expect(next).toMatchObject({ status: "committed", parent: first.sha, sha: git("rev-parse", "thread") });
});

test("a commit that nobody could record any more is found, and work goes on from there", async () => {
  const { commit, copyRoot } = await copiedRepository({ "hats.txt": "1\n" });
  await putFile(copyRoot, "hats.txt", "2\n");
  const first = await commit();
  if (first.status !== "committed") throw new Error(first.status);
  await putFile(copyRoot, "hats.txt", "3\n");
  // No tip is passed, although the branch now has a commit. The answer is that first commit again,
  // without the "3", which only the following call takes once the tip is on record.
  const found = await commit();
  expect(found).toMatchObject({ isLeftOver: true, sha: first.sha, files: first.files });
  expect(await commit({ branch: { name: "thread", tip: first.sha } })).toMatchObject({
    status: "committed",
    parent: first.sha,
  });
});

/** Two changes of one file that Git can't merge, and what the thread made of them. */
test.each<[string, CopiedFile | null, string | null]>([
  ["resolved", "License\n=======\nnew and newer\n", "License\n=======\nnew and newer\n"],
  ["resolved by a deletion", null, null],
  ["left half done", "License\n=======\nnew\n=======\nnewer\n", "unresolved"],
])("a merge whose conflict was %s", async (_, resolved, expected) => {
  // The line under "License" looks like the middle marker of a conflict. Both sides have it once,
  // so a resolution that keeps one is accepted, while the half-done text has two and is refused.
  const { checkpoint, commit, copyRoot, git, root } = await copiedRepository({ README: "License\n=======\nold\n" });
  await putFile(copyRoot, "README", "License\n=======\nnew\n");
  const first = await commit();
  if (first.status !== "committed") throw new Error(first.status);
  await putFile(root, "README", "License\n=======\nnewer\n");
  await putFile(root, "from-base", "1\n");
  git("add", "--all");
  git("commit", "--quiet", "--message=Newer");
  // What an update from the base leaves in the copy.
  const sha = git("rev-parse", "main");
  await putFile(copyRoot, "from-base", "1\n");
  await rm(join(copyRoot, "README"));
  if (resolved !== null) await putFile(copyRoot, "README", resolved);

  // Only "README" is given as changed. "from-base" has to reach the commit through the merge
  // itself, and the parent stays the thread's own commit although the copy's start is now main.
  const result = await commit({
    checkpoint: { ...checkpoint, head: sha },
    changed: ["README"],
    branch: { name: "thread", tip: first.sha },
    merge: { sha, message: "Merge branch 'main' into thread", conflicted: ["README"] },
  });
  if (expected === "unresolved") {
    expect(result).toMatchObject({ reason: "unresolved", message: "Merge conflicts are still unresolved in: README." });
    return;
  }
  expect(result).toMatchObject({ status: "committed", parent: first.sha, merged: sha });
  expect(git("ls-tree", "--name-only", "thread").split("\n")).toEqual(
    expected ? ["README", "from-base"] : ["from-base"],
  );
  // The output of the git helper comes without its last newline, so one is put back before
  // comparing.
  if (expected) expect(`${git("show", "thread:README")}\n`).toBe(expected);
});
