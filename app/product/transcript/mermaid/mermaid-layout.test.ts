/*
 * Works through the layout with real numbers, in narrow, wide and full frames, and then the choice
 * between zooming, panning and scrolling.
 */
import { expect, test } from "vitest";
import { layoutMermaid, mermaidWheelAction } from "./mermaid-layout.ts";

const into = (width: number, height: number, containerWidth: number, more = {}) =>
  layoutMermaid({ width, height, containerWidth, containerHeight: 0, fit: false, full: false, ...more });

test("a diagram stays readable, and is whole where it has to be", () => {
  // Padding is 16 below 480 pixels, so 368 / 1600 = 0.23 is raised to 0.75. The drawing is then
  // 150 high, and 150 + 32 gives 182.
  expect(into(1_600, 200, 400)).toEqual({ scale: 0.75, x: 16, y: 16, frameHeight: 182 });
  expect(into(1_600, 200, 400, { fit: true }).scale).toBeCloseTo(368 / 1_600);
  // At 1.15 the picture is 46 by 23, so x is (800 - 46) / 2 = 377.
  const small = into(40, 20, 800);
  expect(small).toMatchObject({ scale: 1.15, frameHeight: 180, x: 377 });
  expect(small.y).toBeCloseTo(78.5);
  expect(into(400, 2_000, 800)).toMatchObject({ scale: 0.75, frameHeight: 540, y: 32 });
  expect(into(400, 2_000, 800, { full: true, containerHeight: 1_064 })).toMatchObject({ scale: 0.5, y: 32 });
});

test("the wheel scrolls the page, unless the person wants to zoom or move the diagram", () => {
  const keys = { ctrlKey: false, metaKey: false };
  expect([mermaidWheelAction(keys, false), mermaidWheelAction(keys, true)]).toEqual(["scroll", "pan"]);
  expect(mermaidWheelAction({ ...keys, metaKey: true }, true)).toBe("zoom");
});
