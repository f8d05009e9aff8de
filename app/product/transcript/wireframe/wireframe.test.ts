/*
 * Tests how markup is posted to a wireframe's frame while it streams, and how a chosen width is
 * clamped and labelled. Fake timers drive the posting interval, so no test waits for real time.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { nextTick, ref } from "vue";
import { createWireframeStreamPoster } from "./wireframe-stream.ts";
import { clampWireframeWidth, wireframeWidthLabel } from "./wireframe-width.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a frame gets a growing wireframe at intervals, and the whole of it at once", async () => {
  const html = ref("a");
  const streaming = ref(true);
  const posts: [string, boolean][] = [];
  const poster = createWireframeStreamPoster({
    getHtml: () => html.value,
    getStreaming: () => streaming.value,
    post: (...post) => posts.push(post),
  });
  const write = async (text: string) => {
    html.value = text;
    await nextTick();
  };
  // Nothing is posted before the frame is ready; marking it ready then sends the current markup at
  // once.
  await write("ab");
  expect(posts).toEqual([]);
  poster.markReady();
  // The three writes share one timer, which reads the markup when it fires, so only "abcde" is
  // posted.
  for (const text of ["abc", "abcd", "abcde"]) await write(text);
  expect(posts).toEqual([["ab", false]]);
  vi.advanceTimersByTime(160);
  expect(posts).toEqual([
    ["ab", false],
    ["abcde", false],
  ]);
  // Both refs change within one tick, so the watcher runs once and posts once, without waiting for
  // the interval.
  streaming.value = false;
  await write("whole");
  expect(posts.at(-1)).toEqual(["whole", true]);
  vi.advanceTimersByTime(1_000);
  expect(posts).toHaveLength(3);
  poster.dispose();
});

// The minimum of 240 wins even over a space of 100, and a space of 900.9 is rounded down so that
// the frame fits.
test.each([
  [239.6, 900, 240, "240px"],
  [768.2, 900, 768, "Tablet · 768px"],
  [1_280, 900.9, 900, "900px"],
  [500, 100, 240, "240px"],
])("a width of %d in %d is %d", (width, available, clamped, label) => {
  expect(clampWireframeWidth(width, available)).toBe(clamped);
  expect(wireframeWidthLabel(clamped)).toBe(label);
});
