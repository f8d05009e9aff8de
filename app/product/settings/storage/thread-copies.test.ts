/*
 * Checks how copies of threads are grouped, ordered and told in a line, with sizes made up in
 * whole megabytes.
 */
import { expect, test } from "vitest";
import type { StorageWorkspace } from "#ipc/storage.ts";
import { copyGroups, copyText } from "./thread-copies.ts";

const MB = 1_024 ** 2;

function copy(title: string, facts: Partial<StorageWorkspace>): StorageWorkspace {
  const sizes = { bytes: 0, recoveryBytes: 0, dockerBytes: 0 };
  return { id: title, threadId: title, title, projectName: "Shop", blocked: null, error: null, ...sizes, ...facts };
}

test("what can be reclaimed comes first, the largest on top, and what takes nothing is left out", () => {
  const blocked = "Archive this thread.";
  // "at work" is the largest with 9 MB but is blocked, so it comes last. "not measured" counts 0
  // bytes and stays because of its error, while "reclaimed" goes.
  const groups = copyGroups([
    copy("at work", { bytes: 9 * MB, blocked }),
    copy("small", { bytes: MB }),
    copy("reclaimed", {}),
    copy("in Docker", { dockerBytes: 3 * MB }),
    copy("not measured", { error: "Symbolic links." }),
  ]);
  expect(groups.map(({ copies, reason }) => [reason, copies.map(({ title }) => title)])).toEqual([
    [null, ["in Docker", "small", "not measured"]],
    [blocked, ["at work"]],
  ]);
  // 1 MB and 1 MB for recovery make 2.0 MB.
  expect(copyText(copy("a", { bytes: MB, recoveryBytes: MB, dockerBytes: MB }))).toBe(
    "Shop · 2.0 MB · 1.0 MB in Docker",
  );
});
