/*
 * Drives `BackupActions` through a real `Maintenance`, while the dialogs, the controller, the
 * worker and the tasks are mocks. By default the person picks a folder and agrees to every
 * question, and the controller stops when asked; each test changes one or two of these answers and
 * checks which tasks ran and whether the controller was stopped or the application restarted.
 */
import { expect, test, vi } from "vitest";
import type { MaintenanceTask } from "#ipc/maintenance.ts";
import type { Platform } from "#platform/types.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { Maintenance } from "../maintenance/maintenance.ts";
import type { RunTask } from "../maintenance/maintenance-tasks.ts";
import { BackupActions } from "./backup-actions.ts";

/**
 * What each task resolves to, by its name, so that a test need not set up results itself.
 */
const RESULTS = {
  exportBackup: { path: "/disk/Tarn-Local-1", leftOut: 2 },
  removeCutOffBackups: null,
  validateBackup: null,
  restoreBackup: { previousPath: "/old" },
  reclaimWorkspace: null,
  removeEarlier: null,
};

function actions() {
  // 1 is the index of the second button, the one that agrees; 0 is Cancel.
  const message = vi.fn<Platform["message"]>(async () => 1);
  const chooseFolder = vi.fn<Platform["chooseFolder"]>(async () => "/disk");
  const controller = { maintenanceShutdown: vi.fn(async () => {}) };
  const worker = { isGivenUp: false, suspendRecovery() {}, resumeRecovery() {} };
  const restart = vi.fn();
  const maintenance = new Maintenance({
    controller,
    worker,
    flushStorage: async () => {},
    message,
    restart,
    log() {},
  });
  const runTask = vi.fn(async ({ task }: MaintenanceTask) => RESULTS[task] as unknown);
  const platform = { chooseFolder, message };
  const options = { appVersion: "1", dataDir: "/data", maintenance, platform, runTask: runTask as RunTask };
  return {
    backup: new BackupActions(options),
    chooseFolder,
    controller,
    maintenance,
    message,
    restart,
    runTask,
    worker,
  };
}

test("while a dialog is open nothing else begins, and a cancelled one changes nothing", async () => {
  const { backup, chooseFolder, controller, maintenance, message } = actions();
  // Keeps the folder dialog open until the test resolves it, so that the calls in between meet an
  // export that is under way.
  const folder = Promise.withResolvers<string | null>();
  chooseFolder.mockReturnValueOnce(folder.promise);
  const saving = backup.export();
  await expect(backup.restore()).rejects.toThrow("A backup operation is already in progress.");
  await expect(maintenance.alone(async () => {})).rejects.toThrow("Another app data operation is in progress.");
  folder.resolve(null);
  expect(await saving).toEqual({ cancelled: true });
  // The folder is chosen this time, and the question after it is answered with Cancel.
  message.mockResolvedValueOnce(0);
  expect(await backup.restore()).toEqual({ cancelled: true });
  expect(controller.maintenanceShutdown).not.toHaveBeenCalled();
});

test("a backup is saved also while threads work, which then go on", async () => {
  const { backup, controller, message, restart, runTask } = actions();
  // Holds for every call, as both the export and the restore below must meet a controller that
  // refuses to stop.
  controller.maintenanceShutdown.mockRejectedValue(new WorkerRequestError("Finish the runs.", "rejected"));
  expect(await backup.export()).toEqual({ cancelled: false, path: "/disk/Tarn-Local-1" });
  // Comparing the whole list of calls also proves that no save was begun before the controller
  // refused.
  expect(runTask.mock.calls).toEqual([[expect.objectContaining({ destination: "/disk", isInUse: true })]]);
  expect(message.mock.lastCall![0]).toMatchObject({ message: "Backup saved.", buttons: ["OK"] });
  expect(restart).not.toHaveBeenCalled();
  await expect(backup.restore()).rejects.toThrow("Finish the runs.");
  // The validation did run, since it comes before the controller is stopped, so only the restore
  // task is ruled out.
  expect(runTask).not.toHaveBeenCalledWith(expect.objectContaining({ task: "restoreBackup" }));
});

test("a backup that is damaged leaves the application running", async () => {
  const { backup, controller, runTask } = actions();
  // The first task of a restore is the validation, so its failure must end the restore before any
  // shutdown is asked for.
  runTask.mockRejectedValue(new Error("Damaged."));
  await expect(backup.restore()).rejects.toThrow("Damaged.");
  expect(controller.maintenanceShutdown).not.toHaveBeenCalled();
});

test("a backup can be restored although the controller does not start any more", async () => {
  const { backup, controller, restart, worker } = actions();
  controller.maintenanceShutdown.mockRejectedValue(new WorkerRequestError("Disconnected.", "rejected"));
  // The shutdown is refused with the same kind of error as for busy threads; this flag is what
  // lets the restore go on all the same.
  worker.isGivenUp = true;
  expect(await backup.restore()).toEqual({ cancelled: false, path: "/disk" });
  expect(restart).toHaveBeenCalled();
});
