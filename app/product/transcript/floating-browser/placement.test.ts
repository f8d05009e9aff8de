/*
 * Checks the geometry of the floating window with numbers worked out for one room: where it opens,
 * how it yields to less room, and how far its corners go.
 */
import { expect, test } from "vitest";
import { heldBox, resizedBox, startBox } from "./placement.ts";

const room = { width: 1_200, height: 800, left: 0, right: 300, bottom: 0 };

test("the window opens beside the end of the talk and comes back when the room gets less", () => {
  const box = startBox(room);
  // x is 1200 - 300 - 544 - 16 = 340, and y is 800 - 360 - 112 = 328.
  expect(box).toEqual({ x: 340, y: 328, width: 544, height: 360 });
  expect(heldBox(box, { ...room, right: 500 })).toMatchObject({ x: 148, width: 544 });
  // In a room smaller than the least size, that size and the margin of 8 win, and the window
  // sticks out.
  expect(heldBox(box, { ...room, width: 200, height: 100, right: 0 })).toEqual({ x: 8, y: 8, width: 320, height: 192 });
});

test("a corner moves as far as the room goes, and the opposite one stays", () => {
  const box = startBox(room);
  // The right edge stays at 340 + 544 = 884, so the width ends at 884 - 8 = 876.
  expect(resizedBox(box, "sw", { dx: -5_000, dy: 10 }, room)).toEqual({ x: 8, y: 328, width: 876, height: 370 });
  expect(resizedBox(box, "se", { dx: -5_000, dy: -5_000 }, room)).toEqual({ x: 340, y: 328, width: 320, height: 192 });
  // The bottom edge stays at 328 + 360 = 688, so the height ends at 688 - 8 = 680. The width ends
  // at 892 - 340 = 552.
  expect(resizedBox(box, "ne", { dx: 5_000, dy: -5_000 }, room)).toEqual({ x: 340, y: 8, width: 552, height: 680 });
});
