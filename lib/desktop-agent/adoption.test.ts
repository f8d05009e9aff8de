import { type ChildProcess, fork } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { endGroup } from "#test/end-group.ts";
import type { EngineOrder } from "#test/engine-keeper.ts";
import { isAlive } from "#test/is-alive.ts";
import { type EngineStep, readFrames, scriptedEngines } from "#test/scripted-engine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const status = (label: string) => ({ kind: "status", data: { label } });

test("the next controller finds the engines that outlived a killed one, and what the others wrote", async () => {
  const runsDir = join(await temporaryFolder(), "engine-runs");
  const keeper = startKeeper(runsDir);
  const living = await keeper.start([{ write: status("Before") }, { ask: "go on?" }, { done: "Fixed." }]);
  const lost = await keeper.start([{ write: status("Working") }, { hang: true }]);
  const failed = await keeper.start([{ exit: 3 }]);
  // What no controller saw end is lost to the next one.
  await expect.poll(() => readFileSync(join(runsDir, failed.runId, "meta.json"), "utf8")).toContain('"done":true');
  await keeper.kill();
  endGroup(lost.pid);

  const { host } = await scriptedEngines({ runsDir });
  const adopted = host.adopt();
  expect(adopted.live).toEqual([living.runId]);
  expect(adopted.finished.sort()).toEqual([lost.runId, failed.runId].sort());
  expect(host.pid(living.runId)).toBe(living.pid);

  await host.answer(living.runId, 1, "go on?", { decision: "approve" });
  const frames = await readFrames(host, living.runId);
  expect(frames.map(({ seq, data }) => [seq, data["kind"]])).toEqual([
    [1, "status"],
    [2, "question.ask"],
    [3, "status"],
    [4, "done"],
  ]);
  const ends = await Promise.all([lost, failed].map(async ({ runId }) => (await readFrames(host, runId)).at(-1)!.data));
  const message = "The Tarnwick agent restarted and this run's engine did not survive it.";
  expect(ends).toEqual([
    { kind: "error", data: { code: "NODE_ENGINE_LOST", message } },
    { kind: "error", data: expect.objectContaining({ code: "NODE_ENGINE_PROCESS_FAILED" }) },
  ]);
});

test("an engine is known again after the application was moved, by a ps that answers late and garbles its path", async () => {
  const folder = await temporaryFolder();
  const engineDir = join(folder, "Grün");
  await symlink(join(import.meta.dirname, "../../test/support"), engineDir);
  const { runsDir, host, start } = await scriptedEngines({ engineDir });
  const runId = await start([{ hang: true }]);
  host.stop();

  const ps = '[ -e "$0.asked" ] || { : >"$0.asked"; kill -KILL $$; }\nLC_ALL=C exec /bin/ps "$@"';
  await writeFile(join(folder, "ps"), `#!/bin/sh\n${ps}\n`, { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const next = await scriptedEngines({ runsDir, engineDir: "/Applications/Grün" });
  expect(next.host.adopt().live).toEqual([runId]);
});

test("what a lost engine started ends before the next run begins", async () => {
  const { runsDir, host, start } = await scriptedEngines();
  const runId = await start([{ startTool: true }, { hang: true }]);
  const [frame] = await readFrames(host, runId, { until: ({ tail }) => tail === 1 });
  const tool = Number((frame!.data as ReturnType<typeof status>).data.label);
  const engine = host.pid(runId)!;
  host.stop();
  process.kill(engine, "SIGKILL");
  await vi.waitFor(() => expect(isAlive(engine)).toBe(false));
  expect(isAlive(tool)).toBe(true);

  const next = await scriptedEngines({ runsDir });
  expect(next.host.adopt().finished).toEqual([runId]);
  await vi.waitFor(() => expect(isAlive(tool)).toBe(false));
});

test("an engine whose controller died while it wrote the payload ends with an error", async () => {
  const runsDir = join(await temporaryFolder(), "engine-runs");
  const keeper = startKeeper(runsDir);
  const { runId } = await keeper.start([{ done: "" }], "x".repeat(30_000_000));
  await keeper.kill();
  const { host } = await scriptedEngines({ runsDir });
  host.adopt();
  expect(await readFrames(host, runId)).toMatchObject([{ data: { data: { code: "INCOMPLETE_PAYLOAD" } } }]);
});

/** A controller of its own, which can be killed. */
function startKeeper(runsDir: string) {
  const keeper: ChildProcess = fork(join(import.meta.dirname, "../../test/support/engine-keeper.ts"), [runsDir], {
    execArgv: [],
  });
  const started: number[] = [];
  onTestFinished(() => {
    keeper.kill("SIGKILL");
    for (const pid of started) endGroup(pid);
  });
  return {
    async start(steps: EngineStep[], attachment?: string): Promise<{ runId: string; pid: number }> {
      const runId = randomUUID();
      keeper.send({ runId, steps, ...(attachment && { attachment }) } satisfies EngineOrder);
      const [{ pid }] = (await once(keeper, "message")) as [{ pid: number }];
      started.push(pid);
      return { runId, pid };
    },
    async kill() {
      keeper.kill("SIGKILL");
      await once(keeper, "exit");
    },
  };
}
