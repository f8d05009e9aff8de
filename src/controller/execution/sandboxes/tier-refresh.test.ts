/*
 * Runs the refresh on fake timers, with a Map for settings and a scripted build, and counts the
 * builds of each project. The expected counts follow from a look every minute, images that stay
 * fresh for two hours, retries that wait five minutes and then twice as long each time, and ten
 * minutes between old images.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TierRefresh } from "./tier-refresh.ts";

const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function withProjects(build: (projectId: string) => Promise<boolean>) {
  const stored = new Map<string, unknown>();
  const settings = {
    get: (key: string) => stored.get(key),
    set: (key: string, value: unknown) => stored.set(key, value),
  };
  const dockerRuns = vi.fn(async () => true);
  // The order matters: each pass comes to good before bad.
  const options = { projects: () => ["good", "bad"], settings, dockerRuns, build: vi.fn(build), log: vi.fn() };
  const refresh = new TierRefresh(options);
  const builds = (id: string) => options.build.mock.calls.filter(([built]) => built === id).length;
  return { ...options, builds, refresh, stored };
}

test("a project is refreshed every two hours, and less and less often while that fails", async () => {
  const { builds, log, refresh, stored } = withProjects(async (id) => {
    if (id === "good") return true;
    throw new Error("No disk.");
  });
  const settingOfGood = "sandbox-tiers.source-refresh.v1:good";
  // The clock went back since.
  stored.set(settingOfGood, Date.now() + 60 * MINUTE);
  refresh.start(45_000);
  // Does nothing, since a first look is already set. Otherwise good would be built before the 44
  // seconds are over.
  refresh.start();
  await vi.advanceTimersByTimeAsync(44_000);
  expect(builds("good")).toBe(0);
  await vi.advanceTimersByTimeAsync(1_000);
  // The stored time lies an hour ahead, so its age is negative and does not count as fresh.
  expect([builds("good"), builds("bad")]).toEqual([1, 1]);
  expect(stored.get(settingOfGood)).toBe(Date.now());
  expect(log).toHaveBeenCalledWith("Could not refresh the project sandbox bases.", expect.any(Error));
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(builds("bad")).toBe(1);
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect([builds("good"), builds("bad")]).toEqual([1, 2]);
  // Makes two hours since the first look. By then bad was built at minutes 0, 5, 15, 35 and 75,
  // and its next turn would be at 155.
  await vi.advanceTimersByTimeAsync(114 * MINUTE);
  // After 5, 10, 20 and 40 minutes.
  expect([builds("good"), builds("bad")]).toEqual([2, 5]);
  refresh.close();
  expect(vi.getTimerCount()).toBe(0);
});

test("a refresh waits for Docker, and does not count as failed meanwhile", async () => {
  const { builds, dockerRuns, refresh } = withProjects(async () => dockerRuns());
  dockerRuns.mockResolvedValue(false);
  refresh.start();
  await vi.advanceTimersByTimeAsync(100 * MINUTE);
  expect(builds("good")).toBe(0);
  // It ends once more in the middle of a build.
  dockerRuns.mockResolvedValueOnce(true);
  await vi.advanceTimersByTimeAsync(MINUTE);
  dockerRuns.mockResolvedValue(true);
  await vi.advanceTimersByTimeAsync(MINUTE);
  // In the first minute good began and failed as Docker ended, and bad was not begun. Had that
  // counted as a failure, good would now wait five minutes and stay at 1.
  expect([builds("good"), builds("bad")]).toEqual([2, 1]);
  refresh.close();
});

test("images that all became old are refreshed one after another, with time between", async () => {
  const { builds, refresh, stored } = withProjects(async () => true);
  for (const id of ["good", "bad"]) stored.set(`sandbox-tiers.source-refresh.v1:${id}`, Date.now() - 8 * 60 * MINUTE);
  refresh.start();
  // good takes the first turn at minute 0, so bad may follow at minute 10 at the earliest.
  await vi.advanceTimersByTimeAsync(9 * MINUTE);
  expect([builds("good"), builds("bad")]).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect([builds("good"), builds("bad")]).toEqual([1, 1]);
  refresh.close();
});

test("one pass runs at a time, and ends with the close", async () => {
  const building = Promise.withResolvers<boolean>();
  const { builds, refresh } = withProjects(() => building.promise);
  const pass = refresh.tick();
  expect(refresh.tick()).toBe(pass);
  // The build of good may still end, but the pass stops before bad.
  refresh.close();
  building.resolve(true);
  await pass;
  await refresh.tick();
  expect([builds("good"), builds("bad")]).toEqual([1, 0]);
});
