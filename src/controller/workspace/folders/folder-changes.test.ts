/*
 * Builds real repositories in temporary folders, changes them, and checks what `folderChanges`
 * lists. Most checks also read each listed path back through `directoryFileDiff`, so a path that
 * is listed but can't be opened as a diff shows up as well. One test nests repositories inside a
 * checkout, the other puts them in a plain folder. Within a test the steps build on each other, so
 * their order matters.
 */
import { appendFile, mkdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { directoryFileDiff } from "../files/file-diff.ts";
import { folderChanges } from "./folder-changes.ts";

/** What is listed for a folder, each file with the lines of its two sides. */
async function changesWithTexts(root: string) {
  const found = (await folderChanges(root))!;
  const lines = found.changes.map(async ({ path, status }) => {
    const diff = await directoryFileDiff(root, path);
    return [path, status, ...(diff.kind === "text" ? [diff.status, diff.oldContent, diff.newContent] : [diff.kind])];
  });
  return { isComplete: found.isComplete, changes: await Promise.all(lines) };
}

test("a folder's changes are those of all repositories in it, submodules too", async () => {
  const folder = await temporaryFolder();
  const library = await createRepository(join(folder, "library"), { l: "1\n" });
  const root = await createRepository(join(folder, "root"), { ".gitignore": "/ignored/\n", a: "1\n", "web/w": "1\n" });
  // Git refuses by default to clone a submodule from a local path, so the file protocol is allowed
  // for this one command.
  for (const dir of ["sub/lib", "moved"])
    runGit(root, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, dir);
  runGit(root, "commit", "--quiet", "--message=Libraries");
  for (const dir of ["inner", "deep/er", "ignored"]) await createRepository(join(root, dir), { f: "1\n" });
  // The folder's own repository goes on tracking the file.
  runGit(join(root, "web"), "init", "--quiet");
  // The link is committed so that it is no change itself. It leads out of the root, to the
  // library's own checkout.
  await symlink(library, join(root, "link"));
  runGit(root, "add", "link");
  runGit(root, "commit", "--quiet", "--message=Link");
  // The new repository in `web` has no commit yet, so `w` is new to it although the outer one has
  // the file unchanged. The inner answer wins, and the commit below makes the entry go away.
  expect((await folderChanges(root))!.changes.map(({ path }) => path)).toEqual(["web/w"]);
  runGit(join(root, "web"), "add", "w");
  runGit(join(root, "web"), "commit", "--quiet", "--message=First");

  for (const path of ["a", "inner/f", "deep/er/f", "ignored/f", "sub/lib/l", "web/w", "link/l"])
    await appendFile(join(root, path), "2\n");
  await writeFile(join(root, "inner/new"), "1\n");
  // Staged as new and then deleted, this file is neither in a commit nor in the folder, so the
  // expected list leaves it out.
  await writeFile(join(root, "inner/staged"), "1\n");
  runGit(join(root, "inner"), "add", "staged");
  await rm(join(root, "inner/staged"));
  // The diff of a submodule is one line that names its commit. `from` keeps the line of before,
  // and calling `standing()` again after the empty commit gives the new one.
  const standing = () => `Subproject commit ${runGit(join(root, "moved"), "rev-parse", "HEAD")}`;
  const from = standing();
  runGit(join(root, "moved"), "commit", "--quiet", "--allow-empty", "--message=More");

  const edited = ["modified", "modified", "1\n", "1\n2\n"];
  expect(await changesWithTexts(root)).toEqual({
    isComplete: true,
    changes: [
      ["a", ...edited],
      ["deep/er/f", ...edited],
      ["ignored/f", ...edited],
      ["inner/f", ...edited],
      ["inner/new", "added", "added", null, "1\n"],
      ["moved", "modified", "modified", from, standing()],
      ["sub/lib/l", ...edited],
      ["web/w", ...edited],
    ],
  });
  // The append through the link did change the library's file, but a path that runs through a link
  // belongs to no repository of this folder.
  expect(await directoryFileDiff(root, "link/l")).toEqual({ kind: "not-found" });
});

test("a plain folder tells what changed in its repositories, and that there may be more", async () => {
  const root = await temporaryFolder();
  await writeFile(join(root, "note"), "");
  // With no repository at all the answer is null, not an empty list.
  expect(await folderChanges(root)).toBeNull();
  for (const dir of ["web", "api"]) await createRepository(join(root, dir), { f: "1\n" });
  await appendFile(join(root, "web/f"), "2\n");
  // It hides nothing of the others.
  await mkdir(join(root, "broken"));
  await writeFile(join(root, "broken/.git"), "gitdir: /nowhere\n");
  // `api` is clean and adds no entry. No repository can speak for `note`, so the list can't be
  // complete.
  expect(await changesWithTexts(root)).toEqual({
    isComplete: false,
    changes: [["web/f", "modified", "modified", "1\n", "1\n2\n"]],
  });
});
