import { statfs } from "node:fs/promises";
import { DISK_FULL_HOLDS_RUN } from "#shared/disk-full.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { CoordinatorOptions } from "./services.ts";

/** An engine needs more than this to write down what it does. */
const LEAST_ROOM = 65_536;

/** Tells the person while a run stands still because the disk is full. */
export class FullDisk {
  readonly #options: Pick<CoordinatorOptions, "activity" | "database">;
  readonly #run: Pick<Run, "id" | "threadId">;
  #isTold = false;

  constructor(options: Pick<CoordinatorOptions, "activity" | "database">, run: Pick<Run, "id" | "threadId">) {
    this.#options = options;
    this.#run = run;
  }

  /** To be called whenever the run has nothing new. It tells again each time, for windows that come to the thread later. */
  async look(): Promise<void> {
    const { bavail, bsize } = await statfs(this.#options.database.dataDir);
    const isFull = bavail * bsize < LEAST_ROOM;
    if (!isFull && !this.#isTold) return;
    this.#isTold = isFull;
    const { activity } = this.#options;
    const { id, threadId } = this.#run;
    if (isFull) activity.hold(threadId, id, DISK_FULL_HOLDS_RUN);
    else activity.activity(threadId, id, null);
  }
}
