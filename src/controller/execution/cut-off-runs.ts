import type { Log } from "#lib/log.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import type { Controller } from "../facade/controller.ts";

type CutOffRunsOptions = {
  controller: Pick<Controller, "isClosing" | "projects" | "repeat" | "runs" | "threads">;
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
    for (const runId of this.#options.controller.runs.newestCutOffIds()) this.runEnded(runId);
  }

  /** Never fails. */
  runEnded(runId: string): void {
    const { controller, log } = this.#options;
    const { projects, runs, threads } = controller;
    try {
      if (controller.isClosing) return;
      const { endCause, kind, threadId } = runs.get(runId);
      if (RUN_RULES[kind].cutOff !== "again" || (endCause !== "quit" && endCause !== "lost")) return;
      // What came after it, or the person themselves, has taken its place.
      if (runs.listForThread(threadId).at(-1)?.id !== runId) return;
      const { archivedAt, projectId } = threads.get(threadId);
      if (archivedAt || projects.get(projectId).removedAt) return;
      if (runs.mayBeginAnew(runId)) controller.repeat(runId, { unasked: true });
    } catch (error) {
      log(`Run ${runId} was cut off, and could not begin anew.`, error);
    }
  }
}
