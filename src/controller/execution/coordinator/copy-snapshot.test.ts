/*
 * Changes a thread's copy on disk before and after a snapshot, and checks that copyChangesSince
 * lists only the later changes, measured against what the snapshot found.
 */
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { threadCopy } from "#test/thread-copy.ts";
import { copyChangesSince, snapshotCopy } from "./copy-snapshot.ts";

const never = new AbortController().signal;

test("what a run did in a thread's copy is told apart from what earlier runs did", async () => {
  const copy = await threadCopy({ "a.txt": "1\n2\n", "b.txt": "b\n", "c.txt": "c\n", "d.txt": "d\n" });
  const write = (path: string, text: string) => writeFile(join(copy.hostPath, path), text);
  await write("a.txt", "1\nzwei\n");
  await write("b.txt", "earlier\n");
  await write("draft.txt", "one\n");
  await rm(join(copy.hostPath, "d.txt"));
  const snapshot = (await snapshotCopy(copy, never))!;
  expect(await copyChangesSince(snapshot, never)).toEqual([]);

  // Back at its first text, a.txt still counts: the snapshot kept "zwei", so one line goes and one
  // comes. b.txt gets the same text again and d.txt stays absent, so neither is listed.
  await write("a.txt", "1\n2\n");
  await write("b.txt", "earlier\n");
  await write("c.txt", "c\nsee\n");
  await rm(join(copy.hostPath, "draft.txt"));
  await write("new.txt", "new\n");
  expect(await copyChangesSince(snapshot, never)).toEqual([
    { path: "a.txt", kind: "modify", additions: 1, deletions: 1 },
    { path: "c.txt", kind: "modify", additions: 1, deletions: 0 },
    { path: "draft.txt", kind: "delete", additions: 0, deletions: 1 },
    { path: "new.txt", kind: "create", additions: 1, deletions: 0 },
  ]);
});
