import { MAIN_QUIT_MS } from "#ipc/quit-budget.ts";
import type { Log } from "../identity/log.ts";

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
  try {
    await steps.flushStorage();
  } catch (error) {
    steps.log("Shutdown: flushing storage failed.", error);
  }
  await closeController(steps, timeoutMs);
}

async function closeController(steps: ShutdownSteps, timeoutMs: number): Promise<void> {
  const late = Promise.withResolvers<void>();
  // The close has a limit of the same length. Armed first, this timer fires first, and the log says what happened.
  const timer = setTimeout(() => {
    steps.log("Shutdown: the controller did not close in time.");
    late.resolve();
  }, timeoutMs).unref();
  try {
    await Promise.race([steps.closeController(), late.promise]);
  } catch (error) {
    steps.log("Shutdown: the controller failed to close.", error);
  } finally {
    clearTimeout(timer);
  }
}
