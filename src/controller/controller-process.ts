import { MAIN_QUIT_MS } from "#ipc/quit-budget.ts";
import type { ParentChannel } from "#platform/child.ts";
import type { Controller } from "./controller.ts";
import type { StartExecution } from "./worker.ts";
import { startWorker } from "./worker.ts";

/** Makes this process the controller, for as long as main needs it. Without a run side it serves everything but runs. */
export async function runController(
  channel: ParentChannel,
  dataDir: string,
  startExecution?: StartExecution,
): Promise<void> {
  try {
    closeWithMain(await startWorker(channel, dataDir, startExecution && { startExecution }));
  } catch (error) {
    const reason = error instanceof Error ? error.message : "Unknown error";
    // The open channel would keep the process alive, and main waiting.
    process.stderr.write(`Local controller startup failed: ${reason}\n`, () => process.exit(1));
  }
}

/** When main is gone without a word, the controller closes as if it had been asked to: no engine works on for nobody. */
function closeWithMain(controller: Controller): void {
  // The channel's own answer to that is to end the process at once.
  process.removeAllListeners("disconnect");
  process.once("disconnect", async () => {
    // Whoever read its log may be gone as well, and a failed write would end the process in the middle.
    process.stderr.on("error", () => {});
    // As long as main would have waited. It also keeps the process alive until then.
    setTimeout(() => process.exit(1), MAIN_QUIT_MS);
    await controller.close();
    process.exit();
  });
}
