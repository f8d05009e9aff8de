/*
 * Runs the hourly upkeep on fake timers and shifts the monotonic clock to imitate a laptop's
 * sleep.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Controller } from "../facade/controller.ts";
import { keepUpMcp } from "./mcp-upkeep.ts";

const HOUR = 3_600_000;

test("outside servers are asked an hour after another, but not as soon as a laptop wakes", async () => {
  vi.useFakeTimers();
  // Bound before the spy takes its place, or the mock would call itself.
  const now = performance.now.bind(performance);
  let asleepMs = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now() + asleepMs);
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.useRealTimers();
  });
  const refreshStaleCatalogs = vi.fn(async () => {});
  const admit = (work: () => Promise<void>) => work();
  keepUpMcp({ admit, mcp: { refreshStaleCatalogs }, registerCloser() {} } as unknown as Controller, () => {});
  await vi.advanceTimersByTimeAsync(HOUR - 1);
  expect(refreshStaleCatalogs).toHaveBeenCalledTimes(1);
  // Only the clock jumps and no timer fires, as in sleep. The hourly limit falls due one
  // millisecond later and must start a full hour anew.
  asleepMs = 8 * HOUR;
  await vi.advanceTimersByTimeAsync(1);
  expect(refreshStaleCatalogs).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(refreshStaleCatalogs).toHaveBeenCalledTimes(2);
});
