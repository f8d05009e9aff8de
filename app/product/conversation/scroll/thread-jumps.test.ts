/*
 * Checks how jumpTargets orders, merges and clamps places, using plain numbers without a page.
 */
import { expect, test } from "vitest";
import { jumpTargets } from "./thread-jumps.ts";

test("a thread's places stand in their order, near ones are one, and none lies beyond the end", () => {
  const runs = [
    { id: "1", top: 20, bottom: 500, answer: 60 },
    { id: "2", top: 505, bottom: 1_400, answer: null },
    { id: "3", top: 1_405, bottom: 2_000, answer: 1_700 },
  ];
  // Starts at 505 and 1405 lie 5 px after the previous end, under the 8 px limit. 1700 and 2000
  // both clamp to 1600, so the first stays.
  expect(jumpTargets(runs, 1_600).map(({ id, top }) => [id, top])).toEqual([
    ["thread-start", 0],
    ["run-1-start", 20],
    ["run-1-answer", 60],
    ["run-1-end", 500],
    ["run-2-end", 1_400],
    ["run-3-answer", 1_600],
  ]);
  expect(jumpTargets([], 0)).toEqual([{ id: "thread-start", top: 0 }]);
});
