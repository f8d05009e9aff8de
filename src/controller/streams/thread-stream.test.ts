/*
 * Tests streamThreadRuns with hand-made buses and wake-ups, so that failures, waiting and order
 * can be brought about at will. The generator starts nothing until its first item is asked for,
 * and it stays open after its runs are done, so the first two tests end it through their abort
 * signal.
 */
import { expect, test } from "vitest";
import type { ThreadStreamItem } from "#ipc/streams.ts";
import type { RunEvent } from "#shared/events/tarn-event.ts";
import { streamThreadRuns } from "./thread-stream.ts";

const event = (seq: number): RunEvent => ({ kind: "status", data: { label: `${seq}` }, seq, ts: 0 });
/**
 * A kind that is not stored, so its number must not move the reader's position.
 */
const live = (seq: number): RunEvent => ({ kind: "tool.frame", data: { id: "call", jpeg: "" }, seq, ts: 0 });

/**
 * Wake-ups that never come, from a source that stays open until the signal fires. The signal must
 * not have fired before the first pull, or this would wait for good.
 */
async function* never(signal: AbortSignal): AsyncGenerator<unknown> {
  await new Promise<void>((resolve) => signal.addEventListener("abort", () => resolve()));
  yield* [];
}

test("a run whose reading failed is taken up again after the last stored event that was read", async () => {
  const stop = new AbortController();
  const wakeUp = Promise.withResolvers<void>();
  const items = streamThreadRuns({
    bus: {
      // The first reading starts from 0, yields 1 and the live 900, then fails. The second must
      // start from 1 and so yields 2; had the live event counted, it would start from 900.
      async *subscribe(_runId, fromSeq) {
        yield event(fromSeq + 1);
        yield live(900);
        if (fromSeq === 0) throw new Error("The disk failed.");
      },
    },
    wakeUps: (async function* () {
      await wakeUp.promise;
      yield null;
      yield* never(stop.signal);
    })(),
    listLiveRuns: () => ["r"],
    cursors: new Map(),
    signal: stop.signal,
  });
  const read: ThreadStreamItem[] = [];
  for await (const item of items) {
    read.push(item);
    // The wake-up comes only after the failure, when the run is free to be taken up again.
    if (item.type === "failed") wakeUp.resolve();
    if (item.type === "done") stop.abort();
  }
  expect(read).toMatchObject([
    { type: "open", fromSeq: 0 },
    { type: "event", seq: 1 },
    { type: "event", seq: 900 },
    { type: "failed", message: "The disk failed." },
    { type: "open", fromSeq: 1 },
    { type: "event", seq: 2 },
    { type: "event", seq: 900 },
    { type: "done" },
  ]);
});

test("runs wait for a reader who does not read, keep their order, and are let go with it", async () => {
  const stop = new AbortController();
  let made = 0;
  let ended = 0;
  const items = streamThreadRuns({
    bus: {
      async *subscribe(_runId, _fromSeq, signal) {
        for (let seq = 1; !signal.aborted; seq++) {
          made += 1;
          yield event(seq);
        }
        // Reached only if the loop is pulled once more after the signal fired; each of the three
        // runs must get here.
        ended += 1;
      },
    },
    wakeUps: never(stop.signal),
    listLiveRuns: () => ["a", "b", "c"],
    cursors: new Map(),
    signal: stop.signal,
    maxBuffered: 8,
  });
  const first = await items.next();
  expect(first.value).toMatchObject({ type: "open", runId: "a" });
  // Gives the runs time to fill the buffer, until each is stuck waiting for room.
  await new Promise(setImmediate);
  // One item was read, eight are buffered, and one of each run waits for room. Three of them only open a run.
  expect(made).toBe(1 + 8 + 3 - 3);

  const order = [];
  for (let count = 0; count < 30; count++) order.push((await items.next()).value?.runId);
  // Once the start has evened out, the last six items must be the three runs in some order and
  // then the same order again, so no run overtakes another.
  expect(order.slice(-6).join("")).toMatch(/^(abc|acb|bac|bca|cab|cba)\1$/);
  stop.abort();
  await new Promise(setImmediate);
  expect([await items.next(), ended]).toEqual([{ done: true, value: undefined }, 3]);
});

test("a stream that can't tell any more which runs are live fails", async () => {
  const items = streamThreadRuns({
    bus: { subscribe: () => expect.unreachable() },
    wakeUps: (async function* () {
      yield null;
    })(),
    listLiveRuns: (() => {
      // The first call is the listing at the start, which finds nothing. The second comes from the
      // wake-up, and its failure must reach the reader instead of being lost in the background.
      let calls = 0;
      return () => {
        if (calls++ > 0) throw new Error("The disk failed.");
        return [];
      };
    })(),
    cursors: new Map(),
    signal: new AbortController().signal,
  });
  await expect(items.next()).rejects.toThrow("The disk failed.");
});
