/*
 * Tests createStreamProducer together with a run store, a run bus and serveStream, reading each
 * stream from the far end of a channel as a window would. streamedThread sets these up on a
 * temporary database and gives the tests means to publish events, end runs and open streams. A
 * thread's stream looks for live runs when it opens and at each change tick of its thread, so
 * tests that bring up a run later must call activity.change after it. Messages pile up per stream
 * until a test reads them off.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import type { StreamMessage, StreamSpec, ThreadStreamItem } from "#ipc/streams.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { EPHEMERAL_EVENT_KINDS } from "#shared/events/tarn-event.ts";
import { WakeUp } from "#shared/wake-up.ts";
import { temporaryRuns } from "#test/runs.ts";
import { createChannel } from "../../platform/loopback/ports.ts";
import { ActivityHub } from "./activity-hub.ts";
import { createSqliteRunBus } from "./run-bus.ts";
import { serveStream } from "./stream-host.ts";
import { createStreamProducer } from "./stream-producer.ts";

/**
 * Stored by the bus, so each one gets the next number of its run.
 */
const status = (label: string): TarnEvent => ({ kind: "status", data: { label } });
/**
 * Passed on live but not stored. It bears the number of the newest stored event: sent after event
 * 1, it also arrives as 1.
 */
const output: TarnEvent = { kind: "tool.output", data: { id: "call", stream: "stdout", chunk: "…" } };
const stopped: TarnEvent = { kind: "error", data: { code: "CANCELLED", message: "Stopped." } };

type FollowedSpec = Exclude<StreamSpec, { kind: "terminal" }>;

/** A thread whose runs can be followed as windows do. */
async function streamedThread() {
  const thread = await temporaryRuns();
  const { runs, sqlite, threadId } = thread;
  const bus = createSqliteRunBus(thread.database);
  const activity = new ActivityHub();
  const produce = createStreamProducer({
    bus,
    activity,
    runs: {
      // Asks the table itself, so a thread without runs exists too.
      threadExists: (id) => sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(id) !== undefined,
      runsForThread: (id) => runs.listAllForThread(id),
      run: (id) => runs.find(id),
    },
  });

  return {
    ...thread,
    bus,
    activity,
    // Publishes one after the other, so on a fresh run each label equals the event's number.
    async publishMany(runId: string, count: number) {
      for (let number = 1; number <= count; number++) await bus.publish(runId, status(`${number}`));
    },
    // Ends a run in the order its followers rely on: the last event is published before the bus
    // marks the run complete, so they get it before their subscription ends. The tick comes last,
    // when the run no longer counts as live.
    async end(runId: string) {
      await bus.publish(runId, stopped);
      runs.transition(runId, "cancelled");
      await bus.markComplete(runId);
      activity.change(threadId, runId);
    },
    open(spec: FollowedSpec) {
      const [port, readerPort] = createChannel();
      const messages: StreamMessage[] = [];
      // Woken by each message, so that read can sleep until enough of them are there.
      const news = new WakeUp();
      readerPort.onMessage((message) => {
        messages.push(message as StreamMessage);
        news.wake();
      });
      readerPort.start();
      port.start();
      const over = serveStream(port, spec, produce);
      // A thread's stream does not end with its runs, so the reader has to go for the producer to
      // stop.
      onTestFinished(() => readerPort.close());
      return {
        over,
        unread: messages,
        close: () => readerPort.close(),
        // Takes the oldest messages off the list, waiting until there are enough, so successive
        // reads carry on where the last one stopped. Items come unwrapped; an end or an error
        // comes as the whole message. Asking for more than will ever come hangs the test.
        async read(count: number) {
          while (messages.length < count) await news.next;
          return messages.splice(0, count).map((message) => (message.type === "item" ? message.payload : message));
        },
      };
    },
  };
}

test("a thread's stream takes up each run that comes to life, and outlives them", async () => {
  const { threadId, newThread, activity, bus, submit, bring, open, end } = await streamedThread();
  const stream = open({ kind: "thread", threadId, cursors: [] });
  for (const label of ["First", "Second"]) {
    const { id: runId } = bring(submit(), "running");
    // A tick of another thread, which must not disturb this stream.
    activity.change(newThread());
    await bus.publish(runId, status(label));
    // Only now does the open stream learn of the run. The event published before is not lost,
    // since the run is read from its start.
    activity.change(threadId, runId);
    expect(await stream.read(2)).toEqual([
      { type: "open", runId, fromSeq: 0 },
      { type: "event", runId, seq: 1, event: status(label) },
    ]);
    // Expected below with number 1, like the status before it, while the stored error after it
    // gets 2.
    await bus.publish(runId, output);
    await end(runId);
    expect(await stream.read(3)).toEqual([
      { type: "event", runId, seq: 1, event: output },
      { type: "event", runId, seq: 2, event: stopped },
      { type: "done", runId },
    ]);
  }
});

test("a reader who comes back gets the rest of the thread's runs that it knows", async () => {
  const { threadId, newThread, submit, bring, open, publishMany, end } = await streamedThread();
  const [{ id: runId }, { id: unread }] = [bring(submit(), "running"), bring(submit(), "running")];
  // With the error that end adds, the run has 52 stored events. A reader who has 40 of them is
  // owed 41 to 52, which is 12 events, or 14 items with the opening and the done.
  await publishMany(runId, 51);
  for (const id of [runId, unread]) await end(id);
  // The run with a null cursor has ended and so is not live either; nothing of it is sent.
  const cursors = [
    { runId: unread, fromSeq: null },
    { runId, fromSeq: 40 },
  ];
  // The same cursors under another thread must yield nothing, as the runs do not belong to it.
  const elsewhere = open({ kind: "thread", threadId: newThread(), cursors });
  const items = await open({ kind: "thread", threadId, cursors }).read(14);
  expect(items[0]).toEqual({ type: "open", runId, fromSeq: 40 });
  expect(items.slice(1, -1).map((item) => (item as { seq: number }).seq)).toEqual(
    Array.from({ length: 12 }, (_, index) => 41 + index),
  );
  expect(items.at(-1)).toEqual({ type: "done", runId });
  expect(elsewhere.unread).toEqual([]);
});

// Each connection reads at most 600 items, the first of which opens the run, so 1,801 events take
// at least four connections. Whatever was sent but not read is dropped with the connection and
// must come again from the cursor.
test("a slow reader who loses its stream again and again gets every stored event once", async () => {
  const { threadId, submit, bring, bus, open, publishMany, end } = await streamedThread();
  const { id: runId } = bring(submit(), "running");
  await publishMany(runId, 1_800);

  const stored: number[] = [];
  let live = 0;
  let isDone = false;
  for (let connection = 1; !isDone; connection++) {
    // Resumes after the last stored event. Taking a live event's number instead would skip all
    // that lies between it and the reader.
    const stream = open({ kind: "thread", threadId, cursors: [{ runId, fromSeq: stored.at(-1) ?? 0 }] });
    for (let items = 0; items < 600 && !isDone; items++) {
      const [item] = (await stream.read(1)) as [ThreadStreamItem];
      if (item.type === "event" && EPHEMERAL_EVENT_KINDS.has(item.event.kind)) live += 1;
      else if (item.type === "event") stored.push(item.seq);
      isDone = item.type === "done";
      // Its number is that of the newest stored event, far ahead of the reader.
      if (items % 50 === 0) await bus.publish(runId, output).catch(() => {});
    }
    stream.close();
    // From the third connection on the run is no longer at work, and is followed for its cursor
    // alone.
    if (connection === 2) await end(runId);
  }
  // Without any live event among the others the test would prove nothing about their numbers.
  expect(live).toBeGreaterThan(0);
  expect(stored).toEqual(Array.from({ length: 1_801 }, (_, index) => index + 1));
});

test("a replay plays one run to its end, and does not number what is never stored", async () => {
  const { submit, bring, bus, open, end } = await streamedThread();
  const { id: runId } = bring(submit(), "running");
  await bus.publish(runId, status("Working"));
  const stream = open({ kind: "replay", runId });
  expect(await stream.read(1)).toEqual([{ event: status("Working"), seq: 1 }]);
  await bus.publish(runId, output);
  expect(await stream.read(1)).toEqual([{ event: output, seq: null }]);
  await end(runId);
  expect(await stream.read(2)).toEqual([{ event: stopped, seq: 2 }, { type: "end" }]);
  // The serving side finishes by itself once the run is complete, without the reader closing.
  await stream.over;
});

test("ticks reach those who follow their thread, and those who follow all", async () => {
  const { threadId, newThread, activity, open } = await streamedThread();
  const [thread, all] = [open({ kind: "threadActivity", threadId }), open({ kind: "directory" })];
  // Lets both producers get going before the first tick is published.
  await new Promise(setImmediate);
  activity.publish({ kind: "activity", at: 1, label: "Preparing the sandbox image: starting" });
  activity.publish({ kind: "change", at: 2, threadId: newThread() });
  activity.publish({ kind: "change", at: 3, threadId });
  // The first tick names no thread and the second another one, so the third is the first to arrive
  // here.
  expect(await thread.read(1)).toEqual([{ kind: "change", at: 3, threadId }]);
  expect((await all.read(3)).map((tick) => (tick as { at: number }).at)).toEqual([1, 2, 3]);
});

// The expected message doubles as the test's name. The ids are random, so nothing is stored under
// them, and the error must be the very first message.
test.each<[string, FollowedSpec]>([
  ["Thread not found.", { kind: "thread", threadId: randomUUID(), cursors: [] }],
  ["Thread not found.", { kind: "threadActivity", threadId: randomUUID() }],
  ["Run not found.", { kind: "replay", runId: randomUUID() }],
])("%s", async (message, spec) => {
  const { open } = await streamedThread();
  expect(await open(spec).read(1)).toEqual([{ type: "error", kind: "not-found", message }]);
});
