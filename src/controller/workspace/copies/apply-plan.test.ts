/*
 * Checks the plan for bringing a thread's changes back into the person's folder, which compares
 * three states of each path: the checkpoint's, the copy's and the folder's. A helper starts the
 * copy and the folder from the same files, and the tests then alter either side and read the
 * verdicts. They cover clean, already applied, conflicting and excluded changes, files and folders
 * that replace each other, and a folder that is out of reach. The last ones change files or the
 * folder's state during the reading itself, or move the repository's head on.
 */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import { chmod, mkdir, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { workspaceApplyPlanSchema } from "#ipc/workspace.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { CopiedFile } from "#test/thread-copy.ts";
import { putFile, threadCopy } from "#test/thread-copy.ts";
import { copyChanges } from "../files/changes.ts";
import type { ApplyPlanRequest, FolderAccess } from "./apply-plan.ts";
import { planApply } from "./apply-plan.ts";

const MIB = 1_048_576;

/** A folder, and a thread's copy of it that started with the same files. */
async function folderAndCopy(files: Record<string, CopiedFile>, changes?: Parameters<typeof threadCopy>[1]) {
  const { hostPath: copy, checkpoint } = await threadCopy(files, changes);
  const folder = await temporaryFolder();
  for (const [path, file] of Object.entries(files)) await putFile(folder, path, file);
  // Works out the copy's changes anew on each call, so a test can alter files between two plans.
  // What the request names replaces the defaults, also the folder and the changes.
  const plan = async (request: Partial<ApplyPlanRequest> = {}) => {
    const changes = await copyChanges(copy, checkpoint);
    const there = async () => ({ state: "available", root: folder }) as const;
    const found = await planApply({ copyRoot: copy, checkpoint, changes, folder: there, ...request });
    // The plan must come through its IPC schema unchanged, so a field that the schema would drop
    // or alter fails the test.
    expect(workspaceApplyPlanSchema.parse(found)).toEqual(found);
    return found;
  };
  return { copy, folder, plan };
}

test("each change is told by what the folder holds now", async () => {
  const names = [
    "updated",
    "deleted",
    "done",
    "gone in both",
    "content",
    "mode",
    "folder now",
    "link there",
    "pipe there",
  ];
  // Each named file starts as the same five lines, 10 bytes, on both sides. What a name says is
  // the state that the steps below bring about.
  const { copy, folder, plan } = await folderAndCopy({
    ...Object.fromEntries(names.map((name) => [name, "1\n2\n3\n4\n5\n"])),
    "blocked/a": "1\n",
    link: { link: "mode" },
    huge: "1\n",
  });
  const edit = (root: string, path: string, text: string) => putFile(root, path, text);
  await edit(copy, "created", "new");
  await edit(copy, "created in both", "new");
  await edit(folder, "created in both", "other");
  // The copy's version has 13 bytes. Files that are to be deleted are edited too, and removed
  // right after.
  for (const name of names) await edit(copy, name, "1\n2\n3\n4\nfive\n");
  for (const name of ["deleted", "gone in both"]) await rm(join(copy, name));
  await rm(join(folder, "gone in both"));
  await edit(folder, "done", "1\n2\n3\n4\nfive\n");
  await edit(folder, "content", "one\n2\n3\n4\nfive!\nsix\n");
  // The text equals the copy's, so only the executable bit set next keeps this from counting as
  // already applied.
  await edit(folder, "mode", "1\n2\n3\n4\nfive\n");
  await chmod(join(folder, "mode"), 0o755);
  for (const name of ["folder now", "link there", "pipe there", "blocked"])
    await rm(join(folder, name), { recursive: true });
  await mkdir(join(folder, "folder now"));
  await symlink("mode", join(folder, "link there"));
  // One pipe lies in the folder where the copy has a file, the other is new in the copy. Both must
  // be told without being read like files, since opening a pipe that has no writer can block.
  execFileSync("mkfifo", [join(folder, "pipe there"), join(copy, "pipe")]);
  // A file now stands where the folder of blocked/a was, so there is no place to write that
  // change.
  await edit(folder, "blocked", "");
  await edit(copy, "blocked/a", "2\n");
  await rm(join(copy, "link"));
  await edit(copy, "huge", "2\n");
  // Truncating to a larger size makes the file grow, here to 34,603,008 bytes. It still has to
  // come out as a content conflict.
  await truncate(join(folder, "huge"), 33 * MIB);

  const { entries, counts, ...rest } = await plan();
  expect(rest).toEqual({ status: "ok", folder: { state: "available" }, headChanged: false, truncated: false });
  // Shared by the entries whose checkpoint file has 10 bytes and whose copy has 13; each adds what
  // the folder holds.
  const hint = { base: { state: "file", size: 10, mode: 0o644 }, copy: { state: "file", size: 13, mode: 0o644 } };
  expect(Object.fromEntries(entries.map(({ path, change, ...entry }) => [path, entry]))).toEqual({
    created: { category: "clean", action: "create", copyHash: hash("sha256", "new") },
    updated: { category: "clean", action: "update", copyHash: hash("sha256", "1\n2\n3\n4\nfive\n") },
    deleted: { category: "clean", action: "delete", copyHash: null },
    done: { category: "already-applied" },
    "gone in both": { category: "already-applied" },
    content: {
      category: "conflict",
      reason: "content",
      hint: {
        ...hint,
        folder: { state: "file", size: 20, mode: 0o644 },
        lines: { folderHunks: 2, copyHunks: 1, overlapping: true },
      },
    },
    "created in both": {
      category: "conflict",
      reason: "content",
      hint: {
        base: { state: "absent" },
        folder: { state: "file", size: 5, mode: 0o644 },
        copy: { state: "file", size: 3, mode: 0o644 },
      },
    },
    mode: expect.objectContaining({ category: "conflict", reason: "mode" }),
    "folder now": {
      category: "conflict",
      reason: "folder-directory",
      hint: { ...hint, folder: { state: "directory" } },
    },
    "blocked/a": expect.objectContaining({ category: "conflict", reason: "folder-blocked" }),
    link: { category: "excluded", reason: "symlink" },
    pipe: { category: "excluded", reason: "special-file" },
    "link there": { category: "excluded", reason: "folder-symlink" },
    "pipe there": { category: "excluded", reason: "folder-special-file" },
    huge: expect.objectContaining({ category: "conflict", reason: "content" }),
  });
  // The four categories add up to the total: 3 + 2 + 6 + 4 = 15, one for each entry above.
  expect(counts).toEqual({
    clean: 3,
    alreadyApplied: 2,
    conflict: 6,
    excluded: 4,
    folderMissing: 0,
    unverified: 0,
    total: 15,
    unchecked: 0,
    notCompared: 0,
  });
});

test("what the project's own rules take in arrives, also in folders named like build output", async () => {
  const { copy, plan } = await folderAndCopy(
    { ".gitignore": "/own/dist\n*.log\n", "own/dist/kept.js": "", "src/aim.ts": "aim" },
    { head: "0", untracked: [], repos: [{ dir: "lib", head: "0", indexHash: null }] },
  );
  // Together with src/target/aim.ts below this is a move, which the plan tells as one deletion and
  // one creation.
  await rm(join(copy, "src/aim.ts"));
  for (const path of ["src/target/aim.ts", "lib/first.log"]) await putFile(copy, path, "aim");
  // None of these may arrive: own/dist is ignored for new files although kept.js was there from
  // the start, and *.log covers src. That rule does not reach lib, a repository of its own, so
  // lib/first.log does arrive.
  for (const path of ["own/dist/new.js", "src/new.log", "node_modules/new.js", "build/.env"])
    await putFile(copy, path, "");

  const { entries } = await plan();
  expect(entries.map((entry) => [entry.path, "action" in entry ? entry.action : entry.category])).toEqual([
    ["lib/first.log", "create"],
    ["src/aim.ts", "delete"],
    ["src/target/aim.ts", "create"],
  ]);
});

test("a file that took the place of a folder, or the reverse, comes when the old one goes", async () => {
  const files = Object.fromEntries(
    ["to folder", "edited", "to file/a", "to file/b", "grown/a", "to link/a"].map((path) => [path, "1"]),
  );
  const { copy, folder, plan } = await folderAndCopy(files);
  // Turns two files into folders and two folders into files, and removes "to link" without a
  // replacement. It runs on the copy first and on the folder at the end.
  const replace = async (root: string) => {
    for (const path of ["to folder", "edited", "to file", "grown", "to link"])
      await rm(join(root, path), { recursive: true });
    for (const path of ["to folder/new", "edited/new", "to file", "grown"]) await putFile(root, path, "2");
  };
  await replace(copy);
  await symlink("to folder", join(copy, "to link"));
  await putFile(folder, "edited", "the person's");
  // A file that the copy never had. It keeps the folder "grown" from making way for the copy's
  // file of that name.
  await putFile(folder, "grown/theirs", "");

  // Gives the most telling word of an entry: its action, or else its reason, or else its category.
  const verdicts = async () =>
    Object.fromEntries(
      (await plan()).entries.map((entry) => [
        entry.path,
        "action" in entry ? entry.action : "reason" in entry ? entry.reason : entry.category,
      ]),
    );
  // "to folder/new" can be created because the old file goes, but "edited" stays as the person's
  // file and so blocks "edited/new". In the same way "to file" is free once both files in it are
  // deleted, while "grown" is not, so "grown/a" is not deleted either.
  expect(await verdicts()).toEqual({
    "to folder": "delete",
    "to folder/new": "create",
    edited: "content",
    "edited/new": "folder-blocked",
    "to file": "create",
    "to file/a": "delete",
    "to file/b": "delete",
    grown: "folder-directory",
    "grown/a": "folder-directory",
    "to link": "symlink",
    "to link/a": "symlink",
  });

  // Now the folder holds what the copy holds, so nothing is left to do. Only the paths around the
  // link are still told as excluded.
  await replace(folder);
  expect(new Set(Object.values(await verdicts()))).toEqual(new Set(["already-applied", "symlink"]));
});

test("what the rules leave out is told also when the folder can't be reached", async () => {
  const { copy, plan } = await folderAndCopy(
    { "lib/a": "" },
    { excludedRoots: ["vendored"], repos: [{ dir: "lib", head: "0", indexHash: null }] },
  );
  // The list is cut short: six files are given of a total of 2,500, so 2,494 come out as
  // unchecked. The 7 unverified ones are passed on as notCompared.
  const changes = { unverified: 7, truncated: true, counts: { added: 0, modified: 0, deleted: 0, total: 2_500 } };
  // The order matches the reasons expected below. The .env file counts as ignored although
  // .gitignore names only *.tmp.
  const paths = ["a", "vendored/a", "lib/.artifacts/a", "lib/node_modules/a", ".env", "a.tmp"];
  await putFile(copy, ".gitignore", "*.tmp");
  for (const path of ["a.tmp", "lib/node_modules/a", ".env"]) await putFile(copy, path, "");
  const message = "This folder can’t be read right now.";
  const { entries, ...rest } = await plan({
    changes: { status: "ok", files: paths.map((path) => ({ path, status: "added" })), ...changes },
    folder: async () => ({ state: "unreadable", message }),
  });
  expect(entries.map((entry) => ("reason" in entry ? entry.reason : entry.category))).toEqual([
    "folder-missing",
    "nested-repository",
    "artifacts",
    "dependencies-or-git",
    "ignored",
    "ignored",
  ]);
  expect(rest).toMatchObject({
    folder: { state: "unreadable", message },
    counts: { folderMissing: 1, excluded: 5, total: 6, unchecked: 2_494, notCompared: 7 },
    truncated: true,
  });
});

test("a file that changes while it is read is read once more", async () => {
  const { copy, folder, plan } = await folderAndCopy({ once: "1", always: "1" });
  for (const name of ["once", "always"]) await putFile(copy, name, "2");
  const reads: string[] = [];
  const { entries } = await plan({
    hooks: {
      // "always" is rewritten during both of its reads and is given up as unverified. "once" is
      // rewritten only during the third read overall, its first. Its second read finds a steady
      // "3", which is neither the checkpoint's "1" nor the copy's "2", hence a conflict.
      reading: async (path) => {
        reads.push(path);
        if (path === "always" || reads.length === 3) await writeFile(join(folder, path), String(reads.length));
      },
    },
  });
  expect(reads).toEqual(["always", "always", "once", "once"]);
  expect(entries.map(({ category }) => category)).toEqual(["unverified", "conflict"]);
});

test("a folder that moves while it is read is read once more", async () => {
  const { copy, folder, plan } = await folderAndCopy({ a: "1" });
  await putFile(copy, "a", "2");
  const there: FolderAccess = { state: "available", root: folder };
  const gone: FolderAccess = { state: "missing", message: "Gone." };
  // Each request for the folder takes the next state from the list. The plan asks before and after
  // a reading and makes at most two readings, so four states are enough.
  const planWith = (...seen: FolderAccess[]) => plan({ folder: async () => seen.shift()! });
  expect(await planWith(there, gone, there, there)).toMatchObject({ entries: [{ category: "clean" }] });
  // The second reading finds the folder gone both before and after, which is a steady answer and
  // not a changing one.
  expect(await planWith(there, gone, gone, gone)).toMatchObject({
    folder: gone,
    entries: [{ category: "folder-missing" }],
  });
  // Both readings end differently from how they began, so no verdict can be relied on.
  expect(await planWith(there, gone, there, gone)).toMatchObject({
    folder: {
      state: "changing",
      message: "Your folder kept changing while it was being read. Try again in a moment.",
    },
    entries: [{ category: "unverified", reason: "changing" }],
  });
});

test("it is told when a repository of the folder has moved on", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1" });
  // The checkpoint records the repository's present commit as its head. The helper's own folder is
  // not used, since both plans name the repository as the folder.
  const { plan } = await folderAndCopy({ a: "1" }, { head: runGit(root, "rev-parse", "HEAD").trim() });
  const folder = async () => ({ state: "available", root }) as const;
  expect(await plan({ folder })).toMatchObject({ headChanged: false });
  // An empty commit moves the head without touching a file, so headChanged must come from the
  // commit and not from file contents.
  runGit(root, "commit", "--quiet", "--allow-empty", "--message=Second");
  expect(await plan({ folder })).toMatchObject({ headChanged: true });
});
