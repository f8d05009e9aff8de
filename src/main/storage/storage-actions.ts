/*
 * Reports what threads take on the disk and deletes what is no longer wanted. Sizes and states
 * come from the controller, while the deleting is done by tasks that run under maintenance.
 * Reclaiming a workspace goes in a fixed order: measure, refuse, ask, stop the controller, delete,
 * tell. Up to the person's consent nothing has been changed, so a refusal or a cancel needs no
 * undoing.
 */
import type { OperationReply } from "#ipc/operations.ts";
import type { StorageUsage, StorageWorkspace } from "#ipc/storage.ts";
import type { Platform } from "#platform/types.ts";
import type { ControllerApi } from "../controller-api/controller-api.ts";
import type { Maintenance } from "../maintenance/maintenance.ts";
import type { RunTask } from "../maintenance/maintenance-tasks.ts";

type StorageOptions = {
  dataDir: string;
  controller: Pick<ControllerApi, "storageUsage" | "delivery.state" | "workspace.changes">;
  maintenance: Pick<Maintenance, "alone" | "withControllerStopped">;
  /**
   * Does the actual removal, given the data folder and what to remove from it.
   */
  runTask: RunTask;
  platform: Pick<Platform, "message">;
};

/** The person sees what threads take on the disk, and gets back what archived ones keep. */
export class StorageActions {
  readonly #options: StorageOptions;

  constructor(options: StorageOptions) {
    this.#options = options;
  }

  usage(): Promise<StorageUsage> {
    return this.#options.controller.storageUsage();
  }

  /** Nobody works with that data, so the application goes on meanwhile. */
  removeEarlier(path: string): Promise<null> {
    const { dataDir, maintenance, runTask } = this.#options;
    return maintenance.alone(() => runTask({ task: "removeEarlier", dataDir, path }));
  }

  /**
   * Gives cancelled as true or false for the person's choice; a workspace that is missing, blocked
   * or unreadable rejects with the reason instead.
   */
  reclaim(workspaceId: string): Promise<OperationReply<"app.storage.reclaim">> {
    const { dataDir, maintenance, platform, runTask } = this.#options;
    return maintenance.alone(async () => {
      // Measured again here, since the list the person chose from may be out of date by now.
      const workspace = (await this.usage()).workspaces.find(({ id }) => id === workspaceId);
      if (!workspace) throw new Error("Workspace not found. Refresh storage usage.");
      // A block is named before a read error when a workspace has both.
      const reason = workspace.blocked ?? workspace.error;
      if (reason) throw new Error(reason);
      // Resolves to the index of the pressed button. Cancel is both the default and the cancel
      // button, so deleting takes a deliberate choice.
      const answer = await platform.message({
        type: "warning",
        message: `Reclaim workspace files for “${workspace.title}”?`,
        detail: (await this.#undelivered(workspace.threadId)) + whatGoes(workspace),
        buttons: ["Cancel", "Reclaim and restart"],
        default: 0,
        cancel: 0,
      });
      if (answer !== 1) return { cancelled: true };
      return maintenance.withControllerStopped({
        work: async () => {
          // The files are dealt with even if Docker can't be reached; the flag then only adds a
          // sentence to the message below.
          const { isGoneFromDocker } = await runTask({ task: "reclaimWorkspace", dataDir, workspaceId });
          const later = isGoneFromDocker
            ? ""
            : " Docker does not answer: what the thread keeps there is removed once it does.";
          // Awaited as part of the work, so the person has answered it before the work counts as
          // done.
          await platform.message({
            type: "info",
            message: "Workspace files reclaimed.",
            detail: `Thread history and original source files were kept.${later} Tarn Local will restart now.`,
            buttons: ["Restart"],
            default: 0,
            cancel: 0,
          });
          return { cancelled: false };
        },
        // An empty reason becomes "Unexpected error.", so that the text still starts with a
        // sentence. The warning about files already removed is needed because the task may fail
        // halfway.
        failure: (reason) => ({
          message: "Workspace cleanup could not finish.",
          detail: `${reason || "Unexpected error."} Some workspace files may already have been removed. Thread history and source folders were retained. Restart, then refresh Storage and retry the archived workspace.`,
        }),
        stranded: {
          done: "Workspace cleanup completed.",
          advice: "Quit and reopen Tarn Local manually. Thread history and source folders were retained.",
        },
      });
    });
  }

  /** Names work that may be nowhere else. */
  async #undelivered(threadId: string): Promise<string> {
    const { controller } = this.#options;
    // Its project's folder may be gone.
    const delivery = await controller["delivery.state"]({ threadId }).catch(() => null);
    // In a project with git, one repository with uncommitted changes is enough for the warning,
    // and the comparison below is skipped. Without a delivery state the code goes on to that
    // comparison.
    if (delivery?.kind === "git")
      return delivery.repos.some(({ uncommitted }) => uncommitted)
        ? "This thread has changes that were never committed.\n\n"
        : "";
    // A failure here gives null, and so no warning: the question is still asked, with the general
    // list of losses.
    const changes = await controller["workspace.changes"]({ threadId }).catch(() => null);
    if (changes?.status !== "ok" || changes.counts.total === 0) return "";
    // Changes exist at this point. A null delivery means its state could not be read, which gets
    // the stronger warning.
    return delivery
      ? "This thread has changes that were never applied to your folder.\n\n"
      : "This thread has changes. Its project’s folder is not connected, so they may be nowhere else.\n\n";
  }
}

/**
 * The recovery copies are added to the workspace's own size, but Docker's share stands apart and
 * is left out when it is zero. With 3.5 MB of files, no recovery copies and 1 MB in Docker, the
 * text has "3.5 MB" and "(1.0 MB)".
 */
function whatGoes({ bytes, dockerBytes, recoveryBytes }: StorageWorkspace): string {
  const inDocker = dockerBytes > 0 ? ` (${megabytes(dockerBytes)})` : "";
  return [
    `This removes approximately ${megabytes(bytes + recoveryBytes)} of workspace files and retained recovery copies, and what the thread’s containers, databases and other services keep in Docker${inDocker}.`,
    "All edits, unpublished files, commits and service data that exist only in this workspace will be lost.",
    "Thread history, published artifacts, your original source folder and Docker images are kept.",
    "All previews and terminals close and Tarn Local restarts.",
    "Unarchiving and continuing this thread creates a fresh copy; reconnect the source folder first if it is unavailable.",
    "Back up app data first if you need these files, and export databases with their own dump tools.",
  ].join(" ");
}

/**
 * Counts 1,024 × 1,024 bytes to the megabyte and keeps one decimal: 3,670,016 bytes give "3.5 MB",
 * and 50,000 give "0.0 MB".
 */
function megabytes(bytes: number): string {
  return `${(bytes / 1_024 ** 2).toFixed(1)} MB`;
}
