/*
 * Drives followChanges through one sequence of steps with fake timers and checks when it reads.
 * Each step goes on from the state that the one before left behind, so their order matters.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { nextTick, ref } from "vue";
import { followChanges } from "./follow-changes.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a tool reads when it comes into view, when something changed, and now and then, but never out of sight", async () => {
  const refresh = vi.fn(async (_isLook: boolean) => {});
  const [watched, version, isWorking] = [ref(true), ref(0), ref(false)];
  // Returns the isLook flag of each read within the given time: false for a read that was due,
  // true for a mere look. A second is enough to outlast the least rest of 300 ms.
  const looks = async (change: () => void, ms: number) => {
    refresh.mockClear();
    change();
    await nextTick();
    await vi.advanceTimersByTimeAsync(ms);
    return refresh.mock.calls.map(([isLook]) => isLook);
  };
  const follower = followChanges({ refresh, version, watched, isWorking });
  expect(await looks(() => {}, 1_000)).toEqual([false]);
  expect(await looks(() => version.value++, 1_000)).toEqual([false]);
  expect(await looks(() => {}, 10_000)).toEqual([true]);
  expect(await looks(() => (watched.value = false), 60_000)).toEqual([]);
  expect(await looks(() => (watched.value = true), 1_000)).toEqual([true]);
  follower.stop();
});
