import { setImmediate as otherWork } from "node:timers/promises";
import type { Log } from "#lib/log.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { WORKER_BOT_SLUG } from "../storage/runs/run-kinds.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { LocalTarn } from "../storage/tarn/local-tarn.ts";
import type { Thread } from "../storage/threads/thread.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Admission } from "./admission.ts";
import type { Listeners } from "./listeners.ts";

/** Stops a run. One that works may end only a while after this has. */
export type CancelRun = (runId: string) => Promise<unknown>;

/** How an archived thread's runs are stopped, and those that were told to stop. */
type Stopping = { cancel: CancelRun; told: Set<string> };

type ThreadArchiveOptions = {
  admission: Admission;
  log: Log;
  runs: Runs;
  threads: Threads;
  tarn: Pick<LocalTarn, "markUserStopped">;
  listeners: Pick<Listeners, "notifyChanged">;
};

/** Archives threads and brings them back. Nothing goes on in an archived thread. */
export class ThreadArchive {
  readonly #options: ThreadArchiveOptions;
  /** By thread, for those archived since the start. */
  readonly #stopping = new Map<string, Stopping>();

  constructor(options: ThreadArchiveOptions) {
    this.#options = options;
  }

  /** Archives the thread and stops its runs, or restores it. Without `cancel` a thread with live runs stays as it is. */
  async setArchived(threadId: string, value: boolean, cancel?: CancelRun): Promise<Thread> {
    const { listeners, runs, tarn, threads } = this.#options;
    if (value && !cancel && runs.liveIds(threadId).length > 0) {
      throw new Error(
        "This thread has a run in progress and runs cannot be stopped right now. Restart Tarnwick, then archive it.",
      );
    }
    if (value && !threads.isAtRest(threadId)) tarn.markUserStopped(threadId);
    const thread = threads.setArchived(threadId, value);
    if (value && cancel) this.#stopping.set(threadId, { cancel, told: new Set() });
    else this.#stopping.delete(threadId);
    await this.#stopRuns(threadId);
    listeners.notifyChanged(threadId);
    return thread;
  }

  /**
   * Call it when a run has ended. A prompt that the run had taken and its model never saw then waits for a turn of its
   * own again, which it must not get in an archived thread.
   */
  async runEnded(runId: string): Promise<void> {
    if (this.#stopping.size === 0) return;
    const { admission, log, runs } = this.#options;
    try {
      const { threadId } = runs.get(runId);
      if (!this.#stopping.has(threadId)) return;
      await admission.admit(async () => {
        // Whoever ended the run puts the prompt back right after.
        await otherWork();
        await this.#stopRuns(threadId);
      });
    } catch (error) {
      // What still waits when the controller closes is ended at its next start.
      if (!admission.isClosing) log("Stopping the runs of an archived thread failed.", error);
    }
  }

  /** Stops the thread's runs, oldest first, until none is left that was not told to. */
  async #stopRuns(threadId: string): Promise<void> {
    const { listeners, runs, threads } = this.#options;
    const stopping = this.#stopping.get(threadId);
    if (!stopping) return;
    const { cancel, told } = stopping;
    try {
      // Once the thread is restored, its runs are left alone.
      while (this.#stopping.get(threadId) === stopping) {
        const runId = runs.liveIds(threadId).find((id) => !told.has(id) && !this.#endsWithParent(id));
        if (!runId) return;
        told.add(runId);
        await cancel(runId);
      }
    } catch (error) {
      // No thread stays archived with a live run.
      this.#stopping.delete(threadId);
      threads.setArchived(threadId, false);
      listeners.notifyChanged(threadId);
      throw error;
    }
  }

  /** A worker has no engine of its own to stop, and reports how it ended once that of its parent stops. */
  #endsWithParent(runId: string): boolean {
    const { runs } = this.#options;
    const { botSlug, parentRunId } = runs.get(runId);
    const parent = botSlug === WORKER_BOT_SLUG && parentRunId ? runs.find(parentRunId) : null;
    return parent !== null && !hasEnded(parent.status);
  }
}
