/*
 * Runs stale-data retries, the page's summary of them and the release of a hidden page on fake
 * time. The first test takes one source through failure, fallback, retries and recovery, counting
 * loads to see which timers fired. The second gives the summary hand-made sources. Effect scopes
 * take the place of a component, and stopping one ends what was set up in it.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import { type StaleSource, useStaleDataRetry } from "./stale-data-retry.ts";
import { staleThreadData } from "./stale-thread-data.ts";
import { useVisibilityGrace } from "./visibility-grace.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // The retry timer reads `document.hidden` when it fires, so this has to exist before a retry is
  // due.
  vi.stubGlobal("document", { hidden: false });
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

/** Data that loads unless the test says that it is away. */
function source() {
  const state = { away: false, loads: 0 };
  const onRecovered = vi.fn();
  const load = (): Promise<string> =>
    data.run("key", async () => {
      state.loads++;
      if (state.away) throw new Error("Away.");
      return `value ${state.loads}`;
    });
  const scope = effectScope();
  const data: ReturnType<typeof useStaleDataRetry<string>> = scope.run(() =>
    useStaleDataRetry<string>({ belongs: () => true, retry: load, onRecovered }),
  )!;
  return { state, load, data, onRecovered, leave: () => scope.stop() };
}

test("what is on screen stays while it cannot be loaded, and is tried on while somebody looks", async () => {
  const { state, load, data, onRecovered, leave } = source();
  state.away = true;
  // No good value exists yet to fall back on, so the error is thrown and no retry is scheduled.
  await expect(load()).rejects.toThrow("Away.");
  expect(data.staleError.value).toBeNull();
  state.away = false;
  await load();

  state.away = true;
  expect(await load()).toBe("value 2");
  expect(data.staleError.value).toMatchObject({ message: "Away." });
  vi.stubGlobal("document", { hidden: true });
  // While hidden, the timer sets itself again every second without using up a retry.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(state.loads).toBe(3);
  vi.stubGlobal("document", { hidden: false });
  // Ten retries wait 1, 2, 5 and 10 seconds, then 30 six times: 198 seconds in all. With the three
  // loads before, that makes 13.
  await vi.advanceTimersByTimeAsync(600_000);
  expect([state.loads, data.retryExhausted.value]).toEqual([13, true]);

  state.away = false;
  await data.retryNow();
  expect([data.staleError.value, data.retryExhausted.value]).toEqual([null, false]);
  expect(onRecovered).toHaveBeenCalledOnce();
  leave();
});

test("the page tells of all its data at once", async () => {
  const stale = (age: number | null, exhausted: boolean, error: unknown = new Error("Away.")): StaleSource => ({
    staleError: ref(error),
    lastUpdatedAt: ref(age),
    retrying: ref(false),
    retryExhausted: ref(exhausted),
    retryNow: vi.fn(() => Promise.reject(new Error("Still away."))),
  });
  const told = (sources: StaleSource[]) => {
    const { staleThreadError, threadRetryGaveUp, threadUpdatedAt } = staleThreadData(sources);
    return [staleThreadError.value, threadRetryGaveUp.value, threadUpdatedAt.value];
  };
  const fresh = stale(1, false, null);
  // `every` holds for an empty list, so giving up reads true when nothing is stale.
  expect(told([fresh])).toEqual([false, true, null]);
  expect(told([fresh, stale(7, true), stale(5, true), stale(null, true)])).toEqual([true, true, 5]);
  expect(told([stale(7, true), stale(5, false)])).toEqual([true, false, 5]);

  const old = stale(5, true);
  // `retryNow` rejects here, which `Promise.allSettled` absorbs.
  await staleThreadData([fresh, old]).retryStaleThreadData();
  expect([fresh.retryNow, old.retryNow].map((retry) => vi.mocked(retry).mock.calls.length)).toEqual([0, 1]);
});

test("a page that is out of sight for ten seconds gives up what it holds", async () => {
  const visible = ref(true);
  const [reopen, release] = [vi.fn(), vi.fn()];
  const scope = effectScope();
  scope.run(() => useVisibilityGrace({ visible, reopen, release }));
  visible.value = false;
  await vi.advanceTimersByTimeAsync(9_999);
  visible.value = true;
  // A countdown that had outlived the return would have run out by now.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(release).not.toHaveBeenCalled();
  visible.value = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(release).toHaveBeenCalledOnce();
  visible.value = true;
  expect(reopen).toHaveBeenCalledTimes(2);
  scope.stop();
});
