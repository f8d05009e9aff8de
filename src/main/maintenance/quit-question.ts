import type { MaintenanceTask } from "#ipc/maintenance.ts";
import type { Log } from "#lib/log.ts";
import type { Platform } from "#platform/types.ts";
import { endsInTime } from "../lifecycle/ends-in-time.ts";
import type { MaintenanceTasks } from "./maintenance-tasks.ts";

/** The next backup to the same folder removes what is left then. */
const TIDY_MS = 10_000;

/** What would be lost with each task. The others can be cut off without harm. */
const QUESTIONS: { [Task in MaintenanceTask["task"]]?: { message: string; detail: string } } = {
  exportBackup: {
    message: "Quit while the backup is being saved?",
    detail: "There will be no backup then.",
  },
  restoreBackup: {
    message: "Quit while the backup is being restored?",
    detail: "Your data will stay as it was before.",
  },
  reclaimWorkspace: {
    message: "Quit while workspace files are being reclaimed?",
    detail: "Some of them are gone already. Reclaim the workspace again later to remove the rest.",
  },
};

type QuitQuestionOptions = {
  tasks: Pick<MaintenanceTasks, "abandon" | "underWay">;
  message: Platform["message"];
  log: Log;
};

/** Asks the person before the application ends in the middle of work on its data. */
export class QuitQuestion {
  readonly #options: QuitQuestionOptions;
  #open: Promise<boolean> | null = null;

  constructor(options: QuitQuestionOptions) {
    this.#options = options;
  }

  get isNeeded(): boolean {
    const { underWay } = this.#options.tasks;
    return underWay !== null && QUESTIONS[underWay] !== undefined;
  }

  /** Whether the application may end now. Never fails. */
  mayEnd(): Promise<boolean> {
    if (!this.isNeeded) return Promise.resolve(true);
    this.#open ??= this.#ask().finally(() => {
      this.#open = null;
    });
    return this.#open;
  }

  async #ask(): Promise<boolean> {
    const { log, message, tasks } = this.#options;
    const question = QUESTIONS[tasks.underWay!]!;
    const buttons = ["Keep going", "Quit"];
    if ((await message({ type: "warning", ...question, buttons, default: 0, cancel: 0 })) !== 1) return false;
    await endsInTime(TIDY_MS, () => tasks.abandon()).catch((error) => log("A backup was cut off and left.", error));
    return true;
  }
}
