import { randomUUID } from "node:crypto";
import type { ApiRun } from "#lib/agent-runs/payload/preparation.ts";
import { buildStagePayload, type StageInput } from "#lib/agent-runs/payload/stage-payload.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { Run } from "../storage/runs/run.ts";
import { runError, type TerminalEvent } from "./coordinator/run-events.ts";
import type { CoordinatorOptions, ReadyModel, RunTarget } from "./coordinator/services.ts";
import { stopEngine } from "./coordinator/stop-engine.ts";
import { type Release, WorkQueueStopped } from "./coordinator/work-queue.ts";
import { StageFrames, type StageFramesOptions } from "./stage-frames.ts";

const DEFAULT_TIMEOUT_MS = 30 * 60_000;
/** How long the log of a stage is read that the last controller left. */
const RECOVERY_DRAIN_MS = 10_000;
const MAX_WAIT_MS = 1_000;
const RECOVERY_WAIT_MS = 250;
const FIRST_RETRY_MS = 250;
const MAX_RETRY_MS = 5_000;
const NOT_ADMITTED = "Local work is not being admitted right now; using the fallback commit message.";

export type StageEngineOptions = StageFramesOptions &
  Pick<
    CoordinatorOptions,
    | "beforeStart"
    | "database"
    | "engine"
    | "engineEnvironment"
    | "installationId"
    | "recordCredential"
    | "runs"
    | "workQueue"
  >;

/** What a stage's engine said until its log ended. */
export type StageOutcome = {
  text: string;
  terminal: TerminalEvent | null;
  /** The last frame that is stored. */
  cursor: number;
  /** It took too long and was stopped for that. */
  timedOut: boolean;
  /** The log was read to its end. */
  complete: boolean;
};

/** What a stage is to do, and where. */
export type StageWork = {
  engineId: string;
  target: RunTarget;
  gate: ReadyModel;
  input: StageInput;
  /** The model and its key, for one that the person pays for. */
  apiModel?: ApiRun;
};

export type StageEnd = TerminalEvent | { code: string; message: string } | null;

/**
 * Drives the short agent turns that the application starts by itself: each is a run of its own, admitted like any other,
 * with one engine and one end. What it is for, only its owner knows.
 */
export class StageEngine {
  readonly #options: StageEngineOptions;
  readonly #leases = new Map<string, Release>();
  readonly #waiting = new Map<string, AbortController>();
  readonly #stopped = new AbortController();

  constructor(options: StageEngineOptions) {
    this.#options = options;
  }

  /** What its runs are called. */
  get label(): string {
    return this.#options.label;
  }

  /** Has the run admitted before anything is made ready for it. Without `wait` it is admitted at once or not at all. */
  async reserve(run: Run, { wait = true } = {}): Promise<void> {
    const { beforeStart, label, runs, workQueue } = this.#options;
    if (!workQueue || this.#leases.has(run.id)) return;
    const control = new AbortController();
    this.#waiting.set(run.id, control);
    const item = { id: run.id, threadId: run.threadId, label };
    const assertWanted = () => {
      if (control.signal.aborted || workQueue.closedForNewWork || hasEnded(runs.get(run.id).status))
        throw new WorkQueueStopped();
    };
    try {
      const release = wait ? await workQueue.acquire(item, control.signal) : workQueue.tryAcquire(item);
      if (!release) throw new Error(NOT_ADMITTED);
      this.#leases.set(run.id, release);
      assertWanted();
      await beforeStart?.(run);
      assertWanted();
    } catch (error) {
      this.release(run.id);
      throw error;
    } finally {
      this.#waiting.delete(run.id);
    }
  }

  /** Gives the run's place in the queue back. */
  release(runId: string): void {
    this.#leases.get(runId)?.();
    this.#leases.delete(runId);
  }

  /** Stores an event that the run can do without. */
  async publish(runId: string, event: TarnEvent): Promise<void> {
    const { bus, label, log } = this.#options;
    try {
      await bus.publish(runId, event);
    } catch (error) {
      log(`Could not store a ${event.kind} event for ${label} ${runId}.`, error);
    }
  }

  /** What the run's engine is given, for a model that its provider said is ready. */
  payload({ id, threadId }: Run, { engineId, target, gate, input, apiModel }: StageWork): { engineId: string } {
    const { installationId, runs } = this.#options;
    const shellEnv = target.place === "directory" && (target.shellEnv ?? runs.latestShellEnv(threadId));
    return buildStagePayload({
      runId: id,
      threadId,
      engineId,
      target: shellEnv && target.place === "directory" ? { ...target, shellEnv } : target,
      installationId,
      input,
      apiModel,
      localModel: gate.runtime.localModels?.[gate.option.modelId],
    });
  }

  /** Claims the run for its one engine and starts that. */
  async start(
    run: Run,
    payload: { engineId: string },
    gate: ReadyModel,
    where: { dockerHost?: string; workers?: ReadyModel[] } = {},
  ): Promise<void> {
    const { activity, database, engine, engineEnvironment, label, log, recordCredential, runs, workQueue } =
      this.#options;
    const { id, threadId } = run;
    const { engineId } = payload;
    await this.reserve(run);
    if (workQueue?.closedForNewWork || hasEnded(runs.get(id).status)) throw new WorkQueueStopped();
    const environment = await engineEnvironment({ engineId, gate, ...where });
    const dispatchKey = randomUUID();
    const { changes } = database.sqlite
      .prepare(
        `UPDATE runs SET engine_generation = 1, engine_dispatch_key = ?
         WHERE id = ? AND status = 'preparing' AND engine_dispatch_key IS NULL`,
      )
      .run(dispatchKey, id);
    if (changes !== 1) throw new Error(`This ${label} changed before it could start.`);
    try {
      recordCredential(id, { generation: 1, engineId, gate, workers: where.workers ?? [] });
    } catch (error) {
      log(`Could not record the ${label}'s credential receipt.`, error);
    }
    engine.setRunEnvironment(id, environment);
    await engine.start(id, 1, dispatchKey, payload);
    runs.transition(id, "running");
    activity.change(threadId, id);
  }

  /** Reads what the engine writes into the run, until it has ended. One that takes too long is stopped. */
  pump({ id, threadId }: Run, { timeoutMs = DEFAULT_TIMEOUT_MS } = {}): Promise<StageOutcome> {
    const frames = new StageFrames(this.#options, id, threadId);
    return this.#pump(id, frames, { cursor: 0, late: timeLimit(timeoutMs), isRecovery: false });
  }

  async #pump(
    runId: string,
    frames: StageFrames,
    { cursor, late, isRecovery }: { cursor: number; late: AbortSignal; isRecovery: boolean },
  ): Promise<StageOutcome> {
    const { engine } = this.#options;
    const { signal } = this.#stopped;
    let timedOut = false;
    let stalls = 0;
    const outcome = (complete = true) => ({ text: frames.text, terminal: frames.terminal, cursor, timedOut, complete });
    while (!signal.aborted) {
      if (late.aborted && !timedOut) {
        if (isRecovery) return outcome(false);
        timedOut = true;
        await this.cancelEngine(runId);
      }
      const page = await engine.read(runId, 1, cursor);
      if (!page.found) return outcome();
      const before = cursor;
      for (const frame of page.events) {
        if (!(await frames.store(frame))) break;
        cursor = frame.seq;
      }
      // The last event is not stored here, so another controller has to find it again.
      if (cursor > before && !frames.terminal) this.#saveCursor(runId, cursor);
      if (cursor < (page.events.at(-1)?.seq ?? 0)) {
        await sleep(retryDelay(stalls++), signal);
        continue;
      }
      stalls = 0;
      if (page.done && cursor >= page.tail) return outcome();
      if (page.events.length === 0) await engine.waitForChange(runId, isRecovery ? RECOVERY_WAIT_MS : MAX_WAIT_MS);
    }
    return outcome(false);
  }

  #saveCursor(runId: string, cursor: number): void {
    const { label, log, runs } = this.#options;
    try {
      runs.saveDaemonCursor(runId, cursor);
    } catch (error) {
      log(`Could not save ${label} ${runId}'s engine cursor; frames after it will be read again.`, error);
    }
  }

  /** Lets the engine's log go once it is stored. Nobody waits for that. */
  ack(runId: string, { cursor, complete }: Pick<StageOutcome, "cursor" | "complete">): void {
    const { engine, label, log } = this.#options;
    if (!complete) return;
    engine.ack(runId, 1, cursor).catch((error) => log(`Could not release ${label} ${runId}'s engine log.`, error));
  }

  /**
   * Ends the run once, with its last event, and whatever its engine still does. A clean end without one is told in the words of `doneLabel`. Never fails: an
   * end that cannot be stored is tried again, for the thread waits for it.
   */
  async finish(
    runId: string,
    status: "done" | "error" | "cancelled",
    end: StageEnd,
    doneLabel = "done",
  ): Promise<void> {
    const { activity, engine, label, log, runs } = this.#options;
    const { signal } = this.#stopped;
    const last = end && ("kind" in end ? end : runError(end));
    try {
      for (let failures = 0; !signal.aborted; failures++) {
        try {
          const run = runs.find(runId);
          if (!run || hasEnded(run.status)) return;
          await stopEngine(run, { engine, log, isClosed: () => signal.aborted });
          if (!last && status === "done") await this.publish(runId, { kind: "status", data: { label: doneLabel } });
          await this.#end(run, status, last);
          return activity.change(run.threadId, runId);
        } catch (error) {
          log(`Could not record the end of ${label} ${runId}.`, error);
          await sleep(retryDelay(failures), signal);
        }
      }
    } finally {
      this.release(runId);
    }
  }

  /** Nothing waits between the last event and the status, so that nobody sees one without the other. */
  async #end({ id, status: before }: Run, status: "done" | "error" | "cancelled", last: TerminalEvent | null) {
    const { bus, runs } = this.#options;
    if (last) bus.ensureTerminalEvent(id, last);
    if (before === "preparing" && status === "done") runs.transition(id, "running");
    const message = last?.kind === "error" ? last.data.message : undefined;
    runs.transition(id, status, message, last?.kind === "done" ? last.data.result.model : undefined);
    await bus.markComplete(id);
  }

  /** Stops the run in whatever state it is. Its owner still reads the engine's last words and ends the run. */
  async cancelEngine(runId: string): Promise<void> {
    const { engine, label, log, runs } = this.#options;
    this.#waiting.get(runId)?.abort();
    try {
      const run = runs.find(runId);
      if (run?.engineDispatchKey) await engine.cancel(runId, run.engineGeneration);
    } catch (error) {
      log(`Could not stop ${label} ${runId}'s engine.`, error);
    }
  }

  /**
   * Ends a run that the last controller left, and keeps what its engine still wrote. It gets no other engine, but an
   * answer that was whole counts.
   */
  async endInterrupted(run: Run, message: string): Promise<void> {
    const { label, log, workQueue } = this.#options;
    const { id, threadId } = run;
    let terminal: TerminalEvent | null = null;
    if (run.engineDispatchKey) {
      if (workQueue) this.#leases.set(id, workQueue.adopt({ id, threadId, label: "Recovering stage" }));
      try {
        await this.cancelEngine(run.id);
        const frames = new StageFrames(this.#options, run.id, null);
        const start = { cursor: run.daemonCursor ?? 0, late: timeLimit(RECOVERY_DRAIN_MS), isRecovery: true };
        this.ack(run.id, await this.#pump(run.id, frames, start));
        terminal = frames.terminal;
      } catch (error) {
        log(`Could not read what ${label} ${run.id} left in its log.`, error);
      }
    }
    const isAnswered = terminal?.kind === "done" && terminal.data.result.outcome === "done";
    if (isAnswered) await this.finish(run.id, "done", terminal);
    else await this.finish(run.id, "error", { code: "LOCAL_INTERRUPTED", message });
  }

  /** Ends a run whose engine took too long to stop for a quit. */
  async abandon(runId: string, message: string): Promise<void> {
    this.#options.engine.kill(runId);
    await this.finish(runId, "error", { code: "LOCAL_INTERRUPTED", message });
  }

  /** Nothing is read any more: from here on the database may close. */
  stop(): void {
    this.#stopped.abort();
  }
}

const retryDelay = (failures: number) => Math.min(FIRST_RETRY_MS * 2 ** failures, MAX_RETRY_MS);
