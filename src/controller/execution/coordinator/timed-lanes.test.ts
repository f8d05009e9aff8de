/*
 * Checks on a fake clock that `TimedLanes` counts only working time against the limit, keeps to
 * its number of lanes, and turns lateness, a stop and a failure alike into null.
 */
import { afterEach, expect, test, vi } from "vitest";
import { sleep } from "#shared/waiting.ts";
import { TimedLanes } from "./timed-lanes.ts";

afterEach(() => {
  vi.useRealTimers();
});

test("waiting behind others takes nothing of the time that a reading has", async () => {
  vi.useFakeTimers();
  const lanes = new TimedLanes({ lanes: 2, limitMs: 10 });
  const stop = new AbortController();
  let atOnce = 0;
  let most = 0;
  const read = (ms: number) =>
    lanes.run(async (signal) => {
      most = Math.max(most, ++atOnce);
      await sleep(ms, signal);
      // Counted down before the throw, so that a reading which was cut off no longer counts as
      // running.
      atOnce--;
      signal.throwIfAborted();
      return ms;
    }, stop.signal);
  // Two lanes: the 99 starts at 6 ms and is cut off at 16. The last reading starts at 18, past the
  // limit of 10 since it was asked for, and still succeeds.
  const readings = Promise.all([6, 6, 99, 6, 6, 6, 6].map(read));
  await vi.advanceTimersByTimeAsync(100);
  expect(await readings).toEqual([6, 6, null, 6, 6, 6, 6]);
  expect(most).toBe(2);

  const stopped = [99, 99, 99].map(read);
  // Two of these are at work and the third still waits for a lane; the stop ends both kinds.
  stop.abort();
  expect(await Promise.all(stopped)).toEqual([null, null, null]);
  const failed = lanes.run(() => Promise.reject(new Error("Gone.")), new AbortController().signal);
  expect(await failed).toBeNull();
});
