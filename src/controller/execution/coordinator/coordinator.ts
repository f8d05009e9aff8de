import { QUIT_ENGINE_DRAIN_MS, QUIT_KILL_SETTLE_MS, QUIT_RECORD_SETTLE_MS } from "#ipc/quit-budget.ts";
import type { RunAnswer, RunStatus } from "#ipc/runs.ts";
import type { Log } from "#lib/log.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { quietLog } from "../../base/log.ts";
import type { Run } from "../../storage/runs/run.ts";
import { IS_LIVE, IS_WORKER } from "../../storage/runs/run-kinds.ts";
import type { AnswerSource } from "./answers.ts";
import { Answers } from "./answers.ts";
import { RunDrive, STOPPED_BEFORE_START } from "./drive.ts";
import { QUIT, RunEnds, STOPPED } from "./end.ts";
import { PausedAnswers } from "./paused-answers.ts";
import { FramePump } from "./pump.ts";
import type { RecoveryReport } from "./recovery.ts";
import { RunRecovery } from "./recovery.ts";
import { RunEvents } from "./run-events.ts";
import { RunSchedule } from "./schedule.ts";
import type { CoordinatorOptions } from "./services.ts";
import { TurnChanges } from "./turn-changes.ts";
import { LocalWorkQueue } from "./work-queue.ts";
import { WorkingRuns } from "./working-runs.ts";

const UPDATE_SETTLE_MS = 1_000;

export type ActiveRun = { runId: string; threadId: string; status: RunStatus; startedAt: string | null };

/** Drives the runs of all threads, from the queue through their engines to their end. */
export class RunCoordinator {
  readonly #options: CoordinatorOptions;
  readonly #working = new WorkingRuns();
  readonly #changes: TurnChanges;
  readonly #ends: RunEnds;
  readonly #schedule: RunSchedule;
  readonly #answers: Answers;
  readonly #recovery: RunRecovery;

  constructor(options: CoordinatorOptions) {
    const { bus, workQueue = new LocalWorkQueue() } = options;
    const log = quietLog(options.log);
    const working = this.#working;
    const kick = (threadId: string) => this.kick(threadId);
    const events = new RunEvents(bus, log);
    const copyOf = (runId: string) => {
      const { hostPath = "", checkpoint } = options.copyOf?.(options.runs.get(runId).threadId) ?? {};
      return checkpoint ? { hostPath, checkpoint } : null;
    };
    const changes = new TurnChanges({ bus, log, copyOf });
    const services = { ...options, workQueue, log, working, kick, events, changes };
    const pausedAnswers = new PausedAnswers(services);
    const answers = new Answers({ ...services, pausedAnswers });
    const ends = new RunEnds({ ...services, pausedAnswers });
    const pump = new FramePump({ ...services, answers, ends });

    this.#options = options;
    this.#changes = changes;
    this.#ends = ends;
    this.#answers = answers;
    this.#schedule = new RunSchedule({ ...services, ends, drive: new RunDrive({ ...services, ends, pump }) });
    this.#recovery = new RunRecovery({ ...services, ends, pump });
    connectStreams(options, log);
  }

  /** Starts the thread's next run, unless something holds the thread. Call it whenever that may have changed. */
  kick(threadId: string): void {
    this.#schedule.kick(threadId);
  }

  /** The runs that work or are about to, oldest first. One that waits for an answer, or for what it needs, does not. */
  activeRuns(): ActiveRun[] {
    const runs = this.#options.database.sqlite
      .prepare(
        `SELECT id AS runId, thread_id AS threadId, status, started_at AS startedAt FROM runs
         WHERE ${IS_LIVE} AND suspend_checkpoint_json IS NULL AND (${IS_WORKER}) IS NOT TRUE
         ORDER BY submitted_at, rowid`,
      )
      .all() as ActiveRun[];
    return runs.filter(({ runId }) => !this.#schedule.waitsUntilReady(runId));
  }

  /** Whether something that a run of the thread needs is missing. It begins by itself once that is there. */
  waitsUntilReady(threadId: string): boolean {
    return this.#options.runs.listForThread(threadId).some(({ id }) => this.#schedule.waitsUntilReady(id));
  }

  /** The run whose engine works in the thread, which guidance can reach. One that waits for an answer has none. */
  workingRun(threadId: string): Run | null {
    const { runs } = this.#options;
    const working = runs.listForThread(threadId).filter(({ status }) => status === "running");
    return working.findLast(({ id }) => runs.suspendCheckpoint(id) === null) ?? null;
  }

  /** Stops a run in whatever state it is. One with an engine ends once that has ended. */
  async cancel(runId: string, reason: string | null = null): Promise<{ ok: true }> {
    const { engine, promptWithdrawn, runs } = this.#options;
    const run = runs.get(runId);
    if (hasEnded(run.status)) return { ok: true };
    this.#schedule.stopWaiting(runId);
    const control = this.#working.controls.get(runId);
    try {
      if (control) {
        control.cancelRequested = true;
        control.cancelReason = reason;
        // The drive or the pump ends the run.
        control.abortSetup();
        if (run.engineDispatchKey) await engine.cancel(runId, run.engineGeneration);
      } else if (run.engineDispatchKey) {
        await this.#ends.finishWithout(runId, STOPPED);
      } else {
        promptWithdrawn?.(runId);
        const isQueued = run.status === "queued";
        const end = isQueued ? { ...STOPPED, message: "Cancelled before it started." } : STOPPED_BEFORE_START;
        await this.#ends.finishWithout(runId, end);
      }
      return { ok: true };
    } finally {
      this.kick(run.threadId);
    }
  }

  /** Answers what a run asked. It refuses when the run waits for no such answer. */
  answer(runId: string, answer: RunAnswer, source?: AnswerSource): Promise<void> {
    return this.#answers.answer(runId, answer, source);
  }

  /** Takes up the runs of the last controller. Call it once, before new work is admitted. */
  recover(): RecoveryReport {
    return this.#recovery.recover();
  }

  /**
   * Ends all work within a bounded time. A quit stops the engines; an update leaves them to the next controller. Never
   * fails.
   */
  async close(mode: "quit" | "update" = "quit"): Promise<void> {
    const working = this.#working;
    if (working.closing) return;
    working.closing = true;
    this.#schedule.close();
    if (mode === "update") {
      working.stopped = true;
      for (const control of working.controls.values()) control.abortSetup();
      working.track(this.#changes.forgetAll());
      await working.settle(UPDATE_SETTLE_MS);
      return;
    }

    const { engine, quitDrainMs = QUIT_ENGINE_DRAIN_MS } = this.#options;
    for (const [runId, control] of working.controls) {
      control.quit = true;
      control.cancelRequested = true;
      control.abortSetup();
      void this.#cancelEngine(runId);
    }
    await working.settle(quitDrainMs);
    for (const runId of working.controls.keys()) engine.kill(runId);
    await working.settle(QUIT_KILL_SETTLE_MS);
    working.stopped = true;
    for (const runId of working.controls.keys()) working.track(this.#endAtQuit(runId));
    working.track(this.#changes.forgetAll());
    await working.settle(QUIT_RECORD_SETTLE_MS);
  }

  async #cancelEngine(runId: string): Promise<void> {
    const { engine, runs } = this.#options;
    try {
      const run = runs.find(runId);
      if (run?.engineDispatchKey) await engine.cancel(runId, run.engineGeneration);
    } catch {} // An engine that cannot be asked is killed soon.
  }

  async #endAtQuit(runId: string): Promise<void> {
    try {
      // One that waits for an answer, or has it, goes on after the next start.
      if (!this.#options.runs.suspendCheckpoint(runId)) await this.#ends.finishWithout(runId, QUIT);
    } catch {} // The next start ends it.
  }
}

/** Tells the bus of ends that only the store knows of, and of prompts that wait again after they had ended. */
function connectStreams({ bus, runs }: CoordinatorOptions, log: Log): void {
  runs.onRequeued = (runId) => bus.reopen(runId);
  runs.onWorkerEnded = (runId) => {
    bus.markComplete(runId).catch((error) => log(`Could not complete worker run ${runId}'s stream.`, error));
  };
}
