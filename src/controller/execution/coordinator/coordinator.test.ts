/*
 * Exercises the cancelling of runs and the quit of the coordinator at awkward moments: before the
 * engine starts, while a run pauses, just after an answer, and when the store fails. The tests
 * hold a run at a chosen point, act on it, and then compare how it ended with an expected triple.
 * Many also submit a second run to the same thread, which shows whether the thread goes on after a
 * cancel and stays still after a quit.
 */
import { expect, test, vi } from "vitest";
import { isAlive } from "#test/is-alive.ts";
import type { Script } from "#test/run-side.ts";
import type { TemporaryRunSide } from "#test/temporary-run-side.ts";
import { asks, atWork, endOf, paused, temporaryRunSide, working, worksOn, yes } from "#test/temporary-run-side.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { CoordinatorOptions } from "./services.ts";
import { LocalWorkQueue } from "./work-queue.ts";

/**
 * Holds the status, the error message and a last detail. In the cases here that detail is the
 * error code of a failed run, the closing text of a finished one, or the kind of the last event
 * while a run still counts as running.
 */
type End = ReturnType<typeof endOf>;
type Act = (side: TemporaryRunSide, run: Run) => Promise<unknown>;

const answerPaused: Act = async (side, run) => {
  await paused(side, run);
  await side.coordinator.answer(run.id, yes);
};

/** A model check that waits at its given call until it is let go. */
function heldGate(call: number) {
  // The check is made for each start of an engine, so call 1 is the first start and call 2 the one
  // after an answer. Calls other than the given one pass at once.
  const { promise, resolve } = Promise.withResolvers<void>();
  const isReached = vi.fn();
  let calls = 0;
  const gate: CoordinatorOptions["gate"] = async () => {
    if (++calls === call) {
      isReached();
      await promise;
    }
    return { ok: true, provider: "ollama", option: { modelId: "scripted" }, runtime: {} };
  };
  return { gate, release: resolve, reached: () => vi.waitFor(() => expect(isReached).toHaveBeenCalled()) };
}

const BEFORE_START: End = ["cancelled", "Stopped before it started.", "CANCELLED"];

test.each<[string, number, Script, Act | null]>([
  ["is made ready", 1, worksOn, null],
  ["is about to go on after a question", 2, asks, answerPaused],
])("a run that is cancelled while it %s gets no engine", async (_, call, script, act) => {
  const { gate, release, reached } = heldGate(call);
  const side = await temporaryRunSide({ gate });
  const run = side.startThread(...script);
  const next = side.submit(run.threadId, [{ done: "Next." }]);
  side.coordinator.kick(run.threadId);
  await act?.(side, run);
  await reached();
  // Returns although the model check is still held, so a cancel does not depend on the preparation
  // coming to an end.
  await side.coordinator.cancel(run.id);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(BEFORE_START));
  // The generation counts the engines started: 0 when the first was prevented, 1 when the second
  // was.
  expect(side.runs.get(run.id).engineGeneration).toBe(call - 1);
  release();
  // The late result of the check must not revive the cancelled run, and the next one gets its
  // turn.
  await vi.waitFor(() => expect(side.runs.get(next.id).status).toBe("done"));
});

test("a run that is cancelled at the moment in which it pauses does not stay", async () => {
  // The run does not exist yet when the side is built, so the hook starts out empty and is filled
  // in below.
  let stop = async () => {};
  const side = await temporaryRunSide({ releaseThreadMcp: () => stop() });
  const run = side.startThread(...asks);
  // Called as the run lets go of its tools in order to pause, which places the cancel inside that
  // short moment.
  stop = async () => void (await side.coordinator.cancel(run.id));
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["cancelled", "Stopped.", "CANCELLED"]));
});

test("a run at work that nobody asked to stop tells why it was", async () => {
  const side = await temporaryRunSide();
  const run = side.startThread(...worksOn);
  side.coordinator.kick(run.threadId);
  await atWork(side, run);
  await side.coordinator.cancel(run.id, "All is spent.");
  await vi.waitFor(() => expect(endOf(side, run).slice(0, 2)).toEqual(["cancelled", "All is spent."]));
});

test("a run that waits is cancelled at once, and one that has ended stays as it is", async () => {
  const workQueue = new LocalWorkQueue();
  // Nothing is admitted while the queue is paused, so the kicked run waits without an engine.
  workQueue.pause();
  const promptWithdrawn = vi.fn();
  const side = await temporaryRunSide({ workQueue, promptWithdrawn });
  const run = side.startThread(...worksOn);
  const queued = side.submit(run.threadId, ...worksOn);
  const last = side.submit(run.threadId, [{ done: "Last." }]);
  side.coordinator.kick(run.threadId);
  for (const { id } of [queued, run]) await side.coordinator.cancel(id);
  expect(endOf(side, run)).toEqual(BEFORE_START);
  // This run was behind the other in its thread and had not been taken up, hence a message
  // different from that of the kicked run.
  expect(endOf(side, queued)).toEqual(["cancelled", "Cancelled before it started.", "CANCELLED"]);
  // Both prompts are reported as withdrawn, in the order of the cancels.
  expect(promptWithdrawn.mock.calls).toEqual([[queued.id], [run.id]]);
  workQueue.resume();
  await vi.waitFor(() => expect(side.runs.get(last.id).status).toBe("done"));
  // Cancelling a run that is already done succeeds and changes nothing.
  expect(await side.coordinator.cancel(last.id)).toEqual({ ok: true });
  expect(endOf(side, last)).toEqual(["done", null, "Last."]);
});

const QUIT: End = ["error", "Tarnwick quit before this run finished.", "LOCAL_INTERRUPTED"];

test.each<[string, Script, typeof atWork | typeof paused, End]>([
  ["at work", worksOn, atWork, QUIT],
  ["that does not stop", [[{ ignoreStop: true }, working, { hang: true }]], atWork, QUIT],
  ["that waits for an answer", asks, paused, ["running", null, "question.ask"]],
])("a quit ends the engine of a run %s, and starts no other", async (_, script, reached, end) => {
  const side = await temporaryRunSide({ quitDrainMs: 100 });
  const run = side.startThread(...script);
  const next = side.submit(run.threadId, [{ done: "Next." }]);
  side.coordinator.kick(run.threadId);
  await reached(side, run);
  // Noted before the close, so that the process itself can be checked afterwards.
  const pid = side.engine.pid(run.id)!;
  await side.coordinator.close();
  expect(endOf(side, run)).toEqual(end);
  // The next run is still queued, so the end of the first did not start it during the quit.
  expect([isAlive(pid), side.runs.get(next.id).status]).toEqual([false, "queued"]);
});

test.each<[string, number, Script, Act | null, End]>([
  ["is made ready", 1, worksOn, null, ["error", "Tarnwick quit before this run started.", "LOCAL_INTERRUPTED"]],
  ["is about to go on", 2, asks, answerPaused, ["running", null, "question.answered"]],
])("a quit while a run %s loses no answer", async (_, call, script, act, end) => {
  const { gate, release, reached } = heldGate(call);
  const side = await temporaryRunSide({ gate, quitDrainMs: 10 });
  const run = side.startThread(...script);
  side.coordinator.kick(run.threadId);
  await act?.(side, run);
  await reached();
  // The check is still held here, so the close can return only by giving up its wait after 10
  // milliseconds.
  await side.coordinator.close();
  expect(endOf(side, run)).toEqual(end);
  // Lets the held check finish, so that no promise is left pending.
  release();
});

test("a quit ends engines also when the database can no longer be read", async () => {
  const side = await temporaryRunSide({ quitDrainMs: 10 });
  const run = side.startThread(...worksOn);
  side.coordinator.kick(run.threadId);
  await atWork(side, run);
  // Broken after the run is at work, so that the start succeeds and the failure falls on the quit
  // alone.
  for (const read of ["find", "suspendCheckpoint"] as const)
    vi.spyOn(side.runs, read).mockImplementation(() => {
      throw new Error("disk I/O error");
    });
  await side.coordinator.close();
  // Asks the engine host and not the store, whose reads fail by now.
  expect(side.engine.isRunning(run.id)).toBe(false);
});
