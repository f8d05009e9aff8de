/*
 * Runs `loadPart` on a fake clock, so that its growing waits, 400 and 800 ms after the first two
 * failures, pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { isLost, loadPart } from "./load-part.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a part is asked for again until it comes, but not for ever", async () => {
  const lost = new TypeError("Failed to fetch dynamically imported module");
  const load = vi
    .fn(async () => "part")
    .mockRejectedValueOnce(lost)
    .mockRejectedValueOnce(lost);
  const loaded = loadPart(load);
  await vi.runAllTimersAsync();
  expect(await loaded).toBe("part");

  // The expectation is attached before the clock runs, or the promise would reject while nothing
  // handles it.
  const outcome = expect(loadPart(() => Promise.reject(lost))).rejects.toBe(lost);
  await vi.runAllTimersAsync();
  await outcome;
});

test("what fails by itself is told at once", async () => {
  const load = vi.fn(() => Promise.reject(new Error("Unknown shape")));
  // No timer is advanced here: a second attempt would leave this waiting.
  await expect(loadPart(load, { mayPass: isLost })).rejects.toThrow("Unknown shape");
  expect(load).toHaveBeenCalledOnce();
});
