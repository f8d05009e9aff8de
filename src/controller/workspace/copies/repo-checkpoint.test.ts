/*
 * Checks how one checkpoint of a folder with nested repositories is split into a checkpoint for
 * each repository and put back together, and how a list of changes is narrowed in the same way.
 * One fixture serves the checkpoint tests: a root repository with "lib" and "app" inside it. Its
 * paths are picked to catch mistakes in prefix matching.
 */
import { expect, test } from "vitest";
import type { ListedChanges } from "../files/changes.ts";
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { replaceRepoCheckpoint, repoChanges, repoCheckpoint, writableRepoDirs } from "./repo-checkpoint.ts";

const version = { hash: "1", mode: 0o644 };
/**
 * "application/a" starts with the letters of "app" but belongs to the root, and "app/app/a" must
 * lose its first folder only. The repositories are listed out of order, and skippedCount is far
 * above the two entries listed.
 */
const whole: Checkpoint = {
  version: 1,
  head: "1".repeat(40),
  indexHash: null,
  baseBranch: "main",
  files: { a: version, "application/a": null, "app/a": version, "app/app/a": version, "lib/a": null, __proto__x: null },
  gitBlobs: { a: "2", "app/a": "3", "lib/b": "4" },
  excludedRoots: ["app/vendored", "vendored"],
  directories: ["app/empty", "empty"],
  untracked: ["a", "app/app/a", "lib/b", "z"],
  skipped: [
    { path: "app/pipe", reason: "special" },
    { path: "pipe", reason: "special" },
  ],
  skippedCount: 1_200,
  repos: [
    { dir: "lib", head: "5".repeat(40), indexHash: "6" },
    { dir: "app", head: "7".repeat(40), indexHash: null, sourceRef: "refs/heads/main" },
  ],
};

test("a repository of a copy is seen alone, and what is moved there moves nothing else", () => {
  // skippedCount becomes 1, counted from the listed entries in "app", since the 1,200 can't be
  // divided among repositories.
  expect(repoCheckpoint(whole, "app")).toEqual({
    version: 1,
    head: "7".repeat(40),
    indexHash: null,
    sourceRef: "refs/heads/main",
    files: { a: version, "app/a": version },
    gitBlobs: { a: "3" },
    excludedRoots: ["vendored"],
    directories: ["empty"],
    untracked: ["app/a"],
    skipped: [{ path: "pipe", reason: "special" }],
    skippedCount: 1,
    repos: [],
  });
  // For the root, the nested repositories themselves become excluded roots, while "app/vendored"
  // is left to "app".
  const root = repoCheckpoint(whole, "");
  expect(Object.keys(root.files)).toEqual(["a", "application/a", "__proto__x"]);
  expect(root).toMatchObject({ baseBranch: "main", excludedRoots: ["app", "lib", "vendored"], repos: [] });
  expect(() => repoCheckpoint(whole, "application")).toThrow("Repository application was not copied into this thread.");

  // Without nested repositories the root's part is the checkpoint itself, which takes the early
  // return in both functions.
  for (const checkpoint of [whole, { ...whole, repos: [] }])
    for (const dir of writableRepoDirs(checkpoint)) {
      const part = repoCheckpoint(checkpoint, dir);
      // This round trip needs the fixture's untracked paths in sorted order, because putting a
      // part back sorts them.
      expect(replaceRepoCheckpoint(checkpoint, dir, part)).toEqual(checkpoint);
      const moved = { ...part, head: "8", files: { b: version }, gitBlobs: {}, untracked: ["b"] };
      const after = replaceRepoCheckpoint(checkpoint, dir, moved);
      expect(repoCheckpoint(after, dir)).toEqual(moved);
      for (const other of writableRepoDirs(checkpoint))
        if (other !== dir) expect(repoCheckpoint(after, other)).toEqual(repoCheckpoint(checkpoint, other));
    }
  // A plain folder has no root repository, so "" is missing, and the rest come sorted.
  expect(writableRepoDirs({ ...whole, head: PLAIN_FOLDER })).toEqual(["app", "lib"]);
});

test("the changes of a repository are told by its own paths, and that more may lie beyond the list", () => {
  const files: ListedChanges["files"] = [
    { path: "a", status: "added" },
    { path: "app/a", status: "modified", size: 1 },
    { path: "application/a", status: "deleted" },
  ];
  const counts = { added: 1, modified: 1, deleted: 1, total: 3 };
  const changes: ListedChanges = { status: "ok", files, counts, truncated: false, unverified: 0 };
  expect(repoChanges(changes, "app", [])).toEqual({
    ...changes,
    files: [{ path: "a", status: "modified", size: 1 }],
    counts: { added: 0, modified: 1, deleted: 0, total: 1 },
  });
  // Three files are listed out of a total of 4, so the result is truncated although the input's
  // own flag is false. The new total of 2 counts listed files only.
  const cut = repoChanges({ ...changes, counts: { ...counts, total: 4 } }, "", ["app"]);
  expect(cut).toMatchObject({ files: [files[0], files[2]], counts: { total: 2 }, truncated: true });
});
