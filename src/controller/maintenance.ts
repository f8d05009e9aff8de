import { type MaintenanceReply, type MaintenanceTask, maintenanceTask } from "#ipc/maintenance.ts";
import { completeEnvironment } from "#lib/agent-engines/login-shell.ts";
import { parentChannel } from "#platform/child.ts";
import { exportBackup, removeCutOffBackups } from "./backups/export-backup.ts";
import { restoreBackup } from "./backups/restore-backup.ts";
import { validateBackup } from "./backups/validate-backup.ts";
import { sentenceOf } from "./base/sentence-of.ts";
import { reclaimArchived } from "./runtime/reclaim-archived.ts";
import { removeEarlier } from "./runtime/remove-earlier.ts";

// Main starts this program for one task on the app data, while no controller has it to itself.
const channel = parentChannel();
// Whoever starts the application again must find nobody else at work. Every task may be cut off at any moment.
channel?.onGone(() => process.exit(1));
channel?.onMessage(async (message) => channel.post(await answer(message)));

async function answer(message: unknown): Promise<MaintenanceReply> {
  try {
    return { ok: true, value: await run(maintenanceTask.parse(message)) };
  } catch (error) {
    return { ok: false, error: sentenceOf(error, "An unexpected error occurred.") };
  }
}

async function run(task: MaintenanceTask): Promise<unknown> {
  switch (task.task) {
    case "exportBackup":
      return exportBackup(task);
    case "removeCutOffBackups":
      return removeCutOffBackups(task.destination).then(() => null);
    case "validateBackup":
      return validateBackup(task.source).then(() => null);
    case "restoreBackup":
      // It needs the person's Git for the wiki.
      await completeEnvironment(process.env);
      return restoreBackup(task);
    case "reclaimWorkspace":
      return reclaimArchived(task);
    case "removeEarlier":
      return removeEarlier(task).then(() => null);
  }
}
