/*
 * Runs the watchdog on fake time to check why a turn ends, when it ends and how often it was
 * extended, then how it follows a parent's abort signal.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSubagentWatchdog, oneShotWatchdog, type WatchdogOptions } from "./watchdog.ts";

const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** How a turn ends that shows a sign of life at this interval, and after how many minutes. */
function endOf(everyMs: number, options: WatchdogOptions = {}) {
  const log = vi.fn();
  const watchdog = createSubagentWatchdog({ log, ...options });
  const active = setInterval(watchdog.bump, everyMs);
  // Two hours outlast the latest end expected below, 60 minutes.
  vi.advanceTimersByTime(120 * MINUTE);
  clearInterval(active);
  expect(watchdog.signal.aborted).toBe(true);
  return [watchdog.reason(), watchdog.detail()!.elapsedMs / MINUTE, log.mock.calls.length];
}

test.each<[string, number, WatchdogOptions, unknown[]]>([
  ["falls silent", 4 * MINUTE, {}, ["silence", 3, 0]],
  ["is active seldom", 2.55 * MINUTE, {}, ["wall-clock", 15, 0]],
  ["stays active", MINUTE, {}, ["wall-clock-hard", 30, 8]],
  ["stays active under a cap below its budget", MINUTE, { hardCapMs: MINUTE }, ["wall-clock-hard", 15, 0]],
  ["stays active within a long budget", MINUTE, { maxWallMs: 50 * MINUTE }, ["wall-clock-hard", 60, 5]],
])("a sub-agent that %s", (_, everyMs, options, end) => {
  expect(endOf(everyMs, options)).toEqual(end);
});

test("a watchdog ends with its parent, unless the turn ended before", () => {
  const parent = new AbortController();
  const limits = { silenceMs: MINUTE, maxWallMs: MINUTE };
  const [running, stopped] = [1, 2].map(() => oneShotWatchdog({ signal: parent.signal, limits }));
  stopped!.stop();
  parent.abort();
  vi.advanceTimersByTime(MINUTE);
  const late = oneShotWatchdog({ signal: parent.signal, limits });
  expect([running, stopped, late].map((watchdog) => watchdog!.reason())).toEqual(["parent", undefined, "parent"]);
  // No timer may be left, whichever way the watchdog ended.
  expect(vi.getTimerCount()).toBe(0);
});
