import type { Log } from "#lib/log.ts";
import { endsInTime } from "./ends-in-time.ts";

/** What a close of the controller leaves running: nothing at a quit, the agents' work at an update. */
export type CloseMode = "quit" | "update";

export type LifecycleSteps = {
  shutdown(): Promise<void>;
  suspendRecovery(): void;
  resumeRecovery(): void;
  setCloseMode(mode: CloseMode): Promise<void>;
  /** Ends the process without asking anybody again. */
  finish(): void;
  openWindow(): void;
  log: Log;
  updateModeTimeoutMs?: number;
};

export type Lifecycle = ReturnType<typeof createLifecycle>;

/** Governs how the application ends, and how it restarts into an update. */
export function createLifecycle(steps: LifecycleSteps) {
  const { log, updateModeTimeoutMs = 3_000 } = steps;
  let quitting = false;
  let finished = false;
  let updatePending: Promise<void> | null = null;

  async function closeMode(mode: CloseMode): Promise<void> {
    const answered = await endsInTime(updateModeTimeoutMs, () => steps.setCloseMode(mode));
    if (!answered) throw new Error("The controller did not answer in time.");
  }

  async function quit(): Promise<void> {
    try {
      steps.suspendRecovery();
      await updatePending;
      await steps.shutdown();
    } catch (error) {
      log("Quit: the drain failed.", error);
    }
    finished = true;
    steps.finish();
  }

  return {
    /** The application stays when its last window closes: agents go on working. */
    onWindowAllClosed(): void {},

    onActivate(): void {
      steps.openWindow();
    },

    /** Prepares the controller for an update, which then keeps agents and containers running. Never fails. */
    beginUpdateRestart(): Promise<void> {
      steps.suspendRecovery();
      updatePending ??= closeMode("update").catch((error) =>
        log("Update restart: the controller did not accept update mode.", error),
      );
      return updatePending;
    },

    /** Takes `beginUpdateRestart` back when the update could not be installed. */
    async cancelUpdateRestart(): Promise<void> {
      const pending = updatePending;
      if (!pending || quitting) return;
      await pending;
      if (quitting || updatePending !== pending) return;
      updatePending = null;
      await closeMode("quit").catch((error) =>
        log("Update restart failed: the controller did not return to quit mode.", error),
      );
      // A quit or another update that began meanwhile needs the recovery suspended.
      if (quitting || updatePending) return;
      steps.resumeRecovery();
      // The update may have closed the windows before it failed.
      steps.openWindow();
    },

    /** Holds every quit back until the drain is over. */
    onBeforeQuit(event: { veto(): void }): void {
      if (finished) return;
      event.veto();
      if (quitting) return;
      quitting = true;
      void quit();
    },
  };
}
