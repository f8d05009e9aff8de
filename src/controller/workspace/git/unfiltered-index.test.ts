/*
 * Runs the application's `git` on real repositories whose attributes name a filter, and checks
 * that a file counts as changed only where its content really is. Each test first makes files look
 * touched by their times, then changes some for good, so that hiding too much would fail as well.
 */
import { hash } from "node:crypto";
import { mkdir, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { git } from "./git.ts";

test("a large file that was only touched is unchanged, though no filter tells that", async () => {
  const content = "A large picture.";
  const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${hash("sha256", content)}\nsize 16\n`;
  const files = { "art/a.psd": pointer, "art/b.psd": pointer, c: "c\n", ".gitattributes": "*.psd filter=lfs" };
  const root = await createRepository(await temporaryFolder(), files);
  // Where no filter is configured, this folder is what makes `unfilteredIndex` look further
  // instead of giving null.
  await mkdir(join(root, ".git/lfs"));
  for (const name of ["a", "b"]) await writeFile(join(root, `art/${name}.psd`), content);
  await utimes(join(root, "c"), 1, 1);
  expect(runGit(root, "status", "--short")).toBe(" M art/a.psd\n M art/b.psd\n");
  expect(await git(root, ["status", "--short"])).toBe("");
  expect(await git(join(root, "art"), ["diff", "HEAD"])).toBe("");

  // This text has 16 bytes too, so only the hash in the pointer tells the two pictures apart.
  await writeFile(join(root, "art/b.psd"), "Another picture.");
  expect(await git(root, ["status", "--short"])).toBe(" M art/b.psd\n");
  expect(await git(root, ["diff", "--name-only"])).toBe("art/b.psd\n");
});

test("a file that a filter of the folder's wrote just before the index is unchanged", async () => {
  const root = await createRepository(await temporaryFolder(), {
    ".gitattributes": "secret filter=lock",
    other: "1\n",
  });
  // The index gets `KEY` for `secret` but `key` for `other`, which has no filter.
  runGit(root, "config", "filter.lock.clean", "tr a-z A-Z");
  for (const name of ["secret", "other"]) await writeFile(join(root, name), "key\n");
  runGit(root, "add", "--all");
  runGit(root, "commit", "--quiet", "--message=Second");
  const inOneSecond = async (...names: string[]) => {
    for (const name of names) await utimes(join(root, name), 1_000_000_000, 1_000_000_000);
  };
  await inOneSecond("secret", "other");
  runGit(root, "update-index", "--refresh");
  // With files and index of the same second, git can't go by times and compares contents.
  await inOneSecond(".git/index");
  expect(await git(root, ["status", "--short"])).toBe("");

  // Length and time stay as they were, but no filter excuses `other`, so it must show.
  await writeFile(join(root, "other"), "KEY\n");
  await inOneSecond("other");
  expect(await git(root, ["status", "--short"])).toBe(" M other\n");
  await writeFile(join(root, "secret"), "keys\n");
  expect(await git(root, ["diff", "--name-only"])).toBe("other\nsecret\n");
});
