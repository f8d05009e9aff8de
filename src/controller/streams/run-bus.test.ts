/*
 * Runs the bus on a temporary database and checks how events are numbered, stored and followed,
 * how answers meet their waiters, and how a run ends. Each test starts from `busyRun`. Events go
 * in through `publish` or `relay` and come back through `read` or `subscribe`. A run's status
 * changes apart from that, through `runs`, and the bus does not hear of it by itself: it takes a
 * publish, a reader or `markComplete` to bring the end to light. Several tests step through that
 * gap, so the order of their calls matters.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { RunEvent, TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryRuns } from "#test/runs.ts";
import { createSqliteRunBus, type RunBus } from "./run-bus.ts";

// Only one test fakes timers, but this restores them even when it fails halfway.
afterEach(() => vi.useRealTimers());

const status = (label: string): TarnEvent => ({ kind: "status", data: { label } });
const output = (chunk: string): TarnEvent => ({ kind: "tool.output", data: { id: "call", stream: "stdout", chunk } });
const frame = (jpeg: string): TarnEvent => ({ kind: "tool.frame", data: { id: "call", jpeg } });
/**
 * Stored and numbered like other events, but left out of a reader's backlog unless asked for.
 */
const cancelCommand: TarnEvent = { kind: "browser.cancel", data: { token: "6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11" } };
const failure: TarnEvent = { kind: "error", data: { code: "CANCELLED", message: "Stopped." } };

const forever = new AbortController().signal;

async function busyRun() {
  const thread = await temporaryRuns();
  const run = thread.bring(thread.submit(), "running");
  return { ...thread, run, bus: createSqliteRunBus(thread.database) };
}

/** Reads a run to its end. */
async function readAll(events: AsyncIterable<RunEvent>): Promise<RunEvent[]> {
  const read = [];
  for await (const event of events) read.push(event);
  return read;
}

async function publishMany(bus: RunBus, runId: string, count: number): Promise<void> {
  for (let number = 1; number <= count; number++) await bus.publish(runId, status(`${number}`));
}

test("stored events count from 1, live ones repeat the latest number, and a repeated frame is stored once", async () => {
  const { runs, run, bus } = await busyRun();
  // Output is only for those who read now. It takes no number of its own and repeats the latest
  // stored one, here 0.
  expect(await bus.publish(run.id, output("a"))).toMatchObject({ seq: 0 });
  const first = await bus.publish(run.id, status("First"), "daemon:1:1");
  expect(first).toEqual({ ...status("First"), seq: 1, ts: expect.any(Number) });
  expect(await bus.publish(run.id, output("b"))).toMatchObject({ seq: 1 });
  // The source key is already stored, so the first event comes back and the new label is dropped.
  expect(await bus.publish(run.id, status("Again"), "daemon:1:1")).toEqual(first);
  expect(await bus.publish(run.id, status("Second"), "daemon:1:2")).toMatchObject({ seq: 2 });

  expect(bus.read(run.id).map(({ seq, event }) => [seq, event])).toEqual([
    [1, status("First")],
    [2, status("Second")],
  ]);
  // Despite its name, `nextSeq` is the number of the newest written event, not the one after it.
  expect([await bus.latestSeq(run.id), runs.get(run.id).nextSeq]).toEqual([2, 2]);
  await expect(bus.publish("unknown", status("Lost"))).rejects.toThrow("Run not found.");
});

test("pieces of text are read at once, and written with what comes next", async () => {
  const { bus, run, sqlite } = await busyRun();
  const written = () => sqlite.prepare("SELECT seq FROM run_events").all().length;
  const piece = (delta: string) => ({ kind: "message.part.delta", data: { partId: "p", delta } }) as const;
  const numbers = () => bus.read(run.id, 1).map(({ seq }) => seq);
  await bus.publish(run.id, status("Working"));
  // Pieces of text get their numbers at once, here 2 and 3, but stay in memory.
  for (const word of ["one", "two"]) await bus.relay(run.id, piece(word), word);
  // One row is on the disk, yet `read` appends the waiting pieces to its page and keeps to the
  // limit across both: a limit of 2 gives the status and the first piece.
  expect([written(), numbers(), bus.read(run.id, 0, 2).length, await bus.latestSeq(run.id)]).toEqual([1, [2, 3], 2, 3]);

  const fullDisk = () => {
    throw new Error("The disk is full.");
  };
  // The waiting list is cleared only after the transaction has succeeded, so a failure in `also`
  // loses no piece.
  expect(() => bus.writeWaiting(run.id, fullDisk)).toThrow("The disk is full.");
  expect([written(), numbers()]).toEqual([1, [2, 3]]);
  // An ordinary event first writes what waits, in the same transaction, so 2 and 3 reach the disk
  // before 4.
  expect(await bus.publish(run.id, status("Done"))).toMatchObject({ seq: 4 });
  expect([written(), numbers()]).toEqual([4, [2, 3, 4]]);
  // The piece is known by its row now, so telling it again gives the old number.
  expect(await bus.relay(run.id, piece("one"), "one")).toMatchObject({ seq: 2 });
});

test("a run that told its end takes no event, but still knows those that it has", async () => {
  const { runs, run, bus } = await busyRun();
  const stored = await bus.publish(run.id, failure, "daemon:1:1");
  const refused = `publish on completed run (queryId=${run.id}, kind=status)`;
  // The newest stored event is an error, which is enough to refuse another one without a source
  // key, although the run's row has not ended yet.
  await expect(bus.publish(run.id, status("Late"))).rejects.toThrow(refused);
  runs.transition(run.id, "cancelled");
  // The source key is looked up before the run's end is considered, so a repeated event still gets
  // its stored answer.
  expect(await bus.publish(run.id, failure, "daemon:1:1")).toEqual(stored);
  expect(bus.isComplete(run.id)).toBe(false);
  // This refusal finds the run ended in the database, and so marks it complete on the bus.
  await expect(bus.publish(run.id, status("Late"))).rejects.toThrow(refused);
  expect(bus.isComplete(run.id)).toBe(true);
  // Once the bus holds the run for complete, it refuses before any look at source keys, so even a
  // known key no longer helps.
  await expect(bus.publish(run.id, status("Late"), "daemon:1:1")).rejects.toThrow(refused);
  expect(await bus.latestSeq(run.id)).toBe(1);
});

test.each([0, 2])("a reader who knows more than was written hears how the run ended: %i events", async (written) => {
  const { runs, run, bus } = await busyRun();
  if (written > 0) await bus.publish(run.id, status("Working"));
  if (written > 0) await bus.publish(run.id, failure);
  runs.transition(run.id, "cancelled");
  // Position 40 lies beyond the newest event. With 2 stored, the reader is set back to 1 and gets
  // event 2, the end. With none, it is set back to 0 and finishes empty.
  expect((await readAll(bus.subscribe(run.id, 40, forever))).map(({ seq }) => seq)).toEqual(written > 0 ? [2] : []);
});

test("an ask that is stored parks its run", async () => {
  const { runs, run, bus } = await busyRun();
  const question = { token: "q", prompt: "Which?" };
  await bus.publish(run.id, { kind: "question.ask", data: question });
  expect(runs.pendingQuestion(run.id, "q")).toEqual(question);
});

test("a reader gets the whole backlog but void browser commands, then what comes, and ends with the run", async () => {
  const { runs, run, bus } = await busyRun();
  await publishMany(bus, run.id, 1_200);
  await bus.publish(run.id, cancelCommand);
  const events = bus.subscribe(run.id, 0, forever);
  // The body of `subscribe` runs only from the first `next`, so the backlog ends here, at 1,201.
  // The command with that number is skipped, while the same command published below, as 1,202, is
  // news and gets through.
  const read = [(await events.next()).value];
  const rest = readAll(events);
  const otherWork = vi.fn();
  // This runs only if the reader lets go of the event loop between its pages of 500.
  setImmediate(otherWork);
  await bus.publish(run.id, cancelCommand);
  await bus.publish(run.id, failure);
  runs.transition(run.id, "cancelled");
  await bus.markComplete(run.id);
  read.push(...(await rest));
  expect(otherWork).toHaveBeenCalled();
  const numbers = Array.from({ length: 1_203 }, (_, index) => index + 1);
  expect(read.map((event) => event?.seq)).toEqual(numbers.filter((number) => number !== 1_201));

  const whole = await readAll(bus.subscribe(run.id, 1_200, forever, { includeTransientBacklog: true }));
  expect(whole.map(({ kind }) => kind)).toEqual(["browser.cancel", "browser.cancel", "error"]);
});

test("a reader who is busy finds the newest live events, and of pictures only the last", async () => {
  const { run, bus } = await busyRun();
  const stop = new AbortController();
  const events = bus.subscribe(run.id, 0, stop.signal);
  await bus.publish(run.id, status("Working"));
  // This registers the reader and leaves it paused. Live events published before this call would
  // not reach it.
  await events.next();
  await bus.publish(run.id, output("lost"));
  // The first frame queues behind "lost", and each later one takes its place there, so ten frames
  // fill one slot.
  for (let number = 0; number < 10; number++) await bus.publish(run.id, frame(`${number}`));
  // With "lost" and the frame, 127 outputs make 129 live events, one over the limit of 128, so the
  // oldest, "lost", goes.
  for (let number = 1; number < 128; number++) await bus.publish(run.id, output(`${number}`));
  await bus.publish(run.id, status("Done"));

  const read: TarnEvent[] = [];
  for await (const event of events) {
    read.push(event);
    if (event.kind === "status") stop.abort();
  }
  const outputs = Array.from({ length: 127 }, (_, index) => output(`${index + 1}`));
  // Live events come before the stored status, because the reader empties its live queue before it
  // reads the next page.
  expect(read).toMatchObject([frame("9"), ...outputs, status("Done")]);
  expect((await events.next()).done).toBe(true);
});

test("a reader who waits ends with its signal", async () => {
  const { run, bus } = await busyRun();
  const stop = new AbortController();
  const rest = readAll(bus.subscribe(run.id, 0, stop.signal));
  await bus.publish(run.id, status("Working"));
  stop.abort();
  // Whether the reader gets to the event before the abort depends on the order of promise
  // callbacks, so both 0 and 1 are right.
  expect((await rest).length).toBeLessThanOrEqual(1);
  expect(await readAll(bus.subscribe(run.id, 0, stop.signal))).toEqual([]);
});

test("an answer finds the one who waits for it, whoever comes first", async () => {
  const { run, bus } = await busyRun();
  const answer = (text: string) => ({ decision: "answer", text }) as const;
  const soon = bus.waitForAnswer(run.id, "a", forever);
  await bus.answer(run.id, "a", answer("1"));
  expect(await soon).toEqual(answer("1"));

  // Nobody waits for the token now, so the answer is kept, and the next one under the same token
  // replaces it.
  await bus.answer(run.id, "a", answer("2"));
  await bus.answer(run.id, "a", answer("3"));
  expect(await bus.waitForAnswer(run.id, "a", forever)).toEqual(answer("3"));

  const impatient = new AbortController();
  const replaced = bus.waitForAnswer(run.id, "a", impatient.signal);
  // Takes the token over from the earlier waiter, which then can end only by its signal or fail
  // with it.
  const latest = bus.waitForAnswer(run.id, "a", forever);
  // A waiter that leaves removes the token only if it still holds it, so this abort must not
  // unseat `latest`.
  impatient.abort();
  await expect(replaced).rejects.toThrow("waitForAnswer aborted");
  await expect(bus.waitForAnswer(run.id, "a", impatient.signal)).rejects.toThrow("waitForAnswer aborted");
  await bus.answer(run.id, "a", answer("4"));
  expect(await latest).toEqual(answer("4"));

  const vain = bus.waitForAnswer(run.id, "a", forever);
  await bus.markComplete(run.id);
  await expect(vain).rejects.toThrow("run completed before answer arrived");
});

test.each([
  ["a mark", (bus: RunBus, runId: string) => bus.markComplete(runId)],
  ["a refused event", (bus: RunBus, runId: string) => bus.publish(runId, status("Late")).catch(() => {})],
  ["a reader", (bus: RunBus, runId: string) => readAll(bus.subscribe(runId, 0, forever))],
])("an end that %s brought to light is told to those who wait, and forgotten once nobody does", async (_by, notice) => {
  const { runs, run, bus } = await busyRun();
  // Eviction needs just these two. Faking `setImmediate` as well could stall a reader between
  // pages.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // The handler is attached at once, as the rejection comes before anything awaits this promise.
  const waiting = bus.waitForAnswer(run.id, "a", forever).catch((error: Error) => error.message);
  const reading = readAll(bus.subscribe(run.id, 0, forever));
  runs.transition(run.id, "done");
  await notice(bus, run.id);
  // The end was noticed already, so this returns early and starts no second eviction timer.
  await bus.markComplete(run.id);
  expect([await waiting, await reading]).toEqual(["run completed before answer arrived", []]);

  const stop = new AbortController();
  // Comes after the waiters were refused, so it is left waiting and keeps the run's state alive.
  const late = bus.waitForAnswer(run.id, "a", stop.signal).catch(() => {});
  // The eviction timer fires, finds somebody waiting and starts over for another minute.
  vi.advanceTimersByTime(60_000);
  expect(bus.isComplete(run.id)).toBe(true);
  stop.abort();
  await late;
  vi.advanceTimersByTime(60_000);
  // False here means that the state was dropped, not that the run goes on.
  expect(bus.isComplete(run.id)).toBe(false);
});

test("a prompt that returns to the queue keeps its transcript, also when a reader took it for finished", async () => {
  const { runs, run, submit, bring, bus } = await busyRun();
  // Without this the bus would go on refusing events for a prompt that it had marked complete.
  runs.onRequeued = (runId) => bus.reopen(runId);
  const [followed, replayed] = [submit({ queueIntent: "current_work" }), submit({ queueIntent: "current_work" })];
  const following = readAll(bus.subscribe(followed.id, 0, forever));
  for (const { id } of [followed, replayed]) runs.claimCurrentWork(run.id, id, false);
  // A claimed prompt counts as ended, so this reader finishes empty and marks it complete. Nothing
  // wakes the reader of `followed`, which waits on through the claim.
  expect(await readAll(bus.subscribe(replayed.id, 0, forever))).toEqual([]);
  runs.transition(run.id, "error", "Crashed.");
  runs.restoreUndeliveredPrompts(run.id);

  for (const prompt of [followed, replayed]) {
    bring(prompt, "running");
    // Nothing was stored before the prompt came back, so its numbers start at 1.
    expect(await bus.publish(prompt.id, status("Working"))).toMatchObject({ seq: 1 });
    runs.transition(prompt.id, "done");
    await bus.markComplete(prompt.id);
  }
  expect(await following).toMatchObject([status("Working")]);
  expect(await readAll(bus.subscribe(replayed.id, 0, forever))).toMatchObject([status("Working")]);
});

test("a run that ended without a word gets its last event once", async () => {
  const { runs, run, bus } = await busyRun();
  await bus.publish(run.id, status("Working"));
  runs.transition(run.id, "error", "Crashed.");
  expect(() => bus.ensureTerminalEvent(run.id, status("Over"))).toThrow("Only a done or error event can end a run.");
  expect(() => bus.ensureTerminalEvent("unknown", failure)).toThrow("Run not found.");
  // Unlike `publish`, this writes to a run that has ended. The second call finds an error as the
  // newest event and adds nothing.
  expect([bus.ensureTerminalEvent(run.id, failure), bus.ensureTerminalEvent(run.id, failure)]).toEqual([true, false]);
  expect(await readAll(bus.subscribe(run.id, 1, forever))).toMatchObject([{ ...failure, seq: 2 }]);
});
