// Starts the scripted engines that it is told to, as a controller does, until it is killed.
import { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { EngineStep } from "./scripted-engine.ts";

export type EngineOrder = { runId: string; steps: EngineStep[]; attachment?: string };

process.on("disconnect", () => process.exit());

const host = new EngineHost({ engineDir: import.meta.dirname, runsDir: process.argv[2]! });
process.on("message", async ({ runId, ...payload }: EngineOrder) => {
  host.setRunEnvironment(runId, {});
  process.send!(await host.start(runId, 1, `${runId}-1`, payload));
});
