/*
 * Runs one Worker on a fake clock and checks the report it gives when its agent is busy without
 * saying anything. Drivers and tools are mocked, so a case brings its own driver: a hand-made
 * agent, or the real ApiDriver over a mock model. The work takes ten minutes in each case. What
 * differs is how often a sign of life comes, and only gaps of five minutes lead to a stop.
 */
import { simulateReadableStream } from "ai";
import { MockLanguageModelV4 } from "ai/test";
import { expect, onTestFinished, test, vi } from "vitest";
import { Slots } from "#shared/slots.ts";
import { sleep } from "#shared/waiting.ts";
import type { RunPayload } from "../../run-payload.ts";
import { AgentTurn } from "../agents/agent-turn.ts";
import { ApiDriver } from "../api/api-driver.ts";
import type { Driver } from "../driver.ts";
import type { TeamRun } from "./team-run.ts";
import { Worker } from "./worker.ts";

const MINUTE = 60_000;
const payload = { engineId: "codex:lead", input: { queryId: "run", model: "lead" } } as RunPayload;

/**
 * The mocked driverOf reads this when it is called, so a case has to assign it before
 * worker.run().
 */
let driver: Pick<Driver, "lead">;
vi.mock("../drivers.ts", () => ({ driverOf: async () => driver }));
vi.mock("../tools/tools-for.ts", () => ({ toolsFor: async () => [] }));
vi.mock("../api/run-model.ts", () => ({
  runModel: async () => ({ client: slowWriter(), contextWindow: null, inputBudget: null }),
}));

/** An agent that has an answer after ten minutes, and whose program reports so often until then. */
const agent = (everyMs: number, found?: string): Pick<Driver, "lead"> => ({
  async lead(turn, signal) {
    using leading = new AgentTurn({ turn, signal, agent: "Codex", send: async () => {}, end: async () => {} });
    // No event is emitted during this loop, only heard() is called. Steps of one minute give ten
    // signs of life; steps of five give two, the first of them at minute 5.
    for (let passed = 0; passed < 10 * MINUTE; passed += everyMs) {
      await sleep(everyMs, signal);
      leading.heard();
    }
    if (found) leading.emit({ kind: "tool.result", data: { id: "1", ok: true, result: found, elapsedMs: 1 } });
    leading.emit({ kind: "message.part", data: { type: "text", text: "Found.", final: true } });
    const usage = { inputTokens: 1, outputTokens: 1, cacheRead: 0, cacheCreate: 0 };
    return leading.end({ outcome: "done", finalMessage: "Found.", usage, elapsedMs: 1, model: "m", cost: 0 });
  },
});

/** A model that writes the arguments of a tool for minutes before its first word. */
function slowWriter(): MockLanguageModelV4 {
  const argument = { type: "tool-input-delta" as const, id: "1", delta: "a" };
  const usage = {
    inputTokens: { total: 1, noCache: 1, cacheRead: 0, cacheWrite: 0 },
    outputTokens: { total: 1, text: 1, reasoning: 0 },
  };
  // Eleven chunks come a minute apart and only the ninth holds text, so a worker judged by its
  // visible words would seem silent for about eight minutes.
  const stream = simulateReadableStream({
    chunkDelayInMs: MINUTE,
    chunks: [
      { type: "stream-start" as const, warnings: [] },
      { type: "tool-input-start" as const, id: "1", toolName: "Write" },
      ...[argument, argument, argument, argument, argument],
      { type: "text-start" as const, id: "2" },
      { type: "text-delta" as const, id: "2", delta: "Found." },
      { type: "text-end" as const, id: "2" },
      { type: "finish" as const, finishReason: { unified: "stop" as const, raw: "stop" }, usage },
    ],
  });
  return new MockLanguageModelV4({ doStream: { stream } });
}

test.for<[string, () => Pick<Driver, "lead">, object]>([
  ["works on without a word while its agent's program reports", () => agent(MINUTE), { ok: true, text: "Found." }],
  ["reports also when what it found cannot be kept", () => agent(MINUTE, "red"), { ok: true, text: "Found." }],
  [
    "works on without a word while its model writes what nobody sees yet",
    () => new ApiDriver({ payload, environment: {}, log() {} }),
    { ok: true, text: "Found." },
  ],
  [
    "is stopped when nothing is heard of it",
    () => agent(5 * MINUTE),
    { ok: false, text: "The sub-agent said nothing for too long, so it was stopped." },
  ],
])("a sub-agent %s", async ([, driverOf, report]) => {
  // The clock is faked before the driver and the worker are made, so that their timers run on it.
  // It is set back even when the case fails.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  driver = driverOf();
  const { signal } = new AbortController();
  // Matters for the case with "red", whose tool result is evidence to keep: the write fails, and
  // the report must still be plain "Found." without a note.
  const fullDisk = { kind: "container", write: () => Promise.reject(new Error("No space left on device")) };
  const run = {
    payload,
    place: fullDisk,
    environment: {},
    channel: null,
    signal,
    callIds: new Set(),
    emit() {},
    record() {},
    log() {},
  };
  const worker = new Worker(
    {
      id: "w",
      callId: "c",
      description: "Look",
      prompt: "Look.",
      mode: "explore",
      model: { engineId: "codex:m", model: "m" },
      definition: undefined,
      isBackground: false,
    },
    run as unknown as TeamRun,
    { explore: new Slots(1), implement: new Slots(1), writers: new Slots(1), integrations: new Slots(1) },
  );
  const reported = worker.run();
  // Fourteen minutes outlast the ten of work. The async form lets promises settle between timers,
  // so that one sleep can lead to the next.
  await vi.advanceTimersByTimeAsync(14 * MINUTE);
  expect(await reported).toEqual(report);
});
