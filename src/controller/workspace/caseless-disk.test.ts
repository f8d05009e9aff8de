/*
 * Checks that thread copies work on a disk where "Readme.md" and "README.md" name one file, while
 * Git tells them apart. A helper builds a commit with spellings such a disk could not hold side by
 * side, checks it out and makes a checkpoint copy. The tests then rename things by case alone, and
 * look at the reported changes, diffs, moves, env file sync and linked checkouts.
 */
import { mkdir, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { caselessDisk } from "#test/caseless-disk.ts";
import { describeWith } from "#test/machine.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { putFile, threadCopy } from "#test/thread-copy.ts";
import { createCheckpoint } from "./copies/checkpoint.ts";
import { syncEnvFiles } from "./env-files/env-sync.ts";
import { copyChanges } from "./files/changes.ts";
import { copyFileDiff } from "./files/file-diff.ts";
import { WorkspaceFileService } from "./files/files.ts";
import { detectFolderLayout } from "./folders/layout.ts";
import { repositoryLayout } from "./git/git.ts";

describeWith("a disk that ignores letter case", "on a Mac's disk", () => {
  // Stands for a nested repository at lib, which the move test adds to the checkpoint so that its
  // root is protected.
  const repo = { dir: "lib", head: "0", indexHash: null };

  /** A repository whose commit was made where letter case counts, and a thread's copy of it. */
  async function copyOf(files: Record<string, string>, respelled: Record<string, string> = {}) {
    const disk = await caselessDisk();
    const source = await createRepository(join(disk, "source"), files);
    // Two spellings of a name cannot lie side by side here, so these files go straight into Git's
    // index. The text is written outside the repository, stored as a blob and entered under the
    // path as given.
    for (const [path, text] of Object.entries(respelled)) {
      await writeFile(join(disk, "text"), text);
      const blob = runGit(source, "hash-object", "-w", join(disk, "text")).trim();
      runGit(source, "update-index", "--add", "--cacheinfo", `100644,${blob},${path}`);
    }
    // Without respelled files there may be nothing to commit, hence the empty commit.
    runGit(source, "commit", "--quiet", "--allow-empty", "--message=Elsewhere");
    // Writes the commit onto this disk, where entries that differ only by case end up in one file.
    runGit(source, "checkout", "--quiet", "--force", "HEAD", "--", ".");
    const copy = join(disk, "copy/files");
    await mkdir(copy, { recursive: true });
    const checkpoint = await createCheckpoint(source, copy, undefined, { includeUntracked: true });
    const changes = async () => {
      const { files } = await copyChanges(copy, checkpoint);
      return files.map(({ path, status }) => `${status} ${path}`);
    };
    return { disk, source, copy, checkpoint, changes };
  }

  test("a file counts once, however it or its folder is spelled", async () => {
    const { copy, checkpoint, changes } = await copyOf(
      { "Src/a.ts": "a", "Readme.md": "1", "Build/rules": "1" },
      { "src/b.ts": "b" },
    );
    // The commit has both Src/a.ts and src/b.ts, which share one folder here; neither counts as
    // added or deleted.
    expect(await changes()).toEqual([]);

    await rename(join(copy, "Readme.md"), join(copy, "README.md"));
    await rename(join(copy, "Build"), join(copy, "build"));
    expect(await changes()).toEqual([]);
    await writeFile(join(copy, "README.md"), "2");
    await putFile(copy, "build/new", "");
    // A known file keeps the spelling of the checkpoint, while a new one is told as its folder is
    // spelled now.
    expect(await changes()).toEqual(["modified Readme.md", "added build/new"]);
    expect(await copyFileDiff(copy, checkpoint, "README.md")).toMatchObject({ oldContent: "1", newContent: "2" });
  });

  test("one of two files with the same name is told as left out", async () => {
    const { checkpoint, changes } = await copyOf({ "Notes.md": "1" }, { "notes.md": "2" });
    expect(checkpoint.skipped).toEqual([
      { path: "notes.md", reason: "This disk takes its name for that of another file." },
    ]);
    // The file that was left out must not show up as deleted.
    expect(await changes()).toEqual([]);
  });

  // The rule says Secrets.json and the file is secrets.json, so it is ignored only if the rules
  // are matched without regard to case.
  test("a thread ignores what the person's Git does", async () => {
    const { copy, changes } = await copyOf({ ".gitignore": "Secrets.json\n" });
    await putFile(copy, "secrets.json", "{}");
    expect(await changes()).toEqual([]);
  });

  test("files are moved and synced by any spelling", async () => {
    const { copy, source, checkpoint, disk } = await copyOf({ "Foo/a": "1", ".gitignore": "/local" });
    // Takes the remaining workspace fields from an unrelated empty copy, and replaces the folder
    // and checkpoint with those under test.
    const workspace = { ...(await threadCopy({})), hostPath: copy, checkpoint: { ...checkpoint, repos: [repo] } };
    const service = new WorkspaceFileService(
      () => workspace,
      () => ({ place: "sandbox", workspace }),
    );
    const move = (path: string, destination: string) =>
      service.entryOperation("thread", { action: "rename", path, destination });
    // FOO is Foo itself, so comparing the paths letter by letter would miss that the target lies
    // inside the source.
    await expect(move("Foo", "FOO/in")).rejects.toThrow("A folder cannot be moved into itself.");
    expect(await readdir(join(copy, "Foo"))).toEqual(["a"]);
    await expect(move("LIB", "other")).rejects.toThrow("Repository roots cannot be renamed or deleted.");

    const sync = async () =>
      syncEnvFiles({
        source,
        copyRoot: copy,
        checkpoint,
        stateDir: join(disk, "copy"),
        layout: await detectFolderLayout(source),
      });
    await putFile(source, "local/key", "1");
    expect(await sync()).toMatchObject({ files: ["local/key"], problems: [] });
    await rename(join(source, "local"), join(source, "Local"));
    await putFile(source, "Local/key", "2");
    // The respelled folder is the same one to the copy: the new text arrives, and the file from
    // the first sync is not set aside as something in the way.
    expect(await sync()).toMatchObject({ files: ["Local/key"], problems: [], setAside: [] });
    expect(await readFile(join(copy, "local/key"), "utf8")).toBe("2");
  });

  // Git noted the checkout's path under Work, so it no longer matches the present spelling letter
  // by letter. The layout must still be found, with the root as it was asked for.
  test("a linked checkout stays one when a folder on its way is respelled", async () => {
    const disk = await caselessDisk();
    const root = await createRepository(join(disk, "Work/Shop"), { a: "" });
    runGit(root, "worktree", "add", "--quiet", "../other");
    await rename(join(disk, "Work"), join(disk, "work"));
    const other = join(disk, "work/other");
    expect(await repositoryLayout(other)).toMatchObject({ root: other });
  });
});
