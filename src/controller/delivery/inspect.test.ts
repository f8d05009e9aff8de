/*
 * Builds real repositories with one recorded commit and reads that commit back through
 * `CommitInspection`. `committed` does the setup: it commits two states of the files, reserves a
 * thread's branch at the first and records the second on it. What it returns can go straight to
 * `CommitInspection.open`. The tests cover the listing, diffs and contents, then the size limits,
 * and last the commits that `open` turns down.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { commitFileContentSchema, commitFileSchema } from "#ipc/delivery.ts";
import { commitDiffPayloadSchema } from "#shared/delivery/commit-diff.ts";
import { temporaryDatabase } from "#test/database.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import { Delivery } from "../storage/delivery/delivery.ts";
import { Workspaces } from "../storage/workspaces.ts";
import { CommitInspection } from "./inspect.ts";
import { readMadeCommit } from "./made-commit.ts";

/**
 * Half of the limit for a diff, which is 2,097,152 bytes.
 */
const MIB = 1_048_576;

/** A repository with files that a thread's commit changed into others; null removes one. */
async function committed(before: Record<string, string>, after: Record<string, string | null>) {
  const repoRoot = await createRepository(await temporaryFolder(), before);
  // A person's own way to look at diffs.
  for (const setting of ["diff.noprefix=true", "diff.renames=false", "color.ui=always"])
    runGit(repoRoot, "config", ...setting.split("="));
  // Removals come first: a file named folder has to be gone before folder/a can be written.
  for (const [path, content] of Object.entries(after)) if (content === null) await rm(join(repoRoot, path));
  for (const [path, content] of Object.entries(after)) {
    if (content === null) continue;
    await mkdir(join(repoRoot, path, ".."), { recursive: true });
    await writeFile(join(repoRoot, path), content);
  }
  // Read before the second commit, since the branch is reserved at this point.
  const base = runGit(repoRoot, "rev-parse", "HEAD").trim();
  runGit(repoRoot, "add", "--all");
  runGit(repoRoot, "commit", "--quiet", "--message=Second");
  const sha = runGit(repoRoot, "rev-parse", "HEAD").trim();

  const database = await temporaryDatabase();
  const [workspaceId] = addWorkspaces(database, 1);
  const workspaces = new Workspaces(database);
  const { threadId } = workspaces.get(workspaceId!);
  const delivery = new Delivery({ database, workspaces });
  delivery.reserveBranch(threadId, "tarn/one-1111", base);
  const author = { name: "Ada", email: "ada@example.com" };
  // Recording makes the commit the thread's own and the tip of its branch, both of which `open`
  // asks for.
  delivery.recordCommit(threadId, { ...(await readMadeCommit(repoRoot, sha)), runId: null, author }, {});
  return { repoRoot, delivery, threadId, sha };
}

test("a commit shows its files, their diffs and their contents", async () => {
  // Twenty lines, so that one more leaves the renamed file similar enough for git to see a rename:
  // 50 of its 54 bytes are the old ones.
  const lines = Array.from({ length: 20 }, (_, line) => `${line}\n`).join("");
  const commit = await committed(
    { "old näme": lines, edited: "1\n  2\n", gone: "1\n", folder: "1\n", binary: "" },
    {
      "old näme": null,
      "new\tname": `${lines}new\n`,
      edited: "1\n2\n",
      gone: null,
      folder: null,
      "folder/a": "2",
      binary: "\0",
    },
  );
  const inspection = await CommitInspection.open(commit);
  const file = { oldPath: null, additions: 0, deletions: 0, binary: false };
  // The files come in the order of their paths. A file that became a folder shows as one deletion
  // and one addition, and a NUL byte makes a file binary, without line counts.
  expect(inspection.files.map((listed) => commitFileSchema.parse(listed))).toEqual([
    { ...file, path: "binary", status: "modified", binary: true },
    { ...file, path: "edited", status: "modified", additions: 1, deletions: 1 },
    { ...file, path: "folder", status: "deleted", deletions: 1 },
    { ...file, path: "folder/a", status: "added", additions: 1 },
    { ...file, path: "gone", status: "deleted", deletions: 1 },
    { ...file, path: "new\tname", oldPath: "old näme", status: "renamed", additions: 1 },
  ]);

  const all = commitDiffPayloadSchema.parse(await inspection.diff({}));
  expect(all).toMatchObject({ kind: "text", reviewKey: commit.sha, truncated: false, totalFiles: 6, shownFiles: 6 });
  // The prefixes a/ and b/ and the similarity line appear in spite of the settings above. The ä
  // stays readable, while a name with a tab is still quoted by git.
  expect(await inspection.diff({ path: "new\tname" })).toMatchObject({
    diff: expect.stringMatching(/^diff --git a\/old näme "b\/new\\tname"\nsimilarity.*\n\+new\n$/s),
    totalFiles: 1,
    shownFiles: 1,
  });
  // Only the indentation of the 2 changed, so nothing is left to show. That is an empty text, not
  // an error.
  expect(await inspection.diff({ path: "edited", ignoreWhitespace: true })).toMatchObject({ diff: "", shownFiles: 0 });

  const contents = [];
  for (const { path } of inspection.files)
    contents.push(commitFileContentSchema.parse(await inspection.fileContent(path)));
  // In the order of `inspection.files`. Null stands for a side on which the file does not exist,
  // and the renamed file's old content comes from its old path.
  expect(contents).toEqual([
    { kind: "not-found" },
    { kind: "text", oldContent: "1\n  2\n", newContent: "1\n2\n" },
    { kind: "text", oldContent: "1\n", newContent: null },
    { kind: "text", oldContent: null, newContent: "2" },
    { kind: "text", oldContent: "1\n", newContent: null },
    { kind: "text", oldContent: lines, newContent: `${lines}new\n` },
  ]);
  await expect(inspection.fileContent("other")).rejects.toThrow("This file is not changed by the selected commit.");
});

test("of a large commit the files that fit are shown", async () => {
  // Each é takes two bytes, so a alone fills 2 MiB and its patch goes over the limit with its
  // headers. Counted in characters it would fit.
  const commit = await committed({}, { a: "é".repeat(MIB), b: "b\n", c: `${"c".repeat(MIB)}c` });
  const inspection = await CommitInspection.open(commit);
  // The file that is too large comes first, yet b and c after it are still shown.
  expect(await inspection.diff({})).toMatchObject({ truncated: true, totalFiles: 3, shownFiles: 2 });
  // When the one file asked for does not fit, there is no text to give, so the answer has the
  // sizes instead.
  expect(await inspection.diff({ path: "a" })).toEqual({
    kind: "too-large",
    size: expect.any(Number),
    limit: 2 * MIB,
    totalFiles: 1,
  });
  // The patch of c fits, but its content has a limit of its own, which 1,048,577 bytes exceed.
  expect(await inspection.fileContent("c")).toEqual({ kind: "too-large" });
});

test("only a commit that is on the thread's branch is shown", async () => {
  const commit = await committed({}, { a: "1" });
  const { delivery, repoRoot, sha, threadId } = commit;
  const notRecorded = "This commit is not recorded for this thread and repository.";
  // The same thread and commit, but looked up in the records of another repository.
  await expect(CommitInspection.open({ ...commit, delivery: delivery.forRepo("app") })).rejects.toThrow(notRecorded);
  // Git could resolve this name, but it is not a hash on record.
  await expect(CommitInspection.open({ ...commit, sha: `${sha}^` })).rejects.toThrow(notRecorded);

  // Amending puts a new commit beside the old one, with the same parent. The old one stays on
  // record and in the repository, but the new tip does not lead to it.
  runGit(repoRoot, "commit", "--quiet", "--amend", "--message=Rewritten");
  const rewritten = await readMadeCommit(repoRoot, runGit(repoRoot, "rev-parse", "HEAD").trim());
  delivery.recordCommit(threadId, { ...rewritten, runId: null, author: { name: "Ada", email: "a" } }, {});
  await expect(CommitInspection.open(commit)).rejects.toThrow("not reachable from the thread’s recorded tip");
  // The reflog still holds the old commit, so its entries must go before `gc` can remove it. Then
  // the check for existence fails, which comes before the one for reachability.
  runGit(repoRoot, "reflog", "expire", "--expire=now", "--all");
  runGit(repoRoot, "gc", "--quiet", "--prune=now");
  await expect(CommitInspection.open(commit)).rejects.toThrow("no longer available in this repository");
});
