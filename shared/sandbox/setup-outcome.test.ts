/*
 * Checks how a setup's end is read from its log: the last marker counts, so exit code 2 followed
 * by 0 is a success.
 */
import { expect, test } from "vitest";
import { setupOutcome } from "./setup-outcome.ts";

test("a setup's log tells how it ended", () => {
  const outcomes = ["@@TWK_SETUP_END 5 2 1\n@@TWK_SETUP_END 9 0 1\n", "@@TWK_SETUP_END 9 2 1", "half", "\n"].map(
    setupOutcome,
  );
  expect(outcomes).toEqual([
    { state: "succeeded" },
    { state: "failed", exitCode: 2 },
    { state: "incomplete" },
    { state: "not-run" },
  ]);
});
