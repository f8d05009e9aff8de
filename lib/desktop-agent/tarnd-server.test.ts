import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { readFrames, scriptedEngines } from "#test/scripted-engine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { TarndServer } from "./tarnd-server.ts";

const HOUR_MS = 3_600_000;

test("every request gets a reply on a line of its own", async () => {
  const server = new TarndServer({
    runsDir: join(await temporaryFolder(), "engine-runs"),
    spawnEngine: () => {
      throw new Error("No engine here.");
    },
    isAdoptable: () => false,
    log: () => {},
  });
  onTestFinished(() => server.stop());
  const replies: unknown[] = [];
  const connection = server.handleConnection((line) => replies.push(JSON.parse(line)));
  const dispatch = { runId: randomUUID(), generation: 1, dispatchKey: "é" };
  const requests = [
    "{",
    { id: 1, op: "exec" },
    { id: 2, op: "toString" },
    { id: 3, op: "closeEngineDispatch", ...dispatch },
    { id: 4, op: "startEngine", ...dispatch, payload: {} },
    { id: 5, op: "startEngine", ...dispatch, generation: 2, payload: {} },
    { id: 6, op: "closeEngineDispatch", ...dispatch, generation: 0 },
  ];
  const lines = requests.map((request) => (typeof request === "string" ? request : JSON.stringify(request)));
  for (const byte of Buffer.from(`\n${lines.join("\n")}\n`)) connection.onData(Buffer.of(byte));

  const failed = (id: number, error: string) => ({ id, ok: false, t: "exit", code: 1, error: `internal: ${error}` });
  expect(replies).toEqual([
    { id: null, ok: false, error: "bad json" },
    { id: 1, ok: false, error: "op 'exec' unsupported on a desktop node" },
    { id: 2, ok: false, error: "unknown op: toString" },
    { id: 3, ok: true, found: false },
    failed(4, "execution receipt exists but engine is unavailable"),
    failed(5, "No engine here."),
    failed(6, "invalid execution identity"),
  ]);
});

test("logs and answers go 6 hours after their engines ended, those that nobody took after 24, and receipts stay", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const { host, start } = await scriptedEngines();
  const runs = [await start([{ ask: "q" }]), await start([]), await start([{ hang: true }])];
  const [taken, untaken] = runs as [string, string];
  await host.answer(taken, 1, "q", { decision: "answer", text: "Wool." });
  const { length } = await readFrames(host, taken);
  await readFrames(host, untaken);
  await host.ack(taken, 1, length);

  const left = (hours: number) => {
    vi.setSystemTime(Date.now() + (hours - 0.5) * HOUR_MS);
    vi.advanceTimersByTime(0.5 * HOUR_MS);
    return [...runs.map((runId) => host.hasLog(runId)), host.answered(taken, 1, "q") !== null];
  };
  expect([left(5), left(2), left(16), left(2)]).toEqual([
    [true, true, true, true],
    [false, true, true, false],
    [false, true, true, false],
    [false, false, true, false],
  ]);
  expect(runs.map((runId) => host.hasReceipt(runId))).toEqual([true, true, true]);
});

test("a start removes the logs that were taken long ago, and keeps those that are still to be taken", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { host, runsDir, start } = await scriptedEngines();
  const runs = [await start([]), await start([])] as const;
  await Promise.all(runs.map((runId) => readFrames(host, runId)));
  await host.ack(runs[0], 1, 0);
  host.stop();

  vi.setSystemTime(Date.now() + 100 * HOUR_MS);
  const next = (await scriptedEngines({ runsDir })).host;
  next.adopt();
  expect(runs.map((runId) => next.hasLog(runId))).toEqual([false, true]);
});
