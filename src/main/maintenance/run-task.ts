/*
 * Sends a task to a freshly spawned child and takes the first message back as the answer, checked
 * first as a reply and then against the result schema of that task.
 */
import type { MaintenanceResult, MaintenanceTask } from "#ipc/maintenance.ts";
import { maintenanceReply, maintenanceResults } from "#ipc/maintenance.ts";
import type { Child } from "#platform/types.ts";

/** Runs one task on the app data in a process of its own, which ends with it. */
export type RunTask = <Task extends MaintenanceTask>(task: Task) => Promise<MaintenanceResult<Task["task"]>>;

export function createRunTask(spawn: () => Child): RunTask {
  return async (task) => {
    const child = spawn();
    const answer = new Promise<unknown>((resolve, reject) => {
      child.onMessage(resolve);
      // Once a message has settled the promise this rejection changes nothing, so the exit that
      // follows the kill below goes unnoticed.
      child.onExit(() => reject(new Error("The work on the app data stopped unexpectedly. Try again.")));
    });
    child.post(task);
    try {
      const reply = maintenanceReply.parse(await answer);
      if (!reply.ok) throw new Error(reply.error);
      return maintenanceResults[task.task].parse(reply.value) as MaintenanceResult<(typeof task)["task"]>;
    } finally {
      child.kill();
    }
  };
}
