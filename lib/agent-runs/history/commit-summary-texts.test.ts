/*
 * Checks the sentence that stands for a missing answer: its sums, its subjects and its fallback.
 */
import { expect, test } from "vitest";
import { commitSummaryTexts } from "./commit-summary-texts.ts";

test("a run's commits are told in one line, each subject once", () => {
  const commit = { rootRunId: "r", filesChanged: 1, additions: 2, deletions: 3 };
  const messages = ["Fix it\n\nBecause.", "Fix it", "Test it", ""];
  // Four commits give 4 × 1 files, +4 × 2 and -4 × 3; the one without a message still counts.
  expect(commitSummaryTexts(messages.map((message) => ({ ...commit, message }))).get("r")).toContain(
    "4 file(s), +8/-12 — Fix it; Test it.",
  );
  expect(commitSummaryTexts([{ ...commit, message: "" }]).get("r")).toContain("— changes.");
});
