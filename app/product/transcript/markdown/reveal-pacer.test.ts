/*
 * Drives the pacer with made-up times instead of real frames, through regular lumps, the end of a
 * stream and a long pause.
 */
import { expect, test } from "vitest";
import { createRevealPacer } from "./reveal-pacer.ts";

const FRAME = 16;

test("a text that comes in lumps is shown in even steps", () => {
  const pacer = createRevealPacer();
  const shown: number[] = [];
  for (let now = 0; now <= 3_000; now += FRAME) {
    // True for one frame in 25, so 100 characters arrive every 400 ms.
    if (now % 400 < FRAME) pacer.receive(pacer.received + 100, now);
    shown.push(pacer.advance(now, false));
  }
  // Leaves out the first 960 ms, in which the pacer still learns the gap.
  const steps = shown.map((length, index) => length - (shown[index - 1] ?? 0)).slice(60);
  expect(Math.min(...steps)).toBeGreaterThanOrEqual(0);
  // The average is 4 characters a frame.
  expect(Math.max(...steps)).toBeLessThan(12);
  expect(steps.filter((step) => step === 0).length).toBeLessThan(steps.length / 10);
});

test("what is left at the end of a stream is there within a moment, and all of it after a pause of the page", () => {
  const pacer = createRevealPacer();
  pacer.receive(100, 0);
  pacer.receive(10_000, 50);
  pacer.advance(50, false);
  let now = 50;
  while (pacer.advance(now, true) < 10_000) now += FRAME;
  expect(now).toBeLessThan(400);

  pacer.receive(20_000, now);
  // The last frame's time was cleared once everything was shown; without this call the pause would
  // count as a step of 0.
  pacer.advance(now, false);
  expect(pacer.advance(now + 5_000, false)).toBe(20_000);
});
