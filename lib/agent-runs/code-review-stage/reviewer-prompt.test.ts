/*
 * Covers what reviewers are given and when they start. Patches are split by file and turned into
 * prompts that differ only from the dimension on, so that the provider can reuse their common
 * beginning. The last test runs the panel on a fake clock.
 */
import { expect, test, vi } from "vitest";
import { predefinedReviewers } from "#lib/bots/review-dimensions.ts";
import { splitRepoDiff } from "./diff-split.ts";
import { runStaggeredPanel } from "./panel-scheduling.ts";
import { MAX_DIFF_CHARS, toRepoDiff } from "./review-scope.ts";
import { reviewerPrompts } from "./reviewer-prompt.ts";

// The edit has lines in its hunk that look like file names; only what stands before the first @@
// may name the file. The rename keeps its b/ because that line has no side before the name. In the
// quoted name an escaped backslash before a t must not become a tab.
test.each([
  ["an edit", "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1 +1 @@\n--- a/old\n+++ b/new", "x"],
  ["a deletion", "diff --git a/b/x b/b/x\n--- a/b/x\n+++ /dev/null\n@@ -1 +0,0 @@\n-y", "b/x"],
  ["a rename", "diff --git a/x b/y\nsimilarity index 100%\nrename from x\nrename to b/y", "b/y"],
  ["a quoted name", 'diff --git "a/a\\"b" "b/a\\"b"\n--- "a/a\\"b"\n+++ "b/a\\\\t\\"b"', 'a\\t"b'],
  ["a picture", "diff --git a/x b/x\nBinary files a/x and b/salt and pepper differ", "salt and pepper"],
  ["a deleted picture", "diff --git a/x b/x\nBinary files a/x and /dev/null differ", "x"],
  ["a note", "diff --git a/x b/y b/x b/y\n[not included]", "x b/y"],
  ["a merge", "diff --cc b/x\nindex 1,2..3", "b/x"],
])("a patch names its file: %s", (_, diff, path) => {
  expect(splitRepoDiff(`Note\n${diff}\n`)).toEqual([{ path, diff }]);
});

test("all reviewers of a panel read the same until their own dimension, and know every file of a large change", () => {
  const file = (path: string, text: string) => `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}\n${text}`;
  // The second file alone has 600,000 characters, so the lockfile falls beyond the cut and is
  // known just from the inventory. The four backticks in the first file call for a fence of five.
  const patch = [file("guide.md", "+````"), file("big.ts", "+x\n".repeat(MAX_DIFF_CHARS)), file("web/yarn.lock", "+y")];
  const diffs = [toRepoDiff(".", patch.join("\n"))];
  const [first, second] = predefinedReviewers().map(({ systemPrompt }) => reviewerPrompts(diffs, systemPrompt));
  expect(second!.systemPrompt).toBe(first!.systemPrompt);
  const [changes, lens] = first!.prompt.split("=== YOUR DIMENSION ===\n");
  expect(second!.prompt.startsWith(`${changes}=== YOUR DIMENSION ===\n`)).toBe(true);
  expect(second!.prompt).not.toContain(lens);
  expect(changes).toContain("- ./guide.md\n- ./big.ts\n- ./web/yarn.lock\n");
  expect(changes).toContain("Dependency-update focus: inspect ./web/yarn.lock.");
  expect(changes).toMatch(/\n`{5}diff\n[\s\S]+\n\[diff truncated at 200000 characters[^\n]+\n`{5}\n/);
  expect(changes!.length).toBeLessThan(MAX_DIFF_CHARS + 3_000);
});

test("the first reviewer has a head start, and none starts once the review is stopped", async () => {
  // The fake clock also drives Date.now, so the start times below are exact.
  vi.useFakeTimers();
  try {
    const control = new AbortController();
    const started: string[] = [];
    const begin = Date.now();
    const panel = runStaggeredPanel(
      ["a", "b", "c", "d"],
      async (name) => started.push(`${name} ${Date.now() - begin}`),
      { signal: control.signal },
    );
    await vi.advanceTimersByTimeAsync(9_000);
    control.abort();
    // The third would start at 9,500 and the fourth at 11,000. The abort at 9,000 ends their
    // waiting, and they add nothing to the results.
    expect(await panel).toHaveLength(2);
    expect(started).toEqual(["a 0", "b 8000"]);
  } finally {
    vi.useRealTimers();
  }
});
