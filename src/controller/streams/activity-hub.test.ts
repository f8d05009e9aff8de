/*
 * Checks which ticks reach a hub's readers and what ends a subscription. Usually a test publishes,
 * closes the subscription and only then drains it with `readToEnd`: a closed subscription still
 * hands out what it has queued, while an open one would keep the loop waiting.
 */
import { expect, test } from "vitest";
import type { ActivityTick } from "#ipc/streams.ts";
import type { ActivitySubscription } from "./activity-hub.ts";
import { ActivityHub } from "./activity-hub.ts";

const forever = new AbortController().signal;

async function readToEnd(ticks: ActivitySubscription): Promise<ActivityTick[]> {
  const read = [];
  for await (const tick of ticks) read.push(tick);
  return read;
}

test("a reader gets the ticks that it asked for, from its coming to its going", async () => {
  const hub = new ActivityHub();
  hub.change("t");
  const changes = hub.subscribe(({ kind }) => kind === "change", forever);
  // Of the ticks sent while the reader is there, the filter lets this one and the one with `at: 1`
  // through, and drops the activity between them.
  hub.change("t", "r");
  hub.activity("t", "r", "Reading");
  hub.publish({ kind: "change", at: 1 });
  expect(hub.listenerCount).toBe(1);
  changes.close();
  changes.close();
  hub.change("t");
  expect(hub.listenerCount).toBe(0);
  expect(await readToEnd(changes)).toEqual([
    { at: expect.any(Number), kind: "change", threadId: "t", runId: "r" },
    { at: 1, kind: "change" },
  ]);
});

test("a reader who was away finds the newest 256 ticks", async () => {
  const hub = new ActivityHub();
  const ticks = hub.subscribe(() => true, forever);
  // The queue holds 256, so the 300 ticks push out the first 44, and 45 to 300 remain.
  for (let at = 1; at <= 300; at++) hub.publish({ kind: "change", at });
  ticks.close();
  const read = await readToEnd(ticks);
  expect(read.map(({ at }) => at)).toEqual(Array.from({ length: 256 }, (_, index) => 45 + index));
});

test("a subscription ends with its signal, even one that fired before, and with its reader", async () => {
  const hub = new ActivityHub();
  const stop = new AbortController();
  const reading = readToEnd(hub.subscribe(() => true, stop.signal));
  hub.change("t");
  await Promise.resolve();
  stop.abort();
  expect(await reading).toHaveLength(1);
  // An abort listener added now would not be called, so `subscribe` has to close the subscription
  // itself.
  expect(await readToEnd(hub.subscribe(() => true, stop.signal))).toEqual([]);

  const ticks = hub.subscribe(() => true, forever);
  hub.change("t");
  // Leaving the loop runs the iterator's `finally`, which closes the subscription.
  for await (const _ of ticks) break;
  expect(hub.listenerCount).toBe(0);
});

test("a filter that fails keeps the tick from nobody else", async () => {
  const hub = new ActivityHub();
  hub.subscribe(() => {
    throw new Error("Broken.");
  }, forever);
  const ticks = hub.subscribe(() => true, forever);
  hub.change("t");
  ticks.close();
  expect(await readToEnd(ticks)).toHaveLength(1);
});

test("whoever comes to a thread later hears what holds its run, until there is other news of that run", async () => {
  const hub = new ActivityHub();
  const heard = async () => {
    const ticks = hub.subscribe(() => true, forever);
    // Closing at once leaves only what `subscribe` itself offered: the holds.
    ticks.close();
    return (await readToEnd(ticks)).map(({ label }) => label);
  };
  hub.hold("t", "r", "Waits for Docker");
  expect(await heard()).toEqual(["Waits for Docker"]);
  // A tick that names the run without `holds` deletes its hold.
  hub.change("t", "r");
  expect(await heard()).toEqual([]);
});
