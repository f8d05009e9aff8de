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
  await mkdir(join(root, ".git/lfs"));
  for (const name of ["a", "b"]) await writeFile(join(root, `art/${name}.psd`), content);
  await utimes(join(root, "c"), 1, 1);
  expect(runGit(root, "status", "--short")).toBe(" M art/a.psd\n M art/b.psd\n");
  expect(await git(root, ["status", "--short"])).toBe("");
  expect(await git(join(root, "art"), ["diff", "HEAD"])).toBe("");

  await writeFile(join(root, "art/b.psd"), "Another picture.");
  expect(await git(root, ["status", "--short"])).toBe(" M art/b.psd\n");
  expect(await git(root, ["diff", "--name-only"])).toBe("art/b.psd\n");
});
