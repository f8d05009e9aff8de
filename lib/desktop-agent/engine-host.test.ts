import { expect, test } from "vitest";
import { type EngineStep, readFrames, scriptedEngines } from "#test/scripted-engine.ts";

const status = (label: string) => ({ kind: "status", data: { label } });
const hostError = (code: string, message: unknown) => ({ kind: "error", data: { code, message } });

test.each<[string, EngineStep[], unknown, number | null]>([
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
  expect(frames.at(-1)!.data).toMatchObject(last as object);
  expect([host.isRunning(runId), host.exitCode(runId)]).toEqual([false, exitCode]);
});
