/*
 * Checks at which index a dropped tab lands and where the line for it is drawn.
 */
import { expect, test } from "vitest";
import { dropLineAt, tabInsertIndex } from "./tab-drop.ts";

const boxes = [
  { left: 100, right: 200 },
  { left: 200, right: 300 },
];

// The middles are 150 and 250, and one exactly at x doesn't count. At 251 the edge 300 is cut to
// 270, less the container's 100.
test.each([
  [0, 0, 0],
  [150, 0, 0],
  [151, 1, 100],
  [251, 2, 170],
])("a tab dropped at %i becomes number %i, with the line at %i", (x, index, line) => {
  expect(tabInsertIndex(x, boxes)).toBe(index);
  // The strip shows no more than 270 px of its tabs.
  expect(dropLineAt(x, boxes, { left: 100, right: 270 }, { left: 100 })).toBe(line);
});

test("an empty strip takes a tab at its beginning", () => {
  expect(dropLineAt(500, [], { left: 100, right: 270 }, { left: 90 })).toBe(10);
});
