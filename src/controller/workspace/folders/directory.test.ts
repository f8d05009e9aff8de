/*
 * Checks what a thread that works directly in a person's folder relies on: the start folder, the
 * status, the diff and the fingerprint. The tests run real Git in temporary repositories, because
 * the results depend on what Git itself prints. Several share one fixture, a clone with many kinds
 * of uncommitted change, and look at it from its subfolder, so that paths relative to the checkout
 * and to the folder differ.
 */
import { mkdir, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { checkedStartDir, DirectoryThreadRefused } from "./directory.ts";
import { directoryDiff, NoDirectoryDiff } from "./directory-diff.ts";
import { directoryFingerprint } from "./directory-fingerprint.ts";
import { directoryStatus } from "./directory-status.ts";

const NOTHING = "There are no changes to review.";

test("a thread starts in a folder of its project only", async () => {
  const root = await temporaryFolder();
  const outside = await temporaryFolder();
  // The name begins with two dots but lies inside the project, so a check for a leading ".." in
  // the relative path would refuse it wrongly.
  await mkdir(join(root, "..app/src"), { recursive: true });
  await writeFile(join(root, "file"), "");
  await symlink("..app/src", join(root, "link"));
  await symlink(outside, join(root, "out"));
  expect(await checkedStartDir(root, "")).toBe("");
  expect(await checkedStartDir(root, "..app/./src/")).toBe("..app/src");
  // Links are resolved before the check, so the answer is the real folder and not the link's name.
  expect(await checkedStartDir(root, "link")).toBe("..app/src");
  await expect(checkedStartDir(root, "gone")).rejects.toThrow(
    new DirectoryThreadRefused("The start folder does not exist in the project."),
  );
  // A file exists but is no folder; the other two resolve to folders outside the project.
  for (const path of ["file", "out", ".."])
    await expect(checkedStartDir(root, path)).rejects.toThrow(
      new DirectoryThreadRefused("The start folder must be a folder inside the project."),
    );
});

/** A clone whose branch has every kind of uncommitted change. */
async function busyFolder() {
  const folder = await temporaryFolder();
  const origin = await createRepository(join(folder, "origin"), {
    "app/edited": "1\n",
    "app/staged": "1\n",
    "app/gone": "1\n",
    "app/untracked again": "1\n",
    "app/now a folder": "1\n",
    outside: "1\n",
  });
  runGit(folder, "clone", "--quiet", "origin", "clone");
  const root = join(folder, "clone");
  const app = join(root, "app");
  // The new content is as long as the old, so a size alone would not show the edit.
  for (const path of ["app/edited", "app/staged", "app/untracked again", "outside"])
    await writeFile(join(root, path), "2\n");
  runGit(root, "add", "app/staged");
  // Git now reports this path twice, as deleted from the index and as untracked, and the status
  // has to join the two into one modified file.
  runGit(root, "rm", "--quiet", "--cached", "app/untracked again");
  // The second of these comes back as a folder of the same name, so one path is a deleted file
  // while another lies below it.
  for (const path of ["app/gone", "app/now a folder"]) await rm(join(root, path));
  await mkdir(join(app, "now a folder"));
  await writeFile(join(app, "now a folder/näw"), "new\n");
  await symlink("/etc/passwd", join(app, "link"));
  // Git reports a repository inside the checkout as a single path ending in a slash; it is kept
  // apart and must not show up among the changed files.
  await createRepository(join(app, "nested"), {});
  return { origin, root, app };
}

test("the status of a folder inside a checkout is that of the folder alone", async () => {
  const { origin, root, app } = await busyFolder();
  // A commit made in the origin after the clone puts the clone one behind once it has fetched.
  runGit(origin, "commit", "--quiet", "--allow-empty", "--message=Second");
  runGit(root, "fetch", "--quiet");
  // The edited file "outside" must be missing from the result, and the paths must lack the "app/"
  // in front.
  const status = await directoryStatus(app);
  expect(status).toEqual({
    branch: "main",
    head: runGit(root, "rev-parse", "HEAD").trim(),
    upstream: { name: "origin/main", ahead: 0, behind: 1 },
    files: [
      { path: "edited", status: "modified", staged: false, size: 2 },
      { path: "gone", status: "deleted", staged: false },
      { path: "link", status: "added", staged: false },
      { path: "now a folder", status: "deleted", staged: false },
      { path: "now a folder/näw", status: "added", staged: false, size: 4 },
      { path: "staged", status: "modified", staged: true, size: 2 },
      { path: "untracked again", status: "modified", staged: true, size: 2 },
    ],
    truncated: false,
    conflicted: [],
  });

  // Git prints "(detached)" where the branch name would be, which has to become null and not a
  // branch of that name.
  runGit(root, "checkout", "--quiet", "--detach");
  runGit(root, "update-ref", "-d", "refs/remotes/origin/main");
  expect(await directoryStatus(app)).toMatchObject({ branch: null, upstream: null });
});

test("conflicts are told, and so is a repository that has no commit", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1\n" });
  runGit(root, "checkout", "--quiet", "-b", "other");
  await writeFile(join(root, "a"), "2\n");
  runGit(root, "commit", "--quiet", "--all", "--message=Second");
  runGit(root, "checkout", "--quiet", "main");
  await writeFile(join(root, "a"), "3\n");
  runGit(root, "commit", "--quiet", "--all", "--message=Third");
  // The merge stops at the conflict, so the command fails, and the file stays unmerged for the
  // status below.
  expect(() => runGit(root, "merge", "other")).toThrow();
  expect(await directoryStatus(root)).toMatchObject({
    files: [{ path: "a", status: "modified", staged: false }],
    conflicted: ["a"],
  });

  const empty = await temporaryFolder();
  runGit(empty, "init", "--quiet", "--initial-branch=main");
  await writeFile(join(empty, "a"), "1\n");
  await writeFile(join(empty, "gone"), "1\n");
  runGit(empty, "add", "--all");
  // The file is staged as new but gone from the folder, so neither the commit nor the disk has it
  // and the list must leave it out.
  await rm(join(empty, "gone"));
  expect(await directoryStatus(empty)).toMatchObject({
    branch: "main",
    head: null,
    files: [{ path: "a", status: "added" }],
  });
  // There is no commit to compare with, so the diff starts from an empty tree and shows the staged
  // file as an addition.
  const { patch } = await directoryDiff(empty, { maxChars: 999 });
  expect(filesOf(patch)).toEqual(["a"]);
  expect(patch).toContain("\n+1\n");
});

test("a plain folder has no status, also on a machine without git", async () => {
  const folder = await temporaryFolder();
  // The folder is empty, so no git command can be found through it.
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await directoryStatus(folder)).toBeNull();
  expect(await directoryFingerprint(folder)).toBeNull();
  await expect(directoryDiff(folder, { maxChars: 999 })).rejects.toThrow("This folder is not a Git repository");
});

/** The files of a patch. */
const filesOf = (patch: string) => [...patch.matchAll(/^diff --git a\/(.*) b\/\1$/gm)].map(([, path]) => path);

test("the uncommitted work is one patch, whatever the person's settings", async () => {
  const { root, app } = await busyFolder();
  // Each setting would alter the patch text: colour codes, missing a/ and b/ prefixes, or no
  // context lines.
  for (const setting of ["color.ui=always", "diff.noprefix=true", "diff.context=0"])
    runGit(root, "config", ...setting.split("="));
  const objects = () => readdir(join(root, ".git/objects"));
  // Showing untracked files must leave no new entries among the repository's objects.
  const before = await objects();
  const diff = await directoryDiff(app, { maxChars: 9_999 });
  expect(diff).toMatchObject({ scope: { kind: "uncommitted" }, truncated: false });
  // Tracked changes come first and untracked files follow from a second diff, so the list as a
  // whole is not alphabetical.
  expect(filesOf(diff.patch)).toEqual([
    "edited",
    "gone",
    "now a folder",
    "staged",
    "untracked again",
    "link",
    "now a folder/näw",
  ]);
  expect(diff.patch).toContain("--- a/edited\n+++ b/edited\n@@ -1 +1 @@\n-1\n+2\n");
  // Git ends such a line with a tab when the name contains a space, and the "ä" must appear
  // unescaped.
  expect(diff.patch).toContain("--- /dev/null\n+++ b/now a folder/näw\t\n@@ -0,0 +1 @@\n+new\n");
  expect(await objects()).toEqual(before);

  const one = await directoryDiff(app, { maxChars: 9_999, path: "now a folder/näw" });
  expect(filesOf(one.patch)).toEqual(["now a folder/näw"]);
});

test("a patch takes the files that fit", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "", b: "", c: "" });
  await writeFile(join(root, "a"), "a\n");
  // This is 2,400,000 characters against a limit of 1,000, and its lines look like the header that
  // starts a file's patch, so a careless split would find files in it.
  await writeFile(join(root, "b"), "diff --git \n".repeat(200_000));
  await writeFile(join(root, "c"), "c\n");
  const diff = await directoryDiff(root, { maxChars: 1_000 });
  // A file that is too large is left out whole, and the smaller one after it is still taken.
  expect([filesOf(diff.patch), diff.truncated]).toEqual([["a", "c"], true]);
  expect(diff.patch.match(/^[+-]\w+$/gm)).toEqual(["+a", "+c"]);
  await expect(directoryDiff(root, { maxChars: 1_000, path: "b" })).rejects.toThrow(
    new NoDirectoryDiff("The changes in this folder are too large to review at once."),
  );

  // Emptying the three files again matches the commit, so only the new files below count.
  for (const path of ["a", "b", "c"]) await writeFile(join(root, path), "");
  // One more than the 200 untracked files that a diff takes, so the count and not the size
  // truncates it.
  for (let file = 0; file < 201; file++) await writeFile(join(root, `new ${file}`), "");
  const many = await directoryDiff(root, { maxChars: 99_999 });
  expect([filesOf(many.patch).length, many.truncated]).toEqual([200, true]);
});

test("a folder without uncommitted work shows what its branch adds to the main one", async () => {
  const folder = await temporaryFolder();
  const origin = await createRepository(join(folder, "origin"), { a: "1\n" });
  runGit(folder, "clone", "--quiet", "origin", "clone");
  const root = join(folder, "clone");
  // The fork point is the checked-out commit itself, so the branch adds nothing.
  await expect(directoryDiff(root, { maxChars: 999 })).rejects.toThrow(new NoDirectoryDiff(NOTHING));

  // Both sides move on after the clone, so the patch has to start from their common commit.
  runGit(origin, "commit", "--quiet", "--allow-empty", "--message=Elsewhere");
  runGit(root, "fetch", "--quiet");
  runGit(root, "checkout", "--quiet", "-b", "feature");
  await writeFile(join(root, "a"), "2\n");
  runGit(root, "commit", "--quiet", "--all", "--message=Here");
  const diff = await directoryDiff(root, { maxChars: 999 });
  expect(diff).toMatchObject({ scope: { kind: "branch", base: "origin/main" }, truncated: false });
  expect(diff.patch).toContain("-1\n+2\n");
  await expect(directoryDiff(root, { maxChars: 9 })).rejects.toThrow(
    new NoDirectoryDiff("This branch's changes are too large to review at once."),
  );
  // The branch changed only "a", so limiting the diff to another path leaves an empty patch.
  await expect(directoryDiff(root, { maxChars: 999, path: "b" })).rejects.toThrow(new NoDirectoryDiff(NOTHING));
});

test("the fingerprint of a folder follows what is in it", async () => {
  const { root, app } = await busyFolder();
  const library = join(app, "nested");
  // Git refuses by default to clone a submodule from a local path, hence the setting for this one
  // command.
  runGit(root, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, "library");
  const commit = (at: string) => runGit(at, "commit", "--quiet", "--allow-empty", "--message=More");
  const seen = [await directoryFingerprint(root)];
  expect(await directoryFingerprint(root)).toBe(seen[0]);
  expect(seen[0]).toMatch(/^goal-folder:[0-9a-f]{64}$/);
  // The changes build on one another, and each isolates something: content of equal length, an
  // empty new file, staging alone, a submodule's commit, or a new branch at the same commit. The
  // submodule moves twice because it already counts as changed, so only its commit id can tell the
  // second time.
  for (const change of [
    () => writeFile(join(app, "edited"), "3\n"),
    () => writeFile(join(app, "now a folder/näw"), "wen\n"),
    () => writeFile(join(app, "another"), ""),
    () => runGit(root, "add", "app/edited"),
    () => commit(join(root, "library")),
    () => commit(join(root, "library")),
    () => commit(root),
    () => runGit(root, "checkout", "--quiet", "-b", "other"),
  ]) {
    await change();
    seen.push(await directoryFingerprint(root));
  }
  // All nine fingerprints must differ from one another, not just from the one before.
  expect(new Set(seen).size).toBe(seen.length);
});
