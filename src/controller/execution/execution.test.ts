/*
 * Runs scripted engines under real controller processes and checks how each run ends, which events
 * it leaves and in what order its thread goes on. A `Conversation` starts and sends runs and
 * collects what the streams say, while acts such as `paused` and `cancel` steer a run from
 * outside. The cases of a table run side by side, and their results are compared by name at the
 * end. Tests that end a controller start another on the same data directory or read its database
 * directly.
 */
import { fork, spawnSync } from "node:child_process";
import { once } from "node:events";
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Conversation, SCRIPTED_CONTROLLER, SCRIPTED_ENGINE, startScriptedController } from "#test/conversation.ts";
import { endGroup } from "#test/end-group.ts";
import type { Script } from "#test/run-side.ts";
import { scriptedEngines } from "#test/scripted-engine.ts";
import { asks, working, worksOn, yes } from "#test/temporary-run-side.ts";
import { Database } from "../storage/database.ts";
import { Runs } from "../storage/runs/runs.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";

/** The processes that work for a run. */
function enginesOf(runId: string): number[] {
  // `-f` matches the whole command line, which has to contain the run's id. Without a match the
  // output is empty, and the filter keeps that from becoming process 0.
  const { stdout } = spawnSync("pgrep", ["-f", runId], { encoding: "utf8" });
  return stdout.split("\n").filter(Boolean).map(Number);
}

type Act = (conversation: Conversation, runId: string) => unknown;

const kinds = (conversation: Conversation, runId: string) => conversation.events(runId).map(({ kind }) => kind);

const atWork: Act = (conversation, runId) => expect.poll(() => kinds(conversation, runId)).toContain("status");
/**
 * The question is recorded while the run still counts as active. Only when it has also left the
 * active runs does a following answer or cancel meet a paused run and not one at work.
 */
const paused: Act = async (conversation, runId) => {
  await expect.poll(() => kinds(conversation, runId)).toContain("question.ask");
  const active = () => conversation.controller.request<{ runId: string }[]>("activeRuns");
  await expect.poll(async () => (await active()).some((run) => run.runId === runId)).toBe(false);
};
const cancel: Act = ({ controller }, runId) => controller.request("cancelRun", { runId });
const answer: Act = ({ controller }, runId) => controller.request("answerRun", { runId, answer: yes });

const GONE = "The engine stopped without finishing this run.";
/**
 * The 3 is the exit code that the script of "exit 3" asks for; the endings without such a code
 * give `GONE`.
 */
const EXIT = "Local engine exited with code 3 before producing a terminal event";

/**
 * `end` holds the status, the error message, and then the final message or, for a failure, the
 * error code. `said` lists the kinds of the run's stored events in order.
 */
const endings: Record<string, { script: Script; acts?: Act[]; end: unknown[]; said: string }> = {
  done: { script: [[working, { done: "Fixed." }]], end: ["done", null, "Fixed."], said: "status done" },
  error: { script: [[working, { fail: "No." }]], end: ["error", "No.", "SCRIPTED"], said: "status error" },
  "exit 3": {
    script: [[working, { exit: 3 }]],
    end: ["error", EXIT, "NODE_ENGINE_PROCESS_FAILED"],
    said: "status error",
  },
  killed: {
    script: [[working, { die: "SIGKILL" }]],
    end: ["error", GONE, "LOCAL_ENGINE_EXITED"],
    said: "status error",
  },
  "silent exit": { script: [[working]], end: ["error", GONE, "LOCAL_ENGINE_EXITED"], said: "status error" },
  "question and answer": {
    script: asks,
    acts: [paused, answer],
    end: ["done", null, "Thanks."],
    said: "status question.ask question.answered status done",
  },
  "cancel at work": {
    script: worksOn,
    acts: [atWork, cancel],
    end: ["cancelled", "Stopped.", "CANCELLED"],
    said: "status error",
  },
  "cancel in a pause": {
    script: asks,
    acts: [paused, cancel],
    end: ["cancelled", "Stopped.", "CANCELLED"],
    said: "status question.ask error",
  },
};

test("runs end side by side, each in its own way, and then the next one of their thread starts", async () => {
  const { controller, projectId } = await startScriptedController();
  const seen = Object.entries(endings).map(async ([name, { script, acts = [] }]) => {
    const conversation = new Conversation(controller);
    const run = await conversation.start(projectId, script);
    // Sent while the first run is still going, so it has to wait in the thread's queue.
    const next = await conversation.send([[{ done: "Next." }]]);
    for (const act of acts) await act(conversation, run);
    await conversation.ended(next);
    expect(await conversation.endOf(next)).toEqual(["done", null, "Next."]);
    const said = conversation.said.map(({ runId, type }) => `${runId === run ? "run" : "next"} ${type}`);
    // `said` mixes the messages of both runs in order of arrival: the stream of the first must be
    // over before the second one's first event.
    expect(said.lastIndexOf("run done")).toBeLessThan(said.indexOf("next event"));
    expect([...enginesOf(run), ...enginesOf(next)]).toEqual([]);
    return [name, { end: await conversation.endOf(run), said: kinds(conversation, run).join(" ") }];
  });
  const expected = Object.entries(endings).map(([name, { end, said }]) => [name, { end, said }]);
  expect(Object.fromEntries(await Promise.all(seen))).toEqual(Object.fromEntries(expected));
});

test("runs that have not started are cancelled at once, and the thread goes on without them", async () => {
  const { controller, dataDir, projectId } = await startScriptedController();
  // While this file exists the first run stays in preparation, which gives time to cancel it
  // there.
  const hold = join(dataDir, "hold");
  writeFileSync(hold, "");
  const conversation = new Conversation(controller);
  const preparing = await conversation.start(projectId, worksOn);
  const queued = await conversation.send(worksOn);
  const last = await conversation.send([[{ done: "Last." }]]);
  // The queued run goes first. The other way round, the end of the preparing one could let it
  // start.
  for (const run of [queued, preparing]) await cancel(conversation, run);
  await conversation.ended(preparing);
  expect(await conversation.endOf(queued)).toEqual(["cancelled", "Cancelled before it started.", "CANCELLED"]);
  expect(await conversation.endOf(preparing)).toEqual(["cancelled", "Stopped before it started.", "CANCELLED"]);
  rmSync(hold);
  await conversation.ended(last);
  expect(await conversation.endOf(last)).toEqual(["done", null, "Last."]);
  // Cancelling a run that has ended is accepted and changes nothing.
  expect(await controller.request("cancelRun", { runId: last })).toEqual({ ok: true });
  expect(await conversation.endOf(last)).toEqual(["done", null, "Last."]);
});

/**
 * Question and end are in one step, so the engine stays alive while it waits for the answer,
 * unlike that of a paused run.
 */
const asksAndWaits: Script = [[working, { ask: "q" }, { done: "Fixed." }]];
const NEVER_STARTED = ["error", "Tarnwick closed before this run started. Retry to run it.", "LOCAL_INTERRUPTED"];
const QUIT = ["error", "Tarnwick quit before this run finished.", "LOCAL_INTERRUPTED"];
const LOST = "The Tarnwick agent restarted and this run's engine did not survive it.";
const FIXED = ["done", null, "Fixed."];

type EndController = (conversation: Conversation, runId: string, dataDir: string) => unknown;

/** How a controller ends while a run waits for an answer, whether the next one can still give that, and the run's end. */
const controllerEndings: Record<string, { close: EndController; answerable?: true; end: unknown[] }> = {
  quit: { close: ({ controller }) => controller.close(), end: QUIT },
  update: {
    async close({ controller }) {
      // Has to come before the close, because a controller closes as for "quit" unless told
      // otherwise.
      await controller.request("setCloseMode", { mode: "update" });
      await controller.close();
    },
    answerable: true,
    end: FIXED,
  },
  crash: { close: ({ controller }) => controller.kill(), answerable: true, end: FIXED },
  "crash of both": {
    async close({ controller }, runId) {
      // Looked up before the kill, so that no engine is missed; with both gone, the next
      // controller has nothing to take over.
      const engines = enginesOf(runId);
      await controller.kill();
      for (const pid of engines) endGroup(pid);
    },
    end: ["error", LOST, "NODE_ENGINE_LOST"],
  },
  "crash, and then the engine's own end": {
    async close({ controller }, runId, dataDir) {
      await controller.kill();
      // A host of the test's own adopts the engine from the same folder, answers it and sees it
      // end while no controller is there. The next controller finds a finished run, so the test
      // gives it no answer.
      const { host } = await scriptedEngines({ runsDir: join(dataDir, "engine-runs") });
      host.adopt();
      await host.answer(runId, 1, "q", yes);
      await expect.poll(() => host.isRunning(runId)).toBe(false);
    },
    end: FIXED,
  },
};

test("however a controller ends, the next one brings every run to its end", async () => {
  const seen = Object.entries(controllerEndings).map(async ([name, { close, answerable, end }]) => {
    const { controller, dataDir, projectId } = await startScriptedController();
    // One run keeps its engine at the question, the other has paused without one; both must
    // survive the same close.
    const [atQuestion, inPause] = [new Conversation(controller), new Conversation(controller)];
    const run = await atQuestion.start(projectId, asksAndWaits);
    const next = await atQuestion.send([[{ done: "Next." }]]);
    const pausedRun = await inPause.start(projectId, asks);
    // Engines may outlive their controller, so a failed expectation would otherwise leave them
    // running.
    onTestFinished(() => [run, pausedRun].flatMap(enginesOf).forEach(endGroup));
    await expect.poll(() => kinds(atQuestion, run)).toContain("question.ask");
    await paused(inPause, pausedRun);
    await close(atQuestion, run, dataDir);
    // However it was closed, the old process must be gone before another opens the same data
    // directory.
    await controller.kill();

    const later = await startScriptedController({ dataDir });
    // The conversations keep what they have heard, but the old streams ended with their
    // controller, so each run is followed anew.
    for (const conversation of [atQuestion, inPause]) conversation.controller = later.controller;
    atQuestion.follow(run, next);
    inPause.follow(pausedRun);
    if (answerable) await answer(atQuestion, run);
    // A paused run needs no engine to be answered, so this works after every kind of ending.
    await answer(inPause, pausedRun);
    const last = await atQuestion.send([[{ done: "Last." }]]);
    for (const id of [next, run, last]) await atQuestion.ended(id);
    await inPause.ended(pausedRun);

    // Compares identity, not content: a case that expects success must use `FIXED` itself, as an
    // equal array would count as a failure.
    const said = end === FIXED ? ["status", "done"] : ["error"];
    expect(kinds(atQuestion, run)).toEqual(["status", "question.ask", ...said]);
    expect(await inPause.endOf(pausedRun)).toEqual(["done", null, "Thanks."]);
    // It goes on waiting for a run that still has its engine.
    expect(await atQuestion.endOf(next), name).toEqual(end === FIXED ? ["done", null, "Next."] : NEVER_STARTED);
    expect(await atQuestion.endOf(last)).toEqual(["done", null, "Last."]);
    const order = atQuestion.said.map(({ runId }) => runId);
    expect(order.lastIndexOf(run)).toBeLessThan(order.indexOf(last));
    await expect.poll(() => [run, pausedRun, last].flatMap(enginesOf)).toEqual([]);
    return [name, await atQuestion.endOf(run)];
  });
  const expected = Object.entries(controllerEndings).map(([name, { end }]) => [name, end]);
  expect(Object.fromEntries(await Promise.all(seen))).toEqual(Object.fromEntries(expected));
});

test.each<["quit" | "update", unknown[], boolean]>([
  ["quit", QUIT, false],
  ["update", ["running", null, "question.ask"], true],
])("a controller that loses main closes as for %s", async (mode, expected, livesOn) => {
  const { controller, dataDir, projectId } = await startScriptedController();
  const conversation = new Conversation(controller);
  const run = await conversation.start(projectId, asksAndWaits);
  onTestFinished(() => enginesOf(run).forEach(endGroup));
  await expect.poll(() => kinds(conversation, run)).toContain("question.ask");
  await controller.kill();

  // Forked by the test itself, so that it holds the IPC channel and can cut it.
  const orphan = fork(SCRIPTED_CONTROLLER, [dataDir], {
    serialization: "advanced",
    env: { ...process.env, ...SCRIPTED_ENGINE },
  });
  // Waits for the controller's first message before it sends; the next message is then the reply,
  // and the mode is set before the channel goes.
  await once(orphan, "message");
  orphan.send({ id: 0, request: { type: "operation", operation: "setCloseMode", input: { mode } } });
  await once(orphan, "message");
  // This is the loss of main: the controller must close by itself, with code 0 and no signal.
  orphan.disconnect();
  expect(await once(orphan, "exit")).toEqual([0, null]);
  // A killed process can be there for a moment longer than its killer.
  await expect.poll(() => enginesOf(run)).toHaveLength(livesOn ? 1 : 0);
  const database = await Database.open(dataDir);
  const { status, errorMessage, nextSeq } = new Runs(database, () => {}).get(run);
  // `read` starts after the given number, and `nextSeq` is the newest one. After "status" and
  // "question.ask" it is 2, so reading from 1 gives the question.
  const event = createSqliteRunBus(database).read(run, nextSeq - 1)[0]!.event;
  database.close();
  expect([status, errorMessage, event.kind === "error" ? event.data.code : event.kind]).toEqual(expected);
});

test("many runs side by side end in order while another streams more than the controller could hold", async () => {
  const { controller, projectId } = await startScriptedController({
    // Its program alone takes 50 MB, and what nobody needs any more is not collected at once.
    env: { NODE_OPTIONS: "--max-old-space-size=150" },
  });
  const flood = new Conversation(controller);
  // 1,700 frames of 100,000 characters are about 170 MB, more than the 150 MB heap, so the
  // controller fails if it keeps them all.
  const frame = { kind: "status", data: { label: "x".repeat(100_000) } };
  const run = await flood.start(projectId, [[{ writeMany: { frame, times: 1_700 } }, { done: "All." }]]);

  const threads = Array.from({ length: 10 }, async () => {
    const conversation = new Conversation(controller);
    const runs = [await conversation.start(projectId, [[{ done: "0" }]])];
    for (const done of ["1", "2", "3", "4"]) runs.push(await conversation.send([[{ done }]]));
    await conversation.ended(runs.at(-1)!);
    // A done event becomes its final message and everything else its type, so a run that said "0"
    // gives "0" and then "done" for the end of its stream.
    return conversation.said.map((item) =>
      item.type === "event" && item.event.kind === "done" ? item.event.data.result.finalMessage : item.type,
    );
  });
  const inOrder = ["0", "done", "1", "done", "2", "done", "3", "done", "4", "done"];
  expect(await Promise.all(threads)).toEqual(threads.map(() => inOrder));
  await flood.ended(run);
  // The 1,700 frames and the done event: nothing was dropped to save memory.
  expect(flood.events(run)).toHaveLength(1_701);
});
