import type { ChildProcess } from "node:child_process";
import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { Started } from "#test/run-side-process.ts";
import { endGroup, isAlive, scriptedEngines } from "#test/scripted-engine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { endOf, eventually, temporaryRunSide, working, yes } from "#test/temporary-run-side.ts";

const program = join(import.meta.dirname, "../../../../test/support/run-side-process.ts");
const LOST = "The Tarnwick agent restarted and this run's engine did not survive it.";

type EndController = (child: ChildProcess, started: Started, dataDir: string) => unknown;
const crash: EndController = (child) => child.kill("SIGKILL");

test.each<[string, EndController, "adopted" | "ingested", ReturnType<typeof endOf>]>([
  ["an update", (child) => child.send("update"), "adopted", ["done", null, "Fixed."]],
  ["a crash", crash, "adopted", ["done", null, "Fixed."]],
  [
    "a crash and the engine's own end",
    async (child, { runId }, dataDir) => {
      child.kill("SIGKILL");
      await once(child, "exit");
      const { host } = await scriptedEngines({ runsDir: join(dataDir, "engine-runs") });
      host.adopt();
      await host.answer(runId, 1, "q", yes);
      await eventually(() => expect(host.isRunning(runId)).toBe(false));
    },
    "ingested",
    ["done", null, "Fixed."],
  ],
  [
    "a crash of both",
    (child, { enginePid }) => {
      child.kill("SIGKILL");
      endGroup(enginePid);
    },
    "ingested",
    ["error", LOST, "NODE_ENGINE_LOST"],
  ],
])("after %s the next controller brings the run to its end", async (_, end, outcome, expected) => {
  const dataDir = join(await temporaryFolder(), "controller");
  const script = JSON.stringify([[working, { ask: "q" }, { done: "Fixed." }]]);
  const child = fork(program, [dataDir, script], { execArgv: [] });
  const [started] = (await once(child, "message")) as [Started];
  const { runId, nextId, enginePid } = started;
  onTestFinished(() => {
    child.kill("SIGKILL");
    endGroup(enginePid);
  });
  const ended = once(child, "exit");
  await end(child, started, dataDir);
  await ended;

  const side = await temporaryRunSide({ dataDir });
  const report = { adopted: [], ingested: [], failed: [] };
  expect(side.coordinator.recover()).toEqual({ ...report, [outcome]: [runId] });
  if (outcome === "adopted") await side.coordinator.answer(runId, yes);
  const [run, next] = [side.runs.get(runId), { id: nextId }];
  await eventually(() => expect(endOf(side, next)).toEqual(["done", null, "Next."]));
  expect(endOf(side, run)).toEqual(expected);
  const kinds = side.bus.read(runId).map(({ event }) => event.kind);
  expect(kinds).toEqual(["status", "question.ask", ...(expected[0] === "done" ? ["status", "done"] : ["error"])]);
  expect(side.runs.get(nextId).startedAt! >= side.runs.get(runId).endedAt!).toBe(true);
  await eventually(() => expect(isAlive(enginePid)).toBe(false));
});

test("a run that no engine knows is ended, one that waits for an answer stays, and every end is told", async () => {
  const side = await temporaryRunSide();
  const [unstarted, waiting, untold] = [side.startThread([]), side.startThread([]), side.startThread([])];
  for (const { id } of [unstarted, waiting]) side.runs.transition(id, "running");
  side.database.sqlite.exec("UPDATE runs SET engine_dispatch_key = 'k', engine_generation = 1");
  side.runs.saveSuspendCheckpoint(waiting.id, { ask: { token: "q" } });
  side.runs.transition(untold.id, "error", "Out of luck.");

  expect(side.coordinator.recover()).toEqual({ adopted: [], ingested: [], failed: [unstarted.id] });
  const closed = "Tarnwick closed before this run started. Retry to run it.";
  await eventually(() => expect(endOf(side, unstarted)).toEqual(["error", closed, "LOCAL_INTERRUPTED"]));
  expect(endOf(side, waiting)).toEqual(["running", null, undefined]);
  expect(endOf(side, untold)).toEqual(["error", "Out of luck.", "LOCAL_INTERRUPTED"]);
});

test("a prompt that a lost run had taken, and its model never saw, runs on its own", async () => {
  const side = await temporaryRunSide();
  const lost = side.startThread([]);
  const prompt = side.submit(lost.threadId, [{ done: "On its own." }]);
  side.runs.transition(lost.id, "running");
  side.runs.moveQueuedPrompt(prompt.id, "current_work");
  expect(side.runs.claimCurrentWork(lost.id, prompt.id, false)).toBe(true);
  side.database.sqlite.exec(
    "UPDATE runs SET engine_dispatch_key = 'k', engine_generation = 1 WHERE status = 'running'",
  );

  expect(side.coordinator.recover()).toMatchObject({ failed: [lost.id] });
  await eventually(() => expect(endOf(side, prompt)).toEqual(["done", null, "On its own."]));
});
