import { sleep } from "#shared/waiting.ts";
import type { ControllerConnection } from "../../base/connection/controller-connection.ts";

/**
 * Waits before a retry, and on until the controller is back: main refuses changes while it restarts, and a refusal would
 * end the retries. Main may also have given up restarting it.
 */
export function createRetrySleep({ status, refresh }: Pick<ControllerConnection, "status" | "refresh">) {
  return async (ms: number, signal: AbortSignal): Promise<void> => {
    await sleep(ms, signal);
    await refresh(); // the status on hand may be from before the crash
    while (!signal.aborted && status.value.state !== "connected" && !status.value.canRetry) await sleep(ms, signal);
  };
}
