/*
 * Plays the run queue against a scripted bridge under fake timers, so that every read can be
 * counted and dated. Ticks come from an emitter in place of the thread directory, and answers are
 * swapped between steps. The queue lives in an effect scope of its own, which a test can stop as a
 * component would on leaving.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import type { RunQueueStatus } from "#ipc/run-queue.ts";
import type { ActivityTick } from "#ipc/streams.ts";
import { Emitter } from "#shared/emitter.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createRunQueue, useRunQueue } from "./run-queue.ts";

/**
 * Pads a small number to the form of a UUID. In `status`, run 1 belongs to thread 101, so the two
 * ids can't be mistaken for each other.
 */
const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;
const status = (...waiting: number[]): RunQueueStatus => ({
  active: [],
  waiting: waiting.map((n) => ({ id: id(n), threadId: id(100 + n), label: "Run", title: `Thread ${n}` })),
});

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function open(answers: Parameters<typeof scriptedBridge>[0]) {
  const bridge = scriptedBridge(answers);
  const scope = effectScope();
  const ticks = new Emitter<[ActivityTick]>();
  const queue = scope.run(() => useRunQueue(createRunQueue(bridge), { changes: (listener) => ticks.on(listener) }))!;
  const tick = (kind: ActivityTick["kind"]) => ticks.tell({ at: 0, kind });
  return { bridge, scope, queue, ticks, tick };
}

test("the queue is read again when threads change, and is left alone while nothing happens", async () => {
  const { bridge, scope, queue, ticks, tick } = open({ "runQueue.status": () => status(1) });
  const reads = () => bridge.requests("runQueue.status").length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(queue.status.value).toEqual(status(1));
  // A minute without ticks brings no read beyond the first, so nothing polls.
  expect(reads()).toBe(1);

  bridge.answers["runQueue.status"] = () => status(1, 2);
  tick("activity");
  // The activity tick is ignored. The first change starts the wait of 250 ms and the other four
  // fall into it, which makes one read.
  for (let change = 0; change < 5; change++) tick("change");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(queue.status.value).toEqual(status(1, 2));
  expect(reads()).toBe(2);

  tick("change");
  // Stops within those 250 ms: the read that was due must not happen, and the listener must be
  // gone.
  scope.stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads()).toBe(2);
  expect(ticks.size).toBe(0);
});

test("a question that fails leaves the last answer standing, and is asked again", async () => {
  const { bridge, queue, tick } = open({ "runQueue.status": () => status(1) });
  await vi.advanceTimersByTimeAsync(0);
  bridge.answers["runQueue.status"] = () => fail("unavailable", "The controller restarts.");
  tick("change");
  // The read at 250 ms fails and the next is due at 1,250, so at 1,000 the old answer still
  // stands. The second advance passes that point.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(queue.status.value).toEqual(status(1));
  bridge.answers["runQueue.status"] = () => status(2);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(queue.status.value).toEqual(status(2));
});

test("a cancelled run leaves at once, whatever an earlier question answers late", async () => {
  const late = Promise.withResolvers<RunQueueStatus>();
  // The first question hangs. Cancelling asks a second one, and once that is answered the first is
  // out of date, so its late answer with run 1 is dropped.
  const { bridge, queue } = open({ "runQueue.status": () => late.promise, "runs.cancel": () => ({ ok: true }) });
  await vi.advanceTimersByTimeAsync(0);
  bridge.answers["runQueue.status"] = () => status(2);
  const cancelled = queue.cancel(id(1));
  expect([...queue.cancelling.value]).toEqual([id(1)]);
  await cancelled;
  late.resolve(status(1, 2));
  await vi.advanceTimersByTimeAsync(0);
  expect(queue.status.value).toEqual(status(2));
  expect(queue.cancelling.value.size).toBe(0);
});

test("a cancel that fails says why until the next one starts", async () => {
  const { bridge, queue } = open({
    "runQueue.status": () => status(1),
    "runs.cancel": () => fail("failed", "The run has ended."),
  });
  await queue.cancel(id(1));
  expect(queue.cancelError.value).toBe("The run has ended.");
  // A refusal without a reason gets the general sentence, while the failure before it brought its
  // own.
  bridge.answers["runs.cancel"] = () => ({ ok: false });
  const next = queue.cancel(id(1));
  expect(queue.cancelError.value).toBe("");
  await next;
  expect(queue.cancelError.value).toBe("Could not cancel this run.");
});
