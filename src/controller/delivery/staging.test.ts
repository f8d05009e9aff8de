/*
 * Commits a copy's change onto a branch that has a link where the copy has a folder, and checks
 * that the file behind the link survives.
 */
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { copiedRepository } from "#test/copied-repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";

test("a commit removes nothing behind a link that a program put in a folder's place for a moment", async () => {
  const elsewhere = await temporaryFolder();
  await putFile(elsewhere, "letter", "Dear Ada\n");
  const { commit, copyRoot, git, root } = await copiedRepository({ "papers/letter": "1\n" });
  // With a hook, all files are checked out for a commit.
  await putFile(root, ".git/hooks/pre-commit", { text: "#!/bin/sh\n", mode: 0o755 });
  git("checkout", "--quiet", "-b", "thread");
  await rm(join(root, "papers"), { recursive: true });
  await putFile(root, "papers", { link: elsewhere });
  git("add", "--all");
  git("commit", "--quiet", "--message=Link");
  const branch = { name: "thread", tip: git("rev-parse", "HEAD") };
  // The folder is back in the working tree, and the link remains in the branch's commit.
  git("checkout", "--quiet", "main");

  // Staging clears a path in a filled checkout before writing it, which would delete the letter in
  // `elsewhere` if `papers` were followed.
  await putFile(copyRoot, "papers/letter", "2\n");
  await expect(commit({ branch })).rejects.toThrow("Symbolic links are not supported: papers");
  expect(await readFile(join(elsewhere, "letter"), "utf8")).toBe("Dear Ada\n");
});
