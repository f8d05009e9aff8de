/*
 * Leads the person through saving or restoring the application's data: choose a folder, confirm,
 * run the task with the controller stopped, and tell the result. Both ways pass through one guard,
 * so a second operation is refused while the first has a dialog open or a task running. Cancelling
 * at the folder or the question ends the operation before any task runs. The two differ when the
 * controller is busy: an export is then made while work goes on, whereas a restore fails.
 */
import type { OperationReply } from "#ipc/operations.ts";
import type { Platform } from "#platform/types.ts";
import { ControllerBusy, type Maintenance } from "../maintenance/maintenance.ts";
import type { RunTask } from "../maintenance/maintenance-tasks.ts";

type BackupOptions = {
  dataDir: string;
  appVersion: string;
  maintenance: Pick<Maintenance, "alone" | "withControllerStopped">;
  runTask: RunTask;
  platform: Pick<Platform, "chooseFolder" | "message">;
};
type Question = { type: "info" | "warning"; message: string; detail: string; button: string };
type Reply = OperationReply<"app.backup.export">;

const STRANDED = "Quit and reopen Tarn Local manually.";

/** The person saves a copy of the application's data, and puts one in the place of what is there. */
export class BackupActions {
  readonly #options: BackupOptions;
  #isRunning = false;

  constructor(options: BackupOptions) {
    this.#options = options;
  }

  export(): Promise<Reply> {
    return this.#alone(async () => {
      const { appVersion, dataDir, maintenance, platform, runTask } = this.#options;
      const destination = await platform.chooseFolder({
        title: "Choose where to save the backup",
        button: "Save here",
        create: true,
      });
      if (!destination) return { cancelled: true };
      const isConfirmed = await this.#confirm({
        type: "info",
        message: "Export a backup and restart Tarn Local?",
        detail:
          "Agents at work go on, and their work is in the backup as it stood. The backup includes local history and saved workspace files. Saved connection credentials, generated environment files, external project folders and environment databases are excluded. This backup is unencrypted; project files and transcripts may contain secrets. Tarn Local restarts when finished, unless agents are at work.",
        button: "Export and restart",
      });
      if (!isConfirmed) return { cancelled: true };

      // Shared by both ways of saving: `isInUse` tells the task whether the controller still runs,
      // and `button` tells the person whether a restart follows.
      const save = async ({ isInUse, note = "", button }: { isInUse: boolean; note?: string; button: string }) => {
        const { leftOut, path } = await runTask({ task: "exportBackup", appVersion, dataDir, destination, isInUse });
        // Awaited, so the work does not count as done until the person has answered the dialog.
        await this.#tell("Backup saved.", path + leftOutNote(leftOut) + note, button);
        return { cancelled: false, path };
      };
      try {
        return await maintenance.withControllerStopped({
          work: () => save({ isInUse: false, button: "Restart" }),
          failure,
          stranded: { done: "The backup was saved.", advice: STRANDED },
        });
      } catch (error) {
        // Only a busy controller leads to the second way of saving; any other error goes to the
        // caller. The second save runs outside `withControllerStopped` but still inside the guard,
        // and its own failure rejects the export.
        if (!(error instanceof ControllerBusy)) throw error;
        // Whoever has agents at work all day needs a backup most.
        return save({
          isInUse: true,
          note: "\n\nWork went on meanwhile, so Tarn Local did not restart. In the backup, that work ends where it stood, and files that were just being written, such as databases, may be incomplete.",
          button: "OK",
        });
      }
    });
  }

  restore(): Promise<Reply> {
    return this.#alone(async () => {
      const { dataDir, maintenance, platform, runTask } = this.#options;
      const source = await platform.chooseFolder({
        title: "Choose a Tarn Local backup folder",
        button: "Choose backup",
        create: false,
      });
      if (!source) return { cancelled: true };
      const isConfirmed = await this.#confirm({
        type: "warning",
        message: "Replace this device’s Tarn Local data?",
        detail:
          "The current data folder will be preserved beside the restored folder. Saved connections must be reconnected and project folders moved separately. Environment databases are excluded; import their dumps into the rebuilt environments. Tarn Local restarts when finished.",
        button: "Restore and restart",
      });
      if (!isConfirmed) return { cancelled: true };
      // While the application can still go on as it is.
      await runTask({ task: "validateBackup", source });
      // Nothing here catches a `ControllerBusy` as `export` does, so the data folder is not
      // replaced while agents are at work; the person gets the error instead.
      return maintenance.withControllerStopped({
        work: async () => {
          const { previousPath } = await runTask({ task: "restoreBackup", dataDir, source });
          await this.#tell(
            "Backup restored.",
            `Previous data preserved at ${previousPath}. Reconnect saved connections and project folders in Settings. Environment databases were not restored; import your database dumps into the rebuilt environments.`,
            "Restart",
          );
          // The path is that of the backup that was chosen; where the previous data went is told
          // only in the dialog.
          return { cancelled: false, path: source };
        },
        failure,
        stranded: { done: "The backup was restored.", advice: STRANDED },
      });
    });
  }

  /**
   * There are two locks: the flag refuses a second export or restore with a message of its own,
   * and `maintenance.alone` keeps out other operations on the application's data.
   */
  async #alone(action: () => Promise<Reply>): Promise<Reply> {
    // Thrown before the `try`, so a refused call does not clear the flag of the one that is
    // running.
    if (this.#isRunning) throw new Error("A backup operation is already in progress.");
    this.#isRunning = true;
    try {
      // The `await` is needed: without it, `finally` would clear the flag as soon as the action
      // had begun.
      return await this.#options.maintenance.alone(action);
    } finally {
      this.#isRunning = false;
    }
  }

  async #confirm({ button, ...question }: Question): Promise<boolean> {
    const { platform } = this.#options;
    // Cancel is button 0, the default and also the answer for a dismissed dialog, so only a press
    // of the second button gives 1 and counts as a yes.
    return (await platform.message({ ...question, buttons: ["Cancel", button], default: 0, cancel: 0 })) === 1;
  }

  async #tell(message: string, detail: string, button: string): Promise<void> {
    await this.#options.platform.message({
      type: "info",
      message,
      detail,
      buttons: [button],
      default: 0,
      cancel: 0,
    });
  }
}

/**
 * Begins with a blank line because it is appended straight to the path. A count of 0 adds nothing,
 * 1 gives "One file or link", and 2 gives "2 files and links".
 */
function leftOutNote(count: number): string {
  if (count === 0) return "";
  const what = count === 1 ? "One file or link" : `${count} files and links`;
  return `\n\n${what} in the workspaces of threads could not be copied, such as links to programs of their sandboxes.`;
}

/**
 * Given to `withControllerStopped` by both operations, so the text names neither; an empty reason
 * gets the general sentence.
 */
function failure(reason: string): { message: string; detail: string } {
  return {
    message: "The backup operation could not finish.",
    detail: reason || "An unexpected error occurred.",
  };
}
