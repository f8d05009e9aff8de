/*
 * Checks the transform arithmetic with numbers small enough to follow by hand, against a frame of
 * 400 by 300.
 */
import { expect, test } from "vitest";
import { clampTransform, FITTED, gripOf, pinched, wheelFactor, zoomedAbout } from "./pan-zoom-math.ts";

const frame = { width: 400, height: 300 };

test("a turn of the wheel zooms by its length, up to a limit", () => {
  // Three lines count as 48 pixels, which gives exp(-0.48); the 9,000 pixels below are cut to 50
  // first.
  expect(wheelFactor({ deltaY: 3, deltaMode: 1 })).toBeCloseTo(Math.exp(-0.48));
  expect(wheelFactor({ deltaY: 9_000, deltaMode: 0 })).toBeCloseTo(Math.exp(-0.5));
});

test("what is pointed at stays under the pointer", () => {
  const once = zoomedAbout(FITTED, 2, { x: 100, y: 50 });
  expect(once).toEqual({ x: -100, y: -50, scale: 2 });
  expect(zoomedAbout(once, 100, { x: 0, y: 0 }).scale).toBe(8);
  const apart = gripOf([
    { x: 100, y: 0 },
    { x: 200, y: 0 },
  ]);
  // The distance doubles from 100 to 200, so zooming about x 150 gives -150; the middle then moved
  // by 10, hence -140.
  const moved = { middle: { x: 160, y: 10 }, distance: 200 };
  expect(pinched(FITTED, apart, moved)).toEqual({ x: -140, y: 10, scale: 2 });
});

test("a picture leaves no gap beside it, and one that is smaller than the frame stays in the middle", () => {
  // The picture fits at half its size and fills the frame, so x may run from -400 to 0 and y from
  // -300 to 0.
  expect(clampTransform({ x: 50, y: -900, scale: 2 }, frame, { width: 800, height: 600 })).toEqual({
    x: 0,
    y: -300,
    scale: 2,
  });
  // 400 by 100 in the middle of the frame, and 800 by 200 when it is twice as large.
  expect(clampTransform({ x: 0, y: 0, scale: 2 }, frame, { width: 800, height: 200 })).toEqual({
    x: 0,
    y: -150,
    scale: 2,
  });
});
