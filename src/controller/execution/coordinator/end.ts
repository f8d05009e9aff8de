import { setTimeout as sleep } from "node:timers/promises";
import { exitNote, stderrNote } from "#lib/desktop-agent/stderr-excerpt.ts";
import type { Log } from "#lib/log.ts";
import type { EndCause } from "#shared/product/run-rules.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { PausedAnswers } from "./paused-answers.ts";
import { RunClosing } from "./run-closing.ts";
import type { RunEvents, RunOutcome, TerminalEvent } from "./run-events.ts";
import { runError, toldBy } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";
import { stopEngine } from "./stop-engine.ts";
import { isPermanentStorageFailure } from "./storage-failure.ts";
import type { TurnChanges } from "./turn-changes.ts";
import type { RunControl, WorkingRuns } from "./working-runs.ts";

/** How a run ends that no engine has ended. */
export type OwnEnd = { status: "error" | "cancelled"; code: string; message: string; cause?: EndCause };

export const QUIT: OwnEnd = {
  status: "error",
  code: "LOCAL_INTERRUPTED",
  message: "Tarnwick quit before this run finished.",
  cause: "quit",
};
export const STOPPED: OwnEnd = { status: "cancelled", code: "CANCELLED", message: "Stopped." };
export const ENGINE_LOST: OwnEnd = {
  status: "error",
  code: "LOCAL_INTERRUPTED",
  message:
    "Tarnwick restarted and this run’s engine was no longer available. The prompt is kept; retry to run it again.",
  cause: "lost",
};
const ENGINE_EXITED: OwnEnd = {
  status: "error",
  code: "LOCAL_ENGINE_EXITED",
  message: "The engine stopped without finishing this run.",
};

const TERMINAL_RETRY_MS = [250, 500, 1_000, 2_000, 4_000];
/** How often an end is tried again that could not be recorded in that time. */
const RECORD_AGAIN_MS = 5_000;

type RunEndsOptions = CoordinatorOptions & {
  log: Log;
  working: WorkingRuns;
  events: RunEvents;
  changes: TurnChanges;
  pausedAnswers: PausedAnswers;
  /** Lets a thread go on. */
  kick(threadId: string): void;
};

/** Ends each run once: its last event, then its status and its stream, then all that follows a run. */
export class RunEnds {
  readonly #options: RunEndsOptions;
  readonly #closing: RunClosing;
  /** Runs whose end is being recorded. Whoever comes second leaves the run alone. */
  readonly #finishing = new Set<string>();
  /** Runs whose end could not be recorded. */
  readonly #unrecorded = new Map<string, { threadId: string; mayPass: boolean }>();

  constructor(options: RunEndsOptions) {
    this.#options = options;
    this.#closing = new RunClosing(options);
  }

  isFinishing(runId: string): boolean {
    return this.#finishing.has(runId);
  }

  /** Whether a run of the thread has ended but still counts as live. Nothing may start beside it. */
  isBlocked(threadId: string): boolean {
    return this.#unrecorded.values().some((run) => run.threadId === threadId);
  }

  /** Ends a run whose engine has ended, the way the engine told. One that waits for an answer stays as it is. */
  async finalize(runId: string, cursor: number, control: RunControl): Promise<void> {
    await this.#endOnce(runId, async (run) => {
      const { activity, changes, events } = this.#options;
      const terminal = events.lastTerminal(run);
      if (!terminal && (await this.#staysPaused(run, cursor, control))) return;

      const fallback = control.quit ? QUIT : control.cancelRequested ? STOPPED : ENGINE_EXITED;
      const told = terminal ? endToldBy(terminal, control.cancelRequested) : fallback;
      const { cancelReason: message } = control;
      const ended = told.status === "cancelled" && message ? { ...told, message } : told;
      const ending = control.quit && told.status !== "done" ? QUIT : ended;
      if (ending.status === "error" && !control.quit) this.#logFailure(runId, terminal);
      if (control.quit) await changes.forget(runId);
      if (await this.persistEnd(run, ending, runError(fallback))) {
        await this.release(runId, ending);
        this.#classify(run, ending, terminal);
        await this.#closing.acknowledge(run, cursor);
        if (ending.status === "cancelled") await this.#clearSandbox(control);
      }
      activity.change(run.threadId, runId);
    });
    this.#tryAgain(runId, () => this.finalize(runId, cursor, control));
  }

  /** Ends a run that has no engine to tell its end. Never fails. */
  async finishWithout(runId: string, end: OwnEnd): Promise<void> {
    const { activity, changes, engine, events, log, runs, working } = this.#options;
    try {
      await this.#endOnce(runId, async (run) => {
        if (end.cause === "quit" && !run.engineDispatchKey && RUN_RULES[run.kind].cutOff !== "told") {
          // It has not begun, and waits for the next start.
          return await changes.forget(runId);
        }
        await stopEngine(run, { engine, log, isClosed: () => working.stopped });
        await changes.forget(runId);
        // Something may have gone wrong after the engine had told its end.
        const terminal = events.lastTerminal(runs.get(runId));
        const ending = terminal ? endToldBy(terminal, end.status === "cancelled") : end;
        if (await this.persistEnd(run, ending, runError(end))) {
          await this.release(runId, ending);
          this.#classify(run, ending, terminal);
        }
        activity.change(run.threadId, runId);
      });
    } catch (error) {
      log(`Could not record the end of run ${runId}.`, error);
    }
    this.#tryAgain(runId, () => this.finishWithout(runId, end));
  }

  /** Has the answer to a prompt looked at. The person hears of the run only then. */
  #classify({ botSlug, id }: Run, { status }: RunOutcome, terminal: TerminalEvent | null): void {
    if (status === "done" && terminal?.kind === "done" && !botSlug)
      this.#options.classification?.respond(id, terminal.data.result.finalMessage);
  }

  /**
   * Records the end, again and again for some seconds. The run's status must still be the one that it was decided for.
   * False when the run stays live.
   */
  async persistEnd(run: Run, ending: RunOutcome, lastEvent: TerminalEvent): Promise<boolean> {
    const { changes, log, terminalRetryMs = TERMINAL_RETRY_MS, working } = this.#options;
    for (let attempt = 0; ; attempt++) {
      try {
        await changes.publishMeasuredChanges(run.id);
        const isRecorded = await this.#closing.record(run, ending, lastEvent);
        if (isRecorded) this.#unrecorded.delete(run.id);
        return isRecorded;
      } catch (error) {
        this.#closing.tellHold(run, error);
        const wait = terminalRetryMs[attempt];
        const mayPass = !isPermanentStorageFailure(error);
        if (wait === undefined || working.stopped || !mayPass) {
          this.#unrecorded.set(run.id, { threadId: run.threadId, mayPass });
          log(`Could not record the end of run ${run.id}; the next start records it.`, error);
          return false;
        }
        log(`Could not record the end of run ${run.id}; retrying.`, error);
        await sleep(wait, undefined, { ref: false });
      }
    }
  }

  /** All that follows a run. What fails here changes nothing about its end. */
  async release(runId: string, outcome: RunOutcome): Promise<void> {
    const { indexRun, log, runEnded } = this.#options;
    const attempt = async (failure: string, step: () => unknown) => {
      try {
        await step();
      } catch (error) {
        log(failure, error);
      }
    };
    await this.#releaseThreadMcp(runId);
    await attempt(`Could not index run ${runId}'s history; the next search indexes it.`, () => indexRun?.(runId));
    await attempt(`Run ${runId}'s end hook failed.`, () => runEnded?.(runId, outcome));
    await this.#closing.removeSessions(runId);
  }

  /** While the disk is full an end is tried again and again, or its thread would stand still until the next start. */
  #tryAgain(runId: string, end: () => Promise<void>): void {
    const { kick, log, working } = this.#options;
    const unrecorded = this.#unrecorded.get(runId);
    if (!unrecorded?.mayPass || this.#finishing.has(runId)) return;
    const again = async () => {
      if (working.stopped || this.#unrecorded.get(runId) !== unrecorded) return;
      await end();
      if (!this.#unrecorded.has(runId)) kick(unrecorded.threadId);
    };
    const failed = (error: unknown) => log(`Could not record the end of run ${runId}.`, error);
    setTimeout(() => void again().catch(failed), RECORD_AGAIN_MS).unref();
  }

  async #endOnce(runId: string, end: (run: Run) => Promise<void>): Promise<void> {
    if (this.#finishing.has(runId)) return;
    this.#finishing.add(runId);
    try {
      const run = this.#options.runs.find(runId);
      if (run && (!hasEnded(run.status) || this.#unrecorded.has(runId))) return await end(run);
      this.#unrecorded.delete(runId);
      await this.#options.changes.forget(runId);
    } finally {
      this.#finishing.delete(runId);
    }
  }

  async #staysPaused(run: Run, cursor: number, control: RunControl): Promise<boolean> {
    const { activity, pausedAnswers, runs, working } = this.#options;
    const isPaused = () => (control.quit || !control.cancelRequested) && runs.suspendCheckpoint(run.id) !== null;
    if (!isPaused()) return false;
    await this.#closing.acknowledge(run, cursor);
    await this.#releaseThreadMcp(run.id);
    await pausedAnswers.takeUnseen(run);
    // The person may have stopped the run meanwhile.
    if (!isPaused()) return false;
    // From here on whoever stops it finds a paused run, which nobody else would end.
    working.controls.delete(run.id);
    activity.change(run.threadId, run.id);
    return true;
  }

  async #releaseThreadMcp(runId: string): Promise<void> {
    const { log, releaseThreadMcp } = this.#options;
    try {
      await releaseThreadMcp?.(runId);
    } catch (error) {
      log(`Could not release run ${runId}'s Thread MCP token.`, error);
    }
  }

  async #clearSandbox({ workspaceId }: RunControl): Promise<void> {
    const { log, sandbox } = this.#options;
    try {
      if (workspaceId) await sandbox.resetProcesses(workspaceId);
    } catch (error) {
      log("Could not clear the sandbox after a cancel.", error);
    }
  }

  #logFailure(runId: string, terminal: TerminalEvent | null): void {
    const { engine, log } = this.#options;
    const how = !terminal
      ? "the engine ended without a terminal event"
      : terminal.kind === "error"
        ? terminal.data.code
        : `the engine ended ${terminal.data.result.outcome}`;
    const exit = exitNote(engine.exitCode(runId));
    log(`Run ${runId} ended with an error: ${how} (${exit}).${stderrNote(engine.stderrExcerpt(runId))}`);
  }
}

/** How a run ended by its last event. One that was stopped may have told it as a failure. */
function endToldBy(terminal: TerminalEvent, cancelRequested: boolean): RunOutcome {
  const told = toldBy(terminal);
  return cancelRequested && terminal.kind === "error" ? { status: "cancelled", message: told.message } : told;
}
