/*
 * Drives stages, which are runs inserted under a finished parent, with a scripted engine over
 * temporary stores. A typical test inserts a stage, starts it with the steps its agent takes,
 * pumps it, which stores the engine's events and gives back the outcome, and then finishes it with
 * a status. The checks read the stored run, its events and the work queue. To make something fail,
 * a test mocks one method for a call or two and leaves the rest real.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { runPayloadSchema } from "#lib/agent-engines/run-payload.ts";
import { DISK_FULL_HOLDS_RUN } from "#shared/disk-full.ts";
import { temporaryRuns } from "#test/runs.ts";
import type { EngineStep } from "#test/scripted-engine.ts";
import { scriptedEngines } from "#test/scripted-engine.ts";
import { stageEngineFor } from "#test/stage-engine.ts";
import { working } from "#test/temporary-run-side.ts";
import type { Run } from "../storage/runs/run.ts";
import { ActivityHub } from "../streams/activity-hub.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import type { ReadyModel } from "./coordinator/services.ts";
import { LocalWorkQueue, WorkQueueStopped } from "./coordinator/work-queue.ts";
import type { StageEngineOptions } from "./stage-engine.ts";

const gate: ReadyModel = { ok: true, provider: "codex", option: { modelId: "gpt-5.5" }, runtime: {} };
const engineId = "codex:gpt-5.5";

/** A stage engine whose agents do what their steps say, and stages under a run that is done. */
async function stages(more: Partial<StageEngineOptions> = {}) {
  const { host: engine } = await scriptedEngines();
  const stores = await temporaryRuns();
  const { database, runs, submit, bring, threadId } = stores;
  const bus = createSqliteRunBus(database);
  const log = vi.fn();
  const workQueue = new LocalWorkQueue();
  // Later spreads win: next over more, and more over the shared parts. A test can thus build a
  // second stage engine over the same stores, but with its own bus and queue.
  const build = (next: Partial<StageEngineOptions> = {}) =>
    stageEngineFor({ ...stores, bus, engine, log, workQueue, ...more, ...next });
  const parent = bring(submit(), "done");
  // Only inserts the row; nothing runs before start. Each call takes a fresh id, so a test can
  // have several stages under the one parent.
  const stage = (status: "preparing" | "running" = "preparing") => {
    const task = { id: randomUUID(), prompt: "Check", engineId, model: "gpt-5.5" };
    return runs.insertStage({ ...task, threadId, parentRunId: parent.id, botSlug: "commit", status });
  };
  const stageEngine = build();
  // The steps travel inside the payload to the scripted engine. The cast lets this short payload
  // pass where a full one is expected.
  const start = (run: Run, steps: EngineStep[]) =>
    stageEngine.start(run, { payload: { engineId, steps } as never, gate });
  const events = (run: Run) => bus.read(run.id).map(({ event }) => event);
  return { ...stores, bus, engine, log, workQueue, stageEngine, build, stage, start, events };
}

/**
 * Gives the whole text of a part, while delta adds to it. Both fall back to part a, so a plain
 * delta continues a plain part.
 */
const part = (text: string, partId = "a") => ({
  write: { kind: "message.part", data: { partId, type: "text", text } },
});
const delta = (text: string, partId = "a") => ({
  write: { kind: "message.part.delta", data: { partId, delta: text } },
});

test("a stage gives its answer, has one engine and ends once", async () => {
  const { engine, events, runs, stage, stageEngine, start, workQueue } = await stages();
  const run = stage();
  await start(run, [working, part("One"), part("Two", "b"), delta(" more"), delta("?", "c"), { done: "Three" }]);
  // The stage has started already, so a second start is refused, and the queue still lists it just
  // once.
  await expect(start(run, [])).rejects.toThrow("This check changed before it could start.");
  expect(workQueue.status().active).toMatchObject([{ id: run.id, label: "check" }]);

  const outcome = await stageEngine.pump(run);
  // Part a is One with its delta, part b is Two, and a line break joins them. The delta for c has
  // no part to continue and is left out, and so is the Three of the end, since there were parts.
  expect(outcome).toMatchObject({ text: "One more\nTwo", terminal: { kind: "done" }, timedOut: false });
  // The pump hands the end back as terminal and does not store it. That is left to finish.
  expect(events(run).map(({ kind }) => kind)).not.toContain("done");
  const acknowledge = vi.spyOn(engine, "ack");
  // The second call comes too late: the run stays done, and no further end is stored.
  for (const status of ["done", "error"] as const) await stageEngine.finish(run.id, status, outcome.terminal);
  // Waits because the acknowledgement may come after finish has resolved.
  await vi.waitFor(() => expect(acknowledge).toHaveResolved());
  expect(events(run).filter(({ kind }) => kind === "done")).toHaveLength(1);
  expect(runs.get(run.id)).toMatchObject({ status: "done" });
  expect(workQueue.status().active).toEqual([]);
});

test("what cannot be stored for a while is stored once, and an end too", async () => {
  const activity = new ActivityHub();
  const told = vi.spyOn(activity, "hold");
  const { bus, events, runs, stage, stageEngine, start } = await stages({ activity });
  const run = stage();
  // Two rejections in a row, so the first event needs more than one retry.
  vi.spyOn(bus, "publish").mockRejectedValueOnce(new Error("Busy.")).mockRejectedValueOnce(new Error("Busy."));
  await start(run, [working, part("Text"), { write: { kind: "nonsense" } }, { fail: "No." }]);
  const { terminal } = await stageEngine.pump(run);
  // Each event is there once in spite of the failed tries. The one of an unknown kind is dropped
  // without ending the pump, and the error waits for finish.
  expect(events(run).map(({ kind }) => kind)).toEqual(["status", "message.part"]);
  // Fails once in the way SQLite reports a full disk, whose result code is 13. The next transition
  // is real again.
  vi.spyOn(runs, "transition").mockImplementationOnce(() => {
    throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
  });
  await stageEngine.finish(run.id, "error", terminal);
  // The thread is told why its run is held, and finish still goes on to store the end.
  expect(told).toHaveBeenLastCalledWith(run.threadId, run.id, DISK_FULL_HOLDS_RUN);
  expect(runs.get(run.id)).toMatchObject({ status: "error", errorMessage: "No." });
  expect(events(run).map(({ kind }) => kind)).toEqual(["status", "message.part", "error"]);
});

test("a stage without an engine ends well with a word, and a stopped one without", async () => {
  const { events, runs, stage, stageEngine } = await stages();
  const [clean, stopped] = [stage(), stage("running")];
  // The word becomes the label of a status event. Without a terminal, no done event is stored
  // beside it.
  await stageEngine.finish(clean.id, "done", null, "committed");
  await stageEngine.finish(stopped.id, "cancelled", null);
  expect([clean, stopped].map(({ id }) => runs.get(id).status)).toEqual(["done", "cancelled"]);
  expect(events(clean)).toEqual([{ kind: "status", data: { label: "committed" } }]);
  expect(events(stopped)).toEqual([]);
});

test("an engine whose stage failed beside it does not go on", async () => {
  const { engine, runs, stage, stageEngine, start } = await stages();
  const run = stage();
  vi.spyOn(runs, "transition").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  await expect(start(run, [working, { hang: true }])).rejects.toThrow("The disk is full.");
  // The start was rejected, but its engine is already at work. Whoever catches such an error still
  // has to call finish, which stops the engine.
  expect(engine.isRunning(run.id)).toBe(true);
  await stageEngine.finish(run.id, "error", { code: "LOCAL_RUN_FAILED", message: "The disk is full." });
  expect([engine.isRunning(run.id), runs.get(run.id).status]).toEqual([false, "error"]);
});

test("what agents keep of a stage goes with it, also when its engine was killed", async () => {
  const removeSessions = vi.fn(async () => {});
  const { engine, stage, stageEngine, start } = await stages({ removeSessions });
  const run = stage();
  await start(run, [working, { hang: true }]);
  engine.kill(run.id);
  // Even a killed engine gives the pump a terminal to end with, so the stage can be finished in
  // the usual way.
  const { terminal } = await stageEngine.pump(run);
  await stageEngine.finish(run.id, "error", terminal);
  expect(removeSessions).toHaveBeenCalledExactlyOnceWith(run.id);
});

test("a stage that takes too long is stopped and read to its end; its questions are answered", async () => {
  const onAsk = vi.fn(async () => {});
  const { engine, events, stage, stageEngine, start } = await stages({ onAsk });
  const run = stage();
  await start(run, [{ write: { kind: "question.ask", data: { token: "q", prompt: "Why?" } } }, { hang: true }]);
  // Waits until the question is written, one event and so a tail of 1. The short time limit is
  // given only to the pump that follows.
  await vi.waitFor(async () => expect((await engine.read(run.id, 1, 0)).tail).toBe(1));
  const outcome = await stageEngine.pump(run, { timeoutMs: 300 });
  // The terminal reads like that of a cancelled run; timedOut is what tells that the time ran out.
  expect(outcome).toMatchObject({ timedOut: true, terminal: { data: { code: "CANCELLED" } } });
  expect(onAsk).toHaveBeenCalledWith(run.id, expect.objectContaining({ kind: "question.ask" }));
  // The question went to onAsk and is not stored among the stage's events.
  expect(events(run)).toEqual([]);
});

test("only what is admitted starts", async () => {
  const beforeStart = vi.fn();
  const { stage, stageEngine, start, workQueue } = await stages({ beforeStart });
  workQueue.pause();
  const [now, waiting, refused] = [stage(), stage(), stage()];
  // While the queue is paused, a reservation that may not wait fails at once. The next one may
  // wait, and stays open until it is cancelled.
  await expect(stageEngine.reserve(now, { wait: false })).rejects.toThrow("Local work is not being admitted right now");
  const reservation = stageEngine.reserve(waiting);
  await stageEngine.cancelEngine(waiting.id);
  await expect(reservation).rejects.toBeInstanceOf(WorkQueueStopped);
  workQueue.resume();
  // The queue admits work again, so now it is beforeStart that refuses.
  beforeStart.mockRejectedValueOnce(new Error("The budget is spent."));
  await expect(start(refused, [])).rejects.toThrow("The budget is spent.");
  // Neither the cancelled reservation nor the refused start may keep its place, or later work
  // would wait behind it.
  expect(workQueue.status()).toEqual({ active: [], waiting: [] });
  workQueue.close();
  await expect(start(now, [])).rejects.toBeInstanceOf(WorkQueueStopped);
});

test("a picture that a stage takes is stored as the file that it became", async () => {
  // Replaces the whole result of a tool and leaves other events as they are, so the encoded
  // picture is gone from what the hook gives back.
  const externalizeMedia = vi.fn<NonNullable<StageEngineOptions["externalizeMedia"]>>(async (event) =>
    event.kind === "tool.result"
      ? { ...event, data: { ...event.data, result: { screenshotUrl: "/shot.jpg" } } }
      : event,
  );
  const { events, stage, stageEngine, start } = await stages({ externalizeMedia });
  const run = stage();
  const result = { id: "c", ok: true, elapsedMs: 1, result: { screenshotJpegB64: "/9j/" } };
  await start(run, [{ write: { kind: "tool.result", data: result } }, { done: "Seen." }]);
  await stageEngine.pump(run);
  // What is stored is the event as the hook returned it. The end is missing because finish was not
  // called.
  expect(events(run)).toMatchObject([{ kind: "tool.result", data: { result: { screenshotUrl: "/shot.jpg" } } }]);
});

test("a stage that a controller left ends, with its answer if that was whole and all that was said before", async () => {
  const { build, bus, database, runs, stage, stageEngine, start } = await stages();
  // Three ways to be left behind: the engine has ended but finish never came, the engine is in the
  // middle of its answer, and the stage never started.
  const [answered, cut, waiting] = [stage(), stage(), stage()];
  await start(answered, [part("Yes"), { done: "Yes" }]);
  await start(cut, [part("Well"), delta(","), { hang: true }]);
  // The end was read, but not stored.
  await stageEngine.pump(answered);
  // Not awaited, because the engine hangs and this pump would not end by itself.
  void stageEngine.pump(cut);
  // Both events have to be stored before the stop, so that the check at the end can show that they
  // are not stored twice.
  await vi.waitFor(() => expect(bus.read(cut.id)).toHaveLength(2));
  stageEngine.stop();
  // A new bus and a new queue over the same database and engine, as after a restart: what the
  // first stage engine held in memory is not carried over.
  const nextBus = createSqliteRunBus(database);
  const next = build({ bus: nextBus, workQueue: new LocalWorkQueue() });
  // Reads each run anew, since the objects from stage date from before the start.
  for (const { id } of [answered, cut, waiting]) await next.endInterrupted(runs.get(id), "Tarnwick closed.");
  expect([answered, cut, waiting].map(({ id }) => [runs.get(id).status, runs.get(id).errorMessage])).toEqual([
    ["done", null],
    ["error", "Tarnwick closed."],
    ["error", "Tarnwick closed."],
  ]);
  // The two events from before the stop come once and in order, and the error closes them.
  expect(nextBus.read(cut.id).map(({ event }) => event.kind)).toEqual(["message.part", "message.part.delta", "error"]);
});

// The first row expects no modelRow. In the second, the runtime lists qwen with a window of
// 40,000, which has to turn up in the payload.
test.each([
  ["codex:gpt-5.5", {}, undefined],
  [
    "api:custom-openai/qwen",
    { localModels: { qwen: { contextWindow: 40_000, vision: false } } },
    { contextWindow: 40_000 },
  ],
])("the engine of a stage on %s gets what it needs", async (model, runtime, modelRow) => {
  const { stage, stageEngine } = await stages();
  const run = stage();
  // Only puts the payload together; no engine starts here.
  const payload = stageEngine.payload(run, {
    engineId: model,
    target: { place: "directory", path: "/code", cwd: "/code", shellAccess: "workspace" },
    gate: { ...gate, option: { modelId: "qwen" }, runtime },
    apps: { apps: [{ status: "up", hostUrl: "http://web.localhost" }], services: [] },
    input: { prompt: "Check", systemPrompt: "Be brief.", mode: "asking" },
  });
  // The schema throws on a field of the wrong shape, so this checks more than the match below. The
  // answerPath is added by hand.
  const parsed = runPayloadSchema.parse({ ...payload, answerPath: "/answers" });
  // The run's id becomes the queryId, and the address of the app that is up becomes an origin for
  // local previews.
  expect(parsed).toMatchObject({
    fork: { local: true },
    suspendOnAsk: false,
    input: { queryId: run.id, workspaceHostPath: "/code", localPreviews: { origins: ["http://web.localhost"] } },
    ...(modelRow && { modelRow }),
  });
});
