import type { Log } from "#lib/log.ts";
import type { Controller } from "../facade/controller.ts";
import type { Run } from "../storage/runs/run.ts";

type CutOffRunsOptions = {
  controller: Pick<Controller, "isClosing" | "projects" | "repeat" | "runs" | "threads">;
  /** Whether what an answer to GitHub was for has been settled there meanwhile. */
  isSettled(run: Run): Promise<boolean>;
  log: Log;
};

/** Begins the runs anew that the application's end has cut off at work, and for which nobody else would ask again. */
export class CutOffRuns {
  readonly #options: CutOffRunsOptions;

  constructor(options: CutOffRunsOptions) {
    this.#options = options;
  }

  /** Call it once, when the controller starts. */
  recover(): void {
    for (const runId of this.#options.controller.runs.cutOffIds()) this.#take(runId);
  }

  /** Call it when a run has ended: its engine may turn out to be gone only a while after the start. Never fails. */
  runEnded(runId: string): void {
    const { controller } = this.#options;
    if (!controller.isClosing && controller.runs.cutOffIds(runId).length > 0) this.#take(runId);
  }

  #take(runId: string): void {
    const { controller, isSettled, log } = this.#options;
    const run = controller.runs.get(runId);
    if (run.kind !== "github-answer") return this.#beginAnew(runId);
    isSettled(run)
      .catch((error: unknown) => {
        log(`GitHub did not tell whether run ${runId} is still needed.`, error);
        return false;
      })
      .then((settled) => {
        if (!settled && !controller.isClosing) this.#beginAnew(runId);
      });
  }

  #beginAnew(runId: string): void {
    const { controller, log } = this.#options;
    const { projects, runs, threads } = controller;
    try {
      const { archivedAt, projectId } = threads.get(runs.get(runId).threadId);
      if (archivedAt || projects.get(projectId).removedAt) return;
      if (runs.mayBeginAnew(runId)) controller.repeat(runId, { unasked: true });
    } catch (error) {
      log(`Run ${runId} was cut off, and could not begin anew.`, error);
    }
  }
}
