import type { Log } from "#lib/log.ts";
import type { Platform } from "#platform/types.ts";
import type { ControllerApi } from "../controller-api/controller-api.ts";
import type { WorkerClient } from "../controller-client/worker-client.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { flushInTime } from "../lifecycle/shutdown.ts";

type MaintenanceOptions = {
  controller: Pick<ControllerApi, "maintenanceShutdown">;
  worker: Pick<WorkerClient, "isGivenUp" | "suspendRecovery" | "resumeRecovery">;
  flushStorage(): Promise<void>;
  message: Platform["message"];
  /** Starts the application anew and ends this process at once. */
  restart(): void;
  log: Log;
};

type StoppedWork<Result> = {
  /** Its dialogs included: the application ends as soon as it is done. */
  work(): Promise<Result>;
  /** What the person reads when it failed. */
  failure(reason: string): { message: string; detail: string };
  /** What the person reads when the application could not start anew, after a sentence that says how far it came. */
  stranded: { done: string; advice: string };
};

/** Work on the app data, for which the controller has to stop. There is never more than one at a time. */
export class Maintenance {
  readonly #options: MaintenanceOptions;
  #isTaken = false;

  constructor(options: MaintenanceOptions) {
    this.#options = options;
  }

  /** Runs the action, its dialogs included, unless another one is open. */
  async alone<Result>(action: () => Promise<Result>): Promise<Result> {
    if (this.#isTaken) throw new Error("Another app data operation is in progress. Finish its dialog first.");
    this.#isTaken = true;
    try {
      return await action();
    } finally {
      this.#isTaken = false;
    }
  }

  /**
   * Stops the controller, does the work, and starts the application anew, whatever came of it. Fails with a
   * `ControllerBusy` when the controller does not stop now: then nothing has happened, and it goes on.
   */
  async withControllerStopped<Result>({ work, failure, stranded }: StoppedWork<Result>): Promise<Result> {
    const problem = await this.#stopController();
    let progress = "The controller is stopped.";
    try {
      if (problem) throw problem;
      const result = await work();
      progress = stranded.done;
      return result;
    } catch (error) {
      const texts = failure(error instanceof Error ? error.message : "");
      await this.#options.message({ type: "error", ...texts, buttons: ["Restart"], default: 0, cancel: 0 });
      throw error;
    } finally {
      await this.#restart(`${progress} ${stranded.advice}`);
    }
  }

  /** Gives what went wrong when it may have stopped all the same. */
  async #stopController(): Promise<unknown> {
    const { controller, worker } = this.#options;
    worker.suspendRecovery();
    // Whose data is damaged needs a restore most.
    if (worker.isGivenUp) return null;
    try {
      await controller.maintenanceShutdown();
      return null;
    } catch (error) {
      if (!(error instanceof WorkerRequestError) || error.acceptance !== "rejected") return error;
      worker.resumeRecovery();
      throw new ControllerBusy(error.message);
    }
  }

  async #restart(detail: string): Promise<void> {
    const { log, message, restart } = this.#options;
    await flushInTime(this.#options);
    try {
      restart();
    } catch (error) {
      log("The application could not start anew.", error);
      const buttons = ["OK"];
      await message({
        type: "error",
        message: "Tarn Local could not restart.",
        detail,
        buttons,
        default: 0,
        cancel: 0,
      });
    }
  }
}

/** The controller has work that it does not give up. */
export class ControllerBusy extends Error {}
