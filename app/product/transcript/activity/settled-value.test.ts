/*
 * Drives a settled value along one timeline of fake timers, with 100 ms to settle and 1,000 ms to
 * hold, and reads what is shown after each step.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { useSettledValue } from "./settled-value.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test("shows no value for less time than it takes to read, and nothing in between while something better waits", async () => {
  const source = ref("reading a");
  const shown = effectScope().run(() =>
    useSettledValue(() => source.value, {
      settleMs: 100,
      holdMs: 1_000,
      key: (value) => value.split(" ")[0],
      transient: (value) => value === "working",
      immediate: (value) => value === "failed",
    }),
  )!;
  // The watcher runs in Vue's queue, so the tick must pass before the clock moves, or no timer
  // would be set yet.
  const after = async (value: string, ms: number) => {
    source.value = value;
    await nextTick();
    vi.advanceTimersByTime(ms);
    return shown.value;
  };
  expect(await after("reading b", 0)).toBe("reading b");
  expect(await after("testing", 500)).toBe("reading b");
  expect(await after("working", 499)).toBe("reading b");
  // The timer set by "testing" is not restarted by "working", which is transient and lets
  // "testing" go first.
  expect(await after("working", 1)).toBe("testing");
  expect(await after("working", 1_000)).toBe("working");
  expect(await after("failed", 0)).toBe("failed");
});
