import { MAIN_QUIT_MS } from "#ipc/quit-budget.ts";
import type { Log } from "#lib/log.ts";
import { endsInTime } from "./ends-in-time.ts";

/** Pages that do not hand over what they store must not keep the application from quitting. */
const FLUSH_MS = 5_000;

export type ShutdownSteps = {
  closeStreams(): void;
  flushStorage(): Promise<void>;
  closeController(): Promise<void>;
  log: Log;
};

/** The drain that a quit runs: once, whoever asks, and without ever failing. */
export function createShutdown(steps: ShutdownSteps, { timeoutMs = MAIN_QUIT_MS } = {}): () => Promise<void> {
  let drained: Promise<void> | undefined;
  return () => {
    drained ??= drain(steps, timeoutMs);
    return drained;
  };
}

async function drain(steps: ShutdownSteps, timeoutMs: number): Promise<void> {
  try {
    steps.closeStreams();
  } catch (error) {
    steps.log("Shutdown: closing streams failed.", error);
  }
  await flushInTime(steps);
  try {
    const closed = await endsInTime(timeoutMs, () => steps.closeController());
    if (!closed) steps.log("Shutdown: the controller did not close in time.");
  } catch (error) {
    steps.log("Shutdown: the controller failed to close.", error);
  }
}

/** Stores what the pages keep, before the application ends. Never fails. */
export async function flushInTime({ flushStorage, log }: Pick<ShutdownSteps, "flushStorage" | "log">): Promise<void> {
  try {
    if (!(await endsInTime(FLUSH_MS, flushStorage))) throw new Error("It took too long.");
  } catch (error) {
    log("Shutdown: flushing storage failed.", error);
  }
}
