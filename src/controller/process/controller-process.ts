import type { ControllerStartupFailure } from "#ipc/controller-status.ts";
import { MAIN_QUIT_MS } from "#ipc/quit-budget.ts";
import type { ParentChannel } from "#platform/types.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Controller } from "../facade/controller.ts";
import { NewerData } from "../storage/database.ts";
import type { WorkerOptions } from "./worker.ts";
import { startWorker } from "./worker.ts";

const REASON_MS = 200;

/** Makes this process the controller, for as long as main needs it. Without a run side it serves everything but runs. */
export async function runController(channel: ParentChannel, dataDir: string, options?: WorkerOptions): Promise<void> {
  let controller: Controller | undefined;
  channel.onGone(() => void endAlone(controller));
  try {
    controller = await startWorker(channel, dataDir, options);
  } catch (error) {
    const reason = sentenceOf(error, "Unknown error");
    process.stderr.write(`Local controller startup failed: ${reason}\n`);
    const failure: ControllerStartupFailure = { startupFailed: reason };
    if (error instanceof NewerData) failure.isLasting = true;
    channel.post(failure);
    // The open channel would keep the process alive, and main waiting. It gets a moment to carry the reason.
    setTimeout(() => process.exit(1), REASON_MS);
  }
}

/** Without main the controller closes as if it had been asked to: no engine works on for nobody. */
async function endAlone(controller: Controller | undefined): Promise<void> {
  // Whoever read its log may be gone as well, and a failed write would end the process in the middle.
  process.stderr.on("error", () => {});
  // As long as main would have waited. It also keeps the process alive until then.
  setTimeout(() => process.exit(1), MAIN_QUIT_MS);
  await controller?.close();
  process.exit();
}
