/*
 * Runs the folder checks against real repositories in temporary folders. The tests build a state
 * with plain Git commands, some of which are meant to fail, and then ask what a merge or pull
 * would run into: files in the way, an operation left in the middle, or a branch checked out in
 * another worktree. The last test covers the wording of a refusal and needs no repository.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { obstructedSentence, obstructions, operationInProgress, otherWorktree } from "./folder-checks.ts";
import { createGitWriter } from "./git-writer.ts";

const git = createGitWriter();

test("what stands where files are to be written is found, and nothing else", async () => {
  const root = await createRepository(await temporaryFolder(), {
    ".gitignore": "*.log\n",
    clean: "",
    changed: "",
    "src/changed elsewhere": "",
    "näme/changed": "",
  });
  await mkdir(join(root, "folder"));
  // The write alters the committed files and creates the others, of which a.log is ignored. Only
  // "clean" stays as committed.
  for (const path of ["changed", "src/changed elsewhere", "näme/changed", "new", "a.log", "file", "folder/inside"])
    await writeFile(join(root, path), "2");
  // These exceed the 200 places that are looked up one by one, so Git is asked about the whole
  // folder and its answer is filtered by name.
  const many = Array.from({ length: 300 }, (_, file) => `more/${file}`);
  const incoming = [
    "clean",
    "src/new",
    "näme/changed",
    "new",
    "a.log",
    "file/inside",
    "folder",
    "*",
    ...many,
    "changed",
  ];
  // "src/changed elsewhere" is missing because just its parent is shared with an incoming path.
  // "file" blocks the folder that "file/inside" needs, and "folder/inside" lies where a file is to
  // go.
  expect(await obstructions(git, root, incoming)).toEqual([
    "a.log",
    "changed",
    "file",
    "folder/inside",
    "new",
    "näme/changed",
  ]);
  expect(await obstructions(git, root, [])).toEqual([]);
});

test("an operation that waits in the folder is told", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1\n" });
  runGit(root, "checkout", "--quiet", "-b", "other");
  await writeFile(join(root, "a"), "2\n");
  runGit(root, "commit", "--quiet", "--all", "--message=Second");
  runGit(root, "checkout", "--quiet", "main");
  await writeFile(join(root, "a"), "3\n");
  runGit(root, "commit", "--quiet", "--all", "--message=Third");
  expect(await operationInProgress(git, root)).toBeNull();

  // Both branches changed the same line, so Git stops at the conflict with a failing exit code and
  // leaves MERGE_HEAD behind.
  expect(() => runGit(root, "merge", "other")).toThrow();
  expect(await operationInProgress(git, root)).toMatch(/^A merge, rebase or cherry-pick is in progress/);
  runGit(root, "merge", "--abort");
  expect(() => runGit(root, "rebase", "other")).toThrow();
  expect(await operationInProgress(git, root)).toMatch(/^A rebase is in progress in your folder/);
  // Committing by hand settles the conflict, which lets the rebase run to its end.
  await writeFile(join(root, "a"), "4\n");
  runGit(root, "commit", "--quiet", "--all", "--message=Both");
  runGit(root, "rebase", "--continue");
  // The ref outlives the finished rebase, which is why the check looks for the rebase folders
  // instead.
  expect(runGit(root, "rev-parse", "REBASE_HEAD")).not.toBe("");
  expect(await operationInProgress(git, root)).toBeNull();
  // The folder's presence is enough, even when it is empty.
  await mkdir(join(root, ".git/rebase-apply"));
  expect(await operationInProgress(git, root)).toMatch(/^A rebase is in progress in your folder/);
});

test("a branch is found in the worktree that has it checked out", async () => {
  const folder = await temporaryFolder();
  const root = await createRepository(join(folder, "root"), {});
  runGit(root, "worktree", "add", "--quiet", "../other");
  // Git named the new branch after the last part of the worktree's path.
  expect(await otherWorktree(git, root, "other")).toBe(join(folder, "other"));
  expect(await otherWorktree(git, root, "main")).toBeNull();
  expect(await otherWorktree(git, join(folder, "other"), "main")).toBe(root);
});

test("a submodule is its own checkout, and a bare repository has none", async () => {
  const folder = await temporaryFolder();
  const library = await createRepository(join(folder, "library"), { a: "1\n" });
  const root = await createRepository(join(folder, "root"), {});
  // Git refuses to clone a submodule from a local path unless this is allowed.
  runGit(root, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, "sub");
  const submodule = join(root, "sub");
  runGit(submodule, "worktree", "add", "--quiet", join(folder, "other"));
  runGit(folder, "clone", "--quiet", "--bare", library, "bare.git");
  runGit(join(folder, "bare.git"), "worktree", "add", "--quiet", "--force", join(folder, "main"), "main");
  expect(await otherWorktree(git, submodule, "main")).toBeNull();
  // The submodule's Git data lies inside the outer repository, so its checkout is found through
  // core.worktree and not as the parent of that data.
  expect(await otherWorktree(git, join(folder, "other"), "main")).toBe(submodule);
  // A bare main repository yields no worktree, and the one checkout of the branch is the folder
  // that asks.
  expect(await otherWorktree(git, join(folder, "main"), "main")).toBeNull();
});

test("a refusal names the first entries in the way", () => {
  const refusal = (count: number) =>
    obstructedSentence(
      Array.from({ length: count }, (_, file) => `f${file}`),
      { incoming: "the new commits", action: "pull" },
    );
  expect(refusal(1)).toBe(
    "Your folder has uncommitted, untracked or ignored work where the new commits go: f0. Commit or move it aside, then pull. Nothing was changed.",
  );
  // The first 20 names, f0 to f19, are listed, and 25 - 20 leaves 5 more.
  expect(refusal(25)).toMatch(/ignored files where .* f18, f19 and 5 more\. Commit or move them aside,/);
});
