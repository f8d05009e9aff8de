import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";
import { isAlive } from "#test/is-alive.ts";
import { type EngineStep, readFrames, scriptedEngines } from "#test/scripted-engine.ts";

const status = (label: string) => ({ kind: "status", data: { label } });
const hostError = (code: string, message: unknown) => ({ kind: "error", data: { code, message } });
const lastLabel = (frames: { data: object }[]) => (frames.at(-1)!.data as ReturnType<typeof status>).data.label;

test.each<[string, EngineStep[], object, number | null]>([
  ["done", [{ done: "Fixed." }], { kind: "done", data: { result: { finalMessage: "Fixed." } } }, 0],
  ["an error of its own", [{ fail: "No." }], hostError("SCRIPTED", "No."), 0],
  [
    "exit 3",
    [{ exit: 3 }],
    hostError("NODE_ENGINE_PROCESS_FAILED", "Local engine exited with code 3 before producing a terminal event"),
    3,
  ],
  ["silence", [], status("Working"), 0],
  ["a signal", [{ die: "SIGKILL" }], status("Working"), null],
  ["a pause", [{ pause: "t1" }], { __suspend__: true, checkpoint: { ask: { token: "t1" } } }, 0],
])("an engine that ends with %s", async (_, steps, last, exitCode) => {
  const { host, start } = await scriptedEngines();
  const runId = await start([{ write: status("Working") }, ...steps]);
  const frames = await readFrames(host, runId);
  expect(frames[0]).toEqual({ t: "event", seq: 1, data: status("Working") });
  expect(frames.at(-1)!.data).toMatchObject(last);
  expect([host.isRunning(runId), host.exitCode(runId)]).toEqual([false, exitCode]);
});

test("an engine that cannot start ends its run with the reason", async () => {
  const { host, start } = await scriptedEngines({ nodeExecutable: "/nowhere/node" });
  const runId = await start([{ done: "" }]);
  expect((await readFrames(host, runId)).map(({ data }) => data)).toEqual([
    hostError("NODE_ENGINE_SPAWN_FAILED", expect.stringMatching(/^Could not start the local engine: .*ENOENT/)),
  ]);
  expect([host.pid(runId), host.exitCode(runId)]).toEqual([undefined, 1]);
});

test("an engine gets nothing of this process's environment, and only what was registered for its start", async () => {
  const { host } = await scriptedEngines();
  const runId = randomUUID();
  await expect(host.start(runId, 1, "k", { steps: [] })).rejects.toThrow("This run has no engine environment.");
  expect([host.hasReceipt(runId), host.isRunning(runId)]).toEqual([true, false]);

  host.setRunEnvironment(runId, { TARN_ENGINE_SCRATCH_DIR: "/scratch" });
  await host.start(runId, 2, "k", { steps: [{ tellEnvironment: true }] });
  const told = JSON.parse(lastLabel(await readFrames(host, runId, { generation: 2 })));
  expect(told).toEqual({ TARN_ENGINE_SCRATCH_DIR: "/scratch" });
});

test.each([
  ["does the next run's work when it fits", {}, 1],
  ["ends when the next run needs another environment", { OPENAI_API_KEY: "of another run" }, 2],
])("an engine that was loaded ahead %s", async (_, more, programs) => {
  const spawned = vi.fn(spawn);
  const { host, runsDir } = await scriptedEngines({ spawn: spawned });
  const environment = { TARN_ENGINE_SCRATCH_DIR: "/scratch" };
  const runId = randomUUID();
  host.prepareNext({ ...environment, ...more });
  host.prepareNext({ ...environment, ...more });
  host.setRunEnvironment(runId, environment);
  await host.start(runId, 1, "k", { steps: [{ warn: "Careful." }, { tellEnvironment: true }] });
  expect(JSON.parse(lastLabel(await readFrames(host, runId)))).toEqual(environment);
  expect(host.stderrExcerpt(runId)).toContain("Careful.");
  expect(spawned).toHaveBeenCalledTimes(programs);

  host.prepareNext(environment);
  host.stop();
  await vi.waitFor(() => expect(spawned.mock.results.map(({ value }) => value.exitCode)).not.toContain(null));
  expect(readdirSync(runsDir)).toEqual([runId]);
});

test("a generation starts once", async () => {
  const { host, start } = await scriptedEngines();
  const runId = await start([{ hang: true }]);
  const again = (generation: number, key: string) => host.start(runId, generation, key, {});
  await expect(again(1, `${runId}-1`)).resolves.toEqual({ pid: host.pid(runId) });
  await expect(again(1, "another")).rejects.toThrow("stale or overlapping execution");
  await expect(again(2, "next")).rejects.toThrow("stale or overlapping execution");
  await expect(host.start("run-1", 1, "k", {})).rejects.toThrow("invalid execution identity");

  host.kill(runId);
  const { length } = await readFrames(host, runId);
  await expect(host.ack(runId, 1, length + 1)).rejects.toThrow("cannot acknowledge an undrained execution");
  await host.ack(runId, 1, length);
  await start([{ done: "Resumed." }], { runId, generation: 2 });
  expect(await readFrames(host, runId, { generation: 2 })).toMatchObject([{ seq: 1, data: { kind: "done" } }]);
  await expect(host.read(runId, 1, 0)).rejects.toThrow("stale execution generation");
  await expect(host.read(runId, 3, 0)).resolves.toMatchObject({ found: false });
  await expect(host.read(runId, 2, -1)).rejects.toThrow("invalid cursor");
});

test("answers reach the engine, the first one to each question", async () => {
  const { host, start } = await scriptedEngines();
  const tokens = ["constructor", "second"];
  const runId = await start(tokens.map((ask) => ({ ask })));
  const answers = ["Yes", "No"].flatMap((text) =>
    tokens.map((token) => host.answer(runId, 1, token, { decision: "answer", text: `${text}, ${token}` })),
  );
  await Promise.all(answers);
  const labels = (await readFrames(host, runId)).flatMap(({ data }) => (data["kind"] === "status" ? [data] : []));
  const expected = tokens.map((token) => ({ decision: "answer", text: `Yes, ${token}` }));
  expect(labels).toEqual(expected.map((answer) => status(JSON.stringify(answer))));
  expect(host.answered(runId, 1, "second")).toEqual(expected[1]);
  expect(host.answered(runId, 1, "toString")).toBeNull();
  await expect(host.answer(runId, 2, "second", { decision: "deny" })).rejects.toThrow("stale execution generation");
});

test("a cancelled engine stops by itself", async () => {
  const { host, start } = await scriptedEngines();
  const runId = await start([{ write: status("Working") }, { hang: true }]);
  await readFrames(host, runId, { until: ({ tail }) => tail > 0 });
  expect(await host.cancel(runId, 1)).toEqual({ found: true, state: "terminating" });
  expect((await readFrames(host, runId)).at(-1)!.data).toEqual(hostError("CANCELLED", "Stopped."));
  expect(await host.cancel(runId, 1)).toEqual({ found: true, state: "already_done" });
  expect(await host.cancel(randomUUID(), 1)).toEqual({ found: false, state: "unknown_run" });
});

/** Runs a test whose time-outs pass when it says so. */
async function withTimeouts(act: () => Promise<unknown>) {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    await act();
  } finally {
    vi.useRealTimers();
  }
}

test("a cancelled engine that goes on is forced, with the programs it started", () =>
  withTimeouts(async () => {
    const { host, start } = await scriptedEngines();
    const runId = await start([{ ignoreStop: true }, { startTool: true }, { hang: true }]);
    const tool = Number(lastLabel(await readFrames(host, runId, { until: ({ tail }) => tail === 1 })));
    await host.cancel(runId, 1);
    await readFrames(host, runId, { until: ({ tail }) => tail === 2 });
    expect(isAlive(tool)).toBe(true);
    vi.advanceTimersByTime(1_000);
    await readFrames(host, runId, { until: ({ tail }) => tail === 3 });
    await vi.waitFor(() => expect(isAlive(tool)).toBe(false));
    vi.advanceTimersByTime(4_000);
    await readFrames(host, runId);
    expect(host.exitCode(runId)).toBeNull();
  }));

test("an engine that stays after its last frame is ended", () =>
  withTimeouts(async () => {
    const { host, start } = await scriptedEngines();
    const runId = await start([{ write: hostError("SCRIPTED", "No.") }, { hang: true }]);
    await readFrames(host, runId, { until: ({ tail }) => tail === 1 });
    vi.advanceTimersByTime(9_999);
    expect(await host.cancel(randomUUID(), 1)).toMatchObject({ found: false });
    expect(host.isRunning(runId)).toBe(true);
    vi.advanceTimersByTime(1);
    await readFrames(host, runId);
  }));

test("what a failed engine started ends with it", async () => {
  const { host, start } = await scriptedEngines();
  const runId = await start([{ startTool: true }, { exit: 3 }]);
  const [tool] = await readFrames(host, runId);
  await vi.waitFor(() => expect(isAlive(Number(lastLabel([tool!])))).toBe(false));
});

test("a host that stops leaves its engines at work", async () => {
  const { host, start } = await scriptedEngines();
  const runId = await start([{ hang: true }]);
  host.stop();
  await expect(start([])).rejects.toThrow("The engine host has stopped.");
  expect(isAlive(host.pid(runId)!)).toBe(true);
});

test("an engine's frames are not kept in memory", async () => {
  const { host, start } = await scriptedEngines();
  const frame = { kind: "tool.media", recording: "x".repeat(5_000) };
  const before = usedMemory();
  const runId = await start([{ writeMany: { frame, times: 10_000 } }, { done: "" }]);
  let cursor = 0;
  for (let done = false; !done; ) {
    const page = await host.read(runId, 1, cursor);
    cursor += page.events.length;
    done = page.done && cursor === page.tail;
    if (page.events.length === 0) await host.waitForChange(runId, 1_000);
  }
  expect(cursor).toBe(10_001);
  expect(usedMemory() - before).toBeLessThan(10_000_000);
});

function usedMemory(): number {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
