import type { Database } from "../storage/database.ts";
import type { Admission } from "./admission.ts";

/** Refuses while anything may still write to the app data. It waits for nothing, so no work begins behind its back. */
export function assertMaintenanceIdle(admission: Admission, { sqlite }: Database): void {
  const liveRun = "SELECT 1 FROM runs WHERE status IN ('queued', 'preparing', 'running') LIMIT 1";
  if (admission.isClosing || admission.isBusy || sqlite.prepare(liveRun).get()) {
    throw new Error(
      "Finish or cancel active runs and wait for file operations to finish before backing up or restoring app data.",
    );
  }
}
