/*
 * Checks inspectRepository() against real repositories and folders built on disk for each test.
 * One test covers a checkout, where Git's index separates tracked from untracked files. Another
 * covers a plain folder, where the files that are kept count as tracked, and the last covers
 * states in which the inspection rejects. The results are compared whole, so a path that lands in
 * a wrong list, or in two, fails the test.
 */
import { execFileSync } from "node:child_process";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { inspectRepository } from "./inspect.ts";

/**
 * Fills each file with its own path and makes the parent folders first, so a test needs to name
 * only paths.
 */
async function write(root: string, ...paths: string[]): Promise<void> {
  for (const path of paths) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), path);
  }
}

test("a checkout's files are told apart, whatever they are called", async () => {
  const root = await createRepository(await temporaryFolder(), {
    ".gitignore": "ignored",
    "src/with space.ts": "",
    "src/Grüße\n.ts": "",
    "dist/kept.js": "",
    "app/inner": "",
  });
  // This link stays inside the folder and leads to one that holds tracked files, so it can be
  // copied. The next one has an absolute target and is refused although Git tracks it.
  await symlink("src", join(root, "kept-link"));
  await symlink("/etc", join(root, "lost-link"));
  // Staging is enough to count as tracked; no commit follows. Whatever is written after this line
  // stays untracked, so the order of these steps decides the expected lists.
  runGit(root, "add", "--all");
  // The file "ignored" appears in none of the expected lists, because the project's own rules name
  // it. The others are either offered as untracked or reported as excluded.
  await write(
    root,
    "new.ts",
    "ignored",
    ".env",
    "node_modules/a/index.js",
    "build/out.js",
    "dist/new.js",
    ".tarn/logs/a",
    ".artifacts/a",
  );
  await symlink("../outside", join(root, "new-link"));
  // The folder already holds the staged file app/inner. Once it is a named root, that file drops
  // out of the tracked list.
  await createRepository(join(root, "app"), {});
  await createRepository(join(root, "docs/nested"), {});
  const library = await createRepository(join(await temporaryFolder(), "library"), {});
  // Git refuses to clone a submodule from a local path unless this setting allows it. The command
  // also stages .gitmodules, which is why that file is expected among the tracked ones.
  runGit(root, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, "module");

  // Only "app" is named; "docs/nested" and "module" have to be found by the inspection itself.
  const found = await inspectRepository(root, ["app"]);
  expect(found).toEqual({
    tracked: [".gitignore", ".gitmodules", "dist/kept.js", "kept-link", "src/with space.ts"],
    trackedCount: 5,
    untracked: ["build/out.js", "dist/new.js", "new.ts"],
    excluded: [".artifacts/a", ".env", ".tarn/logs/a", "node_modules/a/index.js"],
    artifactsDir: ".artifacts",
    skipped: [
      { path: "lost-link", reason: "Symbolic link must have a relative workspace target: lost-link" },
      { path: "new-link", reason: "Symbolic link escapes the workspace or targets excluded files: new-link" },
      { path: "src/Grüße\n.ts", reason: "Unsupported file path: src/Grüße\n.ts" },
    ],
    excludedRoots: ["app", "docs/nested", "module"],
  });
});

test("in a plain folder every file counts as tracked", async () => {
  const root = await temporaryFolder();
  await write(root, "b.txt", "a/c.txt", "a/.env", "a/node_modules/x/y", ".tarn/apps.yml", ".tarn/bin/tool");
  await mkdir(join(root, "empty/deeper"), { recursive: true });
  await createRepository(join(root, "a/nested"), {});
  // A named pipe is neither file, folder nor link, so it has to be skipped with a reason.
  execFileSync("mkfifo", [join(root, "pipe")]);
  // Its target is excluded from the copy, so the link would lead nowhere there. The link to "a"
  // below is kept, since that folder holds copied files.
  await symlink("a/node_modules", join(root, "modules"));
  await symlink("a", join(root, "shortcut"));

  // Excluded folders appear here as one entry, such as "a/node_modules", and empty folders are
  // listed under directories.
  expect(await inspectRepository(root)).toEqual({
    tracked: [".tarn/apps.yml", "a/c.txt", "b.txt", "shortcut"],
    trackedCount: 4,
    untracked: [],
    excluded: [".tarn/bin", "a/.env", "a/node_modules"],
    artifactsDir: null,
    skipped: [
      { path: "modules", reason: "Symbolic link escapes the workspace or targets excluded files: modules" },
      { path: "pipe", reason: "It is no ordinary file." },
    ],
    excludedRoots: ["a/nested"],
    directories: [".tarn", "a", "empty", "empty/deeper"],
  });
});

test("what can't be copied is told", async () => {
  const root = await createRepository(await temporaryFolder(), { "a b": "1" });
  runGit(root, "checkout", "--quiet", "-b", "other");
  await writeFile(join(root, "a b"), "2");
  runGit(root, "commit", "--quiet", "--all", "--message=Two");
  runGit(root, "checkout", "--quiet", "main");
  await writeFile(join(root, "a b"), "3");
  runGit(root, "commit", "--quiet", "--all", "--message=Three");
  // Both branches changed the same line, from "1" to "2" and to "3", so the merge fails and leaves
  // the file unmerged in the index.
  expect(() => runGit(root, "merge", "other")).toThrow();
  await expect(inspectRepository(root)).rejects.toThrow("Resolve the merge conflict before creating a workspace: a b");

  await mkdir(join(root, "broken"));
  // The file points to Git data that does not exist. The inspection must fail for this folder
  // itself, and not report the conflict of the repository around it.
  await writeFile(join(root, "broken/.git"), "gitdir: ../gone");
  await expect(inspectRepository(join(root, "broken"))).rejects.toThrow("Git could not inspect this repository.");
});
