/*
 * Exercises the waiting helpers and the emitter at their edges: a signal aborted before or during
 * a wait, work that fails or never settles, and listeners that throw or are removed mid-round.
 */
import { expect, test } from "vitest";
import { Emitter } from "./emitter.ts";
import { inTime, sleep, unlessAborted } from "./waiting.ts";

const never = new Promise<never>(() => {});

test("a wait ends with its signal, also when that was stopped before", async () => {
  const stopped = AbortSignal.abort();
  // The delay is over eleven days, so only the aborted signal can end this wait in time.
  await sleep(1e9, stopped);
  expect(await unlessAborted(never, stopped, () => "stopped")).toBe("stopped");

  const stop = new AbortController();
  const waits = [sleep(1e9, stop.signal), unlessAborted(never, stop.signal, () => "stopped")];
  stop.abort();
  expect(await Promise.all(waits)).toEqual([undefined, "stopped"]);
});

test("work in time gives its own end, and late work what stands for it", async () => {
  expect(await inTime(Promise.resolve(1), 1e6, () => 2)).toBe(1);
  await expect(inTime(Promise.reject(new Error("broken")), 1e6, () => 2)).rejects.toThrow("broken");
  expect(await inTime(never, 1, () => 2)).toBe(2);
  const late = () => {
    throw new Error("late");
  };
  await expect(inTime(never, 1, late)).rejects.toThrow("late");
});

test("a listener that fails keeps nobody else from hearing", () => {
  const heard: unknown[] = [];
  const emitter = new Emitter<[number]>((error) => heard.push(error));
  emitter.on(() => {
    // This runs in both rounds, so removing a listener a second time must do no harm.
    removeLast();
    throw "broken";
  });
  const listener = (value: number) => void heard.push(value);
  const remove = emitter.on(listener);
  // The same function registered twice hears 1 twice; `remove` takes away a single registration,
  // so 2 is heard once.
  emitter.on(listener);
  const removeLast = emitter.on(() => heard.push("removed meanwhile"));
  emitter.tell(1);
  remove();
  emitter.tell(2);
  expect(heard).toEqual(["broken", 1, 1, "broken", 2]);
});
