import type { MaintenanceResult, MaintenanceTask } from "#ipc/maintenance.ts";
import { maintenanceReply, maintenanceResults } from "#ipc/maintenance.ts";
import type { Child } from "#platform/types.ts";

/** Runs one task on the app data in a process of its own, which ends with it. */
export type RunTask = <Task extends MaintenanceTask>(task: Task) => Promise<MaintenanceResult<Task["task"]>>;

/** The tasks on the app data, and which of them is under way. */
export class MaintenanceTasks {
  readonly #spawn: () => Child;
  #current: { task: MaintenanceTask; child: Child; isAbandoned: boolean } | null = null;

  constructor(spawn: () => Child) {
    this.#spawn = spawn;
  }

  get underWay(): MaintenanceTask["task"] | null {
    return this.#current?.task.task ?? null;
  }

  readonly run: RunTask = async (task) => {
    const current = { task, child: this.#spawn(), isAbandoned: false };
    const { child } = current;
    this.#current = current;
    const answer = new Promise<unknown>((resolve, reject) => {
      child.onMessage(resolve);
      child.onExit(() => {
        if (!current.isAbandoned) reject(new Error("The work on the app data stopped unexpectedly. Try again."));
      });
    });
    child.post(task);
    try {
      const reply = maintenanceReply.parse(await answer);
      if (!reply.ok) throw new Error(reply.error);
      return maintenanceResults[task.task].parse(reply.value) as MaintenanceResult<(typeof task)["task"]>;
    } finally {
      this.#current = null;
      child.kill();
    }
  };

  /** Cuts off what is under way. Whoever waits for it hears nothing more, since the application ends. */
  async abandon(): Promise<void> {
    const current = this.#current;
    if (!current) return;
    current.isAbandoned = true;
    const { child, task } = current;
    const gone = new Promise((resolve) => child.onExit(resolve));
    child.kill();
    await gone;
    this.#current = null;
    if (task.task === "exportBackup") await this.run({ task: "removeCutOffBackups", destination: task.destination });
  }
}
