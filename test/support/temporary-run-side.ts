import { join } from "node:path";
import { expect, onTestFinished, vi } from "vitest";
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { CoordinatorOptions } from "../../src/controller/execution/coordinator/services.ts";
import type { RunSide, Script } from "./run-side.ts";
import { openRunSide } from "./run-side.ts";
import { scriptedEngines } from "./scripted-engine.ts";
import { temporaryFolder } from "./temporary-folder.ts";

export type TemporaryRunSide = RunSide & { engine: EngineHost; log: string[] };

/** A run side for the running test, over a data directory of its own unless one is given. */
export async function temporaryRunSide({
  dataDir,
  ...options
}: Partial<CoordinatorOptions> & { dataDir?: string } = {}): Promise<TemporaryRunSide> {
  const directory = dataDir ?? join(await temporaryFolder(), "controller");
  const { host: engine } = await scriptedEngines({ runsDir: join(directory, "engine-runs") });
  const log: string[] = [];
  const side = await openRunSide(directory, engine, { log: (message) => log.push(message), ...options });
  onTestFinished(async () => {
    await side.coordinator.close();
    side.database.close();
  });
  return { ...side, engine, log };
}

/** What a run's row says of its end, and its last event. */
export function endOf({ bus, runs }: RunSide, { id }: { id: string }) {
  const { status, errorMessage, nextSeq } = runs.get(id);
  const last = bus.read(id, nextSeq - 1)[0]?.event;
  const told =
    last?.kind === "error" ? last.data.code : last?.kind === "done" ? last.data.result.finalMessage : last?.kind;
  return [status, errorMessage, told];
}

const status = (label: string) => ({ kind: "status", data: { label } });
/** The first thing that an engine does, so that tests see it work. */
export const working = { write: status("Working") };
export const worksOn: Script = [[working, { hang: true }]];
/** Pauses on the question "q". */
export const asks: Script = [
  [working, { pause: "q" }],
  [working, { done: "Thanks." }],
];
export const yes = { token: "q", decision: "answer", text: "Yes" } as const;

export const atWork = ({ bus }: RunSide, { id }: { id: string }) =>
  vi.waitFor(() => expect(bus.read(id).some(({ event }) => event.kind === "status")).toBe(true));

export const paused = ({ engine, runs }: TemporaryRunSide, { id }: { id: string }) =>
  vi.waitFor(() => expect([runs.suspendCheckpoint(id)?.ask.token, engine.isRunning(id)]).toEqual(["q", false]));
