import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { Run } from "../../storage/runs/run.ts";

/** By then the host has forced a cancelled engine to end. */
const ENGINE_STOP_MS = 6_000;
const LOOK_MS = 1_000;

type StopEngineOptions = {
  engine: EngineHost;
  log: Log;
  /** Nobody waits any more. */
  isClosed(): boolean;
};

/** Ends a run's engine that still works: an agent must not go on, unseen and paid, once its run has ended. Never fails. */
export async function stopEngine(
  { id, engineGeneration }: Run,
  { engine, log, isClosed }: StopEngineOptions,
): Promise<void> {
  if (!engine.isRunning(id)) return;
  const late = timeLimit(ENGINE_STOP_MS);
  try {
    if (!isClosed()) await engine.cancel(id, engineGeneration);
    while (engine.isRunning(id) && !isClosed() && !late.aborted) await engine.waitForChange(id, LOOK_MS);
  } catch (error) {
    log(`Could not ask run ${id}'s engine to stop; it is killed.`, error);
  }
  engine.kill(id);
}
