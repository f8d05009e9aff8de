/*
 * Checks which indexes are drawn for a range plus its pinned ones, and how many are skipped before
 * each.
 */
import { expect, test } from "vitest";
import { drawn } from "./table-window.ts";

test("the pinned ones are drawn beside those in view, and gaps hold the place of the others", () => {
  expect(drawn(3, 6, 10, [0, 9])).toEqual([
    { index: 0, gap: 0 },
    { index: 3, gap: 2 },
    { index: 4, gap: 0 },
    { index: 5, gap: 0 },
    { index: 9, gap: 3 },
  ]);
  // The negative start is clamped to 0, and pins outside the count are dropped.
  expect(drawn(-4, 2, 1, [0, -1, 7, undefined])).toEqual([{ index: 0, gap: 0 }]);
  expect(drawn(0, 5, 0, [0, -1])).toEqual([]);
});
