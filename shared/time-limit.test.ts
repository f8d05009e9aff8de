/*
 * Checks that time limits leave out sleep yet still end when timers are merely late. Fake timers
 * drive the steps, while `asleepMs` pushes the clock ahead of them, which is how the limit notices
 * a sleep.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TimeLimit, timeLimit } from "./time-limit.ts";

const MINUTE = 60_000;

let asleepMs: number;

beforeEach(() => {
  vi.useFakeTimers();
  // Bound before the spy replaces it, as the mock would otherwise call itself.
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + asleepMs);
  asleepMs = 0;
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** The clock goes on, and no timer is heard until the machine wakes. */
function sleepFor(ms: number) {
  // The clock must jump first, so that the pending timer finds itself late when it runs.
  asleepMs += ms;
  vi.runOnlyPendingTimers();
}

test.each([1_000, 30_000, 5 * MINUTE, 15 * MINUTE])("a limit of %s ms counts no time asleep", (ms) => {
  const onOver = vi.fn();
  const onWake = vi.fn();
  new TimeLimit(ms, onOver, onWake);
  const signal = timeLimit(ms);
  vi.advanceTimersByTime(ms - 1);
  // Each sleep begins the last step anew, so one more step, of a minute at most, ends the limit.
  for (const asleep of [20 * MINUTE, 16 * MINUTE, 8 * 60 * MINUTE]) sleepFor(asleep);
  expect([onOver.mock.calls.length, onWake.mock.calls.length, signal.aborted]).toEqual([0, 3, false]);
  vi.advanceTimersByTime(Math.min(ms, MINUTE));
  expect([onOver.mock.calls.length, signal.aborted]).toEqual([1, true]);
  expect(signal.reason).toMatchObject({ name: "TimeoutError" });
  expect(vi.getTimerCount()).toBe(0);
});

test("a limit ends although all its timers are late, as in a page that nobody sees", () => {
  const onOver = vi.fn();
  new TimeLimit(30_000, onOver);
  // The steps are 10 seconds long. The first, 30 seconds late, passes for a sleep and is repeated;
  // after that, lateness up to a minute is accepted, so the next three count and the fourth call
  // ends the limit.
  for (let step = 0; step < 3; step++) sleepFor(30_000);
  expect(onOver).not.toHaveBeenCalled();
  sleepFor(30_000);
  expect(onOver).toHaveBeenCalledOnce();
});

// A limit has at least three steps, so a sleep as long as the whole limit can't use it up.
test.each([10_000, 60_000])("a limit of %s ms is not over after a sleep of the same length", (ms) => {
  const onOver = vi.fn();
  new TimeLimit(ms, onOver);
  asleepMs += ms;
  vi.advanceTimersByTime(ms / 3);
  expect(onOver).not.toHaveBeenCalled();
});

test("no time is over at once, and an endless one never", () => {
  expect([timeLimit(0).aborted, timeLimit(Number.POSITIVE_INFINITY).aborted]).toEqual([true, false]);
  // Neither extreme may start a timer.
  expect(vi.getTimerCount()).toBe(0);
});

test("a limit that begins anew has its whole time, and one that was stopped never ends", () => {
  const onOver = vi.fn();
  const limit = new TimeLimit(3 * MINUTE, onOver);
  vi.advanceTimersByTime(3 * MINUTE - 1);
  // One millisecond was left here; the restart gives back all three minutes.
  limit.restart();
  vi.advanceTimersByTime(3 * MINUTE - 1);
  expect(onOver).not.toHaveBeenCalled();
  limit.stop();
  vi.advanceTimersByTime(10 * MINUTE);
  expect(onOver).not.toHaveBeenCalled();
});
