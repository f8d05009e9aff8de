import type { Log } from "#lib/log.ts";
import { DISK_FULL, DISK_FULL_HOLDS_RUN } from "#shared/disk-full.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { RunOutcome, TerminalEvent } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";

type RunClosingOptions = Pick<CoordinatorOptions, "activity" | "bus" | "engine" | "removeSessions" | "runs"> & {
  log: Log;
};

/** What comes last for every run, whoever it works for. */
export class RunClosing {
  readonly #options: RunClosingOptions;

  constructor(options: RunClosingOptions) {
    this.#options = options;
  }

  /**
   * Stores how the run ended: its last event, if it has one, its status and the end of its stream. Nothing waits between
   * these, so that nobody sees one without the others. False when somebody else has moved the run meanwhile.
   */
  async record(run: Run, outcome: RunOutcome, lastEvent: TerminalEvent | null): Promise<boolean> {
    const { activity, bus, log, runs } = this.#options;
    const { status, message, model, cause } = outcome;
    const current = runs.find(run.id);
    if (current && !hasEnded(current.status)) {
      if (current.status !== run.status) {
        log(`Run ${run.id} became ${current.status} while its end was being recorded; it was left as it is.`);
        return false;
      }
      if (lastEvent) bus.ensureTerminalEvent(run.id, lastEvent);
      else bus.writeWaiting(run.id);
      // It needed no engine.
      if (current.status === "preparing" && status === "done") runs.transition(run.id, "running");
      runs.transition(run.id, status, message, model, cause);
      if (!run.parentRunId && !run.botSlug) this.#requeueUndelivered(run.id);
    }
    await bus.markComplete(run.id);
    // What follows a run can take a while, and the lists of threads need not wait for it.
    activity.change(run.threadId, run.id);
    return true;
  }

  /** Tells the person why a run still counts as working whose end could not be stored. */
  tellHold({ id, threadId }: Run, error: unknown): void {
    if (sentenceOf(error, "") === DISK_FULL) this.#options.activity.hold(threadId, id, DISK_FULL_HOLDS_RUN);
  }

  #requeueUndelivered(runId: string): void {
    const { log, runs } = this.#options;
    try {
      const { length } = runs.restoreUndeliveredPrompts(runId);
      if (length > 0)
        log(`Run ${runId} ended before its model saw ${length} steering prompt(s); they run as their own turn.`);
    } catch (error) {
      log(`Could not requeue the steering prompts run ${runId} never delivered; the next start does.`, error);
    }
  }

  /** Lets the engine's log go, which until then could tell all again. */
  async acknowledge({ id, engineGeneration }: Run, cursor: number): Promise<void> {
    const { engine, log } = this.#options;
    try {
      await engine.ack(id, engineGeneration, cursor);
    } catch (error) {
      log(`Could not release run ${id}'s engine log.`, error);
    }
  }

  /** An engine that was killed, or that paused and never went on, has left them. */
  async removeSessions(runId: string): Promise<void> {
    const { log, removeSessions } = this.#options;
    try {
      await removeSessions?.(runId);
    } catch (error) {
      log(`Could not remove the agent sessions of run ${runId}.`, error);
    }
  }
}
