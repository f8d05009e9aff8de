import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { RunSide, Script } from "#test/run-side.ts";
import { openRunSide } from "#test/run-side.ts";
import type { Started } from "#test/run-side-process.ts";
import type { EngineStep } from "#test/scripted-engine.ts";
import { endGroup, isAlive, scriptedEngines } from "#test/scripted-engine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { CoordinatorOptions } from "./services.ts";

const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000, interval: 5 });

type Side = RunSide & { engine: EngineHost };

async function runSide({ dataDir, ...options }: Partial<CoordinatorOptions> & { dataDir?: string } = {}): Promise<Side> {
  const directory = dataDir ?? join(await temporaryFolder(), "controller");
  const { host } = await scriptedEngines({ runsDir: join(directory, "engine-runs") });
  const side = await openRunSide(directory, host, options);
  onTestFinished(async () => {
    await side.coordinator.close();
    side.database.close();
  });
  return { ...side, engine: host };
}

/** What a run's row and its last event say. */
function endOf({ bus, runs }: RunSide, runId: string) {
  const { status, errorMessage, nextSeq } = runs.get(runId);
  const last = bus.read(runId, nextSeq - 1)[0]?.event;
  const told = last?.kind === "error" ? last.data.code : last?.kind === "done" ? last.data.result.finalMessage : last?.kind;
  return [status, errorMessage, told];
}

const status = (label: string) => ({ kind: "status", data: { label } });
const working: EngineStep = { write: status("Working") };
const worksOn: Script = [[working, { hang: true }]];
const asks: Script = [[working, { pause: "q" }], [working, { done: "Thanks." }]];

type Act = (side: Side, runId: string) => unknown;
const cancel: Act = ({ coordinator }, runId) => coordinator.cancel(runId);
const whenWorking = (act: Act): Act => async (side, runId) => {
  await eventually(() => expect(side.bus.read(runId)).toMatchObject([{ event: status("Working") }]));
  await act(side, runId);
};
const whenPaused = (act: Act): Act => async (side, runId) => {
  await eventually(() => {
    expect(side.runs.suspendCheckpoint(runId)).not.toBeNull();
    expect(side.coordinator.workingRun(side.runs.get(runId).threadId)).toBeNull();
    expect(side.engine.isRunning(runId)).toBe(false);
  });
  await act(side, runId);
};
const answer: Act = ({ coordinator }, runId) =>
  coordinator.answer(runId, { token: "q", decision: "answer", text: "Yes" });

const GONE = "The engine stopped without finishing this run.";
const EXIT = "Local engine exited with code 3 before producing a terminal event";

test.each<[string, Script, Act | null, ReturnType<typeof endOf>]>([
  ["done", [[working, { done: "Fixed." }]], null, ["done", null, "Fixed."]],
  ["an error", [[working, { fail: "No." }]], null, ["error", "No.", "SCRIPTED"]],
  ["exit 3", [[working, { exit: 3 }]], null, ["error", EXIT, "NODE_ENGINE_PROCESS_FAILED"]],
  ["a kill", [[working, { die: "SIGKILL" }]], null, ["error", GONE, "LOCAL_ENGINE_EXITED"]],
  ["silence", [[working]], null, ["error", GONE, "LOCAL_ENGINE_EXITED"]],
  ["a question and its answer", asks, whenPaused(answer), ["done", null, "Thanks."]],
  ["a cancel at work", worksOn, whenWorking(cancel), ["cancelled", "Stopped.", "CANCELLED"]],
  ["a cancel in a pause", asks, whenPaused(cancel), ["cancelled", "Stopped.", "CANCELLED"]],
])("a run that ends with %s tells it, and the next one starts", async (_, script, act, end) => {
  const side = await runSide();
  const run = side.startThread(...script);
  const next = side.submit(run.threadId, [{ done: "Next." }]);
  const stop = new AbortController();
  onTestFinished(() => stop.abort());
  const items = side.follow(run.threadId, stop.signal);
  side.coordinator.kick(run.threadId);
  await act?.(side, run.id);

  await eventually(() => expect(endOf(side, next.id)).toEqual(["done", null, "Next."]));
  expect(endOf(side, run.id)).toEqual(end);
  const said = items.map((item) => `${item.runId === run.id ? "first" : "next"} ${item.type}`);
  const events = said.filter((item) => item === "first event");
  expect(events).toHaveLength(side.runs.get(run.id).nextSeq);
  expect(said.slice(0, events.length + 3)).toEqual(["first open", ...events, "first done", "next open"]);
  expect([run.id, next.id].map((id) => side.engine.isRunning(id))).toEqual([false, false]);
  expect(side.runs.get(next.id).startedAt! >= side.runs.get(run.id).endedAt!).toBe(true);
});
