/*
 * Checks the text that patchFor gives for changed, binary, oversized and missing files. The first
 * line is compared apart from the rest, so the patterns describe only what follows it.
 */
import { expect, test } from "vitest";
import type { WorkspaceFileDiff } from "#ipc/workspace.ts";
import { patchFor } from "./file-patch.ts";

const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, index) => `${word}${index}\n`).join("");
/**
 * The status follows from the side that is null; with both given it is modified. Fields in more
 * come last and so win.
 */
const text = (oldContent: string | null, newContent: string | null, more: object = {}) =>
  ({
    kind: "text",
    path: "x",
    status: oldContent === null ? "added" : newContent === null ? "deleted" : "modified",
    oldContent,
    newContent,
    ...more,
  }) as WorkspaceFileDiff;

test.each<[string, WorkspaceFileDiff, RegExp | null]>([
  ["new", text(null, "a\nb\n"), /^new file mode 100644\n--- \/dev\/null\n\+\+\+ b\/x\n@@ -0,0 \+1,2 @@\n\+a\n\+b$/],
  ["deleted", text("a\n", null), /^deleted file mode 100644\n--- a\/x\n\+\+\+ \/dev\/null\n@@ -1,1 \+0,0 @@\n-a$/],
  ["new and empty", text(null, ""), /^new file mode 100644\n--- \/dev\/null\n\+\+\+ b\/x$/],
  [
    "rewritten",
    text(lines(9_000, "a"), lines(9_000, "b")),
    /^@@ -1,9000 \+0,0 @@\n-a0\n[\s\S]+\n@@ -0,0 \+1,9000 @@\n\+b0$/m,
  ],
  ["now a program", text("a", "a", { change: "mode" }), /^\[permissions changed; content identical\]$/],
  ["a picture", { kind: "binary", status: "added", path: "x" }, /^Binary files \/dev\/null and b\/x differ$/],
  ["huge", { kind: "too-large", status: "modified", path: "x" }, /^--- a\/x\n\+\+\+ b\/x\n\[file too large/],
  ["as it was", { kind: "not-found" }, null],
])("the patch of a file that is %s", (_, diff, patch) => {
  // The capturing group makes split keep all after the first line break as one piece, in rest[0].
  // Without a patch the list is empty and header undefined.
  const [header, ...rest] = patchFor(diff)?.split(/\n([\s\S]*)/) ?? [];
  expect(header).toBe(patch ? "diff --git a/x b/x" : undefined);
  if (patch) expect(rest[0]).toMatch(patch);
});
