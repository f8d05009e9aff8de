import { randomUUID } from "node:crypto";
import type { ApiRun, AppsFacts } from "#lib/agent-runs/payload/preparation.ts";
import { buildStagePayload, type StageInput } from "#lib/agent-runs/payload/stage-payload.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { EndCause } from "#shared/product/run-rules.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep, unlessAborted } from "#shared/waiting.ts";
import type { Run } from "../storage/runs/run.ts";
import { EngineReader, type EngineReaderOptions } from "./coordinator/engine-reader.ts";
import type { RunAsk } from "./coordinator/frames.ts";
import { RunClosing } from "./coordinator/run-closing.ts";
import { runError, type TerminalEvent, toldBy } from "./coordinator/run-events.ts";
import type { CoordinatorOptions, ReadyModel, RunTarget } from "./coordinator/services.ts";
import { stopEngine } from "./coordinator/stop-engine.ts";
import { type Release, WorkQueueStopped } from "./coordinator/work-queue.ts";
import { StageText } from "./stage-text.ts";

const DEFAULT_TIMEOUT_MS = 30 * 60_000;
/** How long the log of a stage is read that the last controller left. */
const RECOVERY_DRAIN_MS = 10_000;
const FIRST_RETRY_MS = 250;
const MAX_RETRY_MS = 5_000;
const NOT_ADMITTED = "Local work is not being admitted right now; using the fallback commit message.";

export type StageEngineOptions = EngineReaderOptions &
  Pick<
    CoordinatorOptions,
    "beforeStart" | "engineEnvironment" | "installationId" | "recordCredential" | "removeSessions" | "workQueue"
  > & {
    label: string;
    /** Answers what the stage's model asks. Without it such an event is stored like any other. */
    onAsk?(runId: string, ask: RunAsk): Promise<unknown>;
  };

/** What a stage's engine said until it ended. */
export type StageOutcome = {
  text: string;
  /** How the engine told its end. The stage's owner decides how the run ends. */
  terminal: TerminalEvent | null;
  /** It took too long and was stopped for that. */
  timedOut: boolean;
};

/** What a stage is to do, and where. */
export type StageWork = {
  engineId: string;
  target: RunTarget;
  gate: ReadyModel;
  input: StageInput;
  /** The model and its key, for one that the person pays for. */
  apiModel?: ApiRun;
  /** The thread's apps, which its browser may open. */
  apps?: AppsFacts | null;
};

/** With what a stage's engine starts. */
export type StageStart = {
  payload: { engineId: string };
  gate: ReadyModel;
  /** For a stage that works in a container. */
  dockerHost?: string | undefined;
  workers?: ReadyModel[];
};

type StageCourse = {
  /** Stops the stage wherever it is, and whatever it waits for. */
  signal: AbortSignal;
  /** Makes ready what the engine is given, once the run is admitted. */
  prepare(): Promise<StageStart>;
  /** False for a stage that is admitted at once or not at all. */
  wait?: boolean;
  timeoutMs?: number | undefined;
};

export type StageEnd = TerminalEvent | { code: string; message: string; cause?: EndCause } | null;

/**
 * Drives the short agent turns that the application starts by itself: each is a run of its own, admitted like any other,
 * with one engine and one end. What it is for, only its owner knows.
 */
export class StageEngine {
  readonly #options: StageEngineOptions;
  readonly #reader: EngineReader;
  readonly #closing: RunClosing;
  /** By run, how far its engine's log was read when that had ended. */
  readonly #readTo = new Map<string, number>();
  readonly #leases = new Map<string, Release>();
  readonly #waiting = new Map<string, AbortController>();
  readonly #stopped = new AbortController();

  constructor(options: StageEngineOptions) {
    this.#options = options;
    this.#reader = new EngineReader(options);
    this.#closing = new RunClosing(options);
  }

  /** What its runs are called. */
  get label(): string {
    return this.#options.label;
  }

  /** Takes a run from its admission to its engine's last word. It fails when the run is stopped before it has an engine. */
  async drive(run: Run, { signal, prepare, wait, timeoutMs }: StageCourse): Promise<StageOutcome> {
    const stop = () => void this.cancelEngine(run.id);
    signal.throwIfAborted();
    signal.addEventListener("abort", stop);
    try {
      await this.reserve(run, { wait });
      const start = await unlessAborted(prepare(), signal, () => {
        throw signal.reason;
      });
      await this.start(run, start);
      // Whoever stopped it just now found no engine.
      if (signal.aborted) stop();
      return await this.pump(run, { timeoutMs });
    } finally {
      signal.removeEventListener("abort", stop);
    }
  }

  /** Has the run admitted before anything is made ready for it. Without `wait` it is admitted at once or not at all. */
  async reserve(run: Run, { wait = true }: { wait?: boolean | undefined } = {}): Promise<void> {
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
  payload({ id, threadId }: Run, { engineId, target, gate, input, apiModel, apps }: StageWork): { engineId: string } {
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
      ...(apps && { apps }),
      localModel: gate.runtime.localModels?.[gate.option.modelId],
    });
  }

  /** Claims the run for its one engine and starts that. */
  async start(run: Run, { payload, gate, dockerHost, workers = [] }: StageStart): Promise<void> {
    const { activity, database, engine, engineEnvironment, label, log, recordCredential, runs, workQueue } =
      this.#options;
    const { id, threadId } = run;
    const { engineId } = payload;
    await this.reserve(run);
    if (workQueue?.closedForNewWork || hasEnded(runs.get(id).status)) throw new WorkQueueStopped();
    const environment = await engineEnvironment({ engineId, gate, workers, ...(dockerHost && { dockerHost }) });
    const dispatchKey = randomUUID();
    const { changes } = database.sqlite
      .prepare(
        `UPDATE runs SET engine_generation = 1, engine_dispatch_key = ?
         WHERE id = ? AND status = 'preparing' AND engine_dispatch_key IS NULL`,
      )
      .run(dispatchKey, id);
    if (changes !== 1) throw new Error(`This ${label} changed before it could start.`);
    try {
      recordCredential(id, { generation: 1, engineId, gate, workers });
    } catch (error) {
      log(`Could not record the ${label}'s credential receipt.`, error);
    }
    engine.setRunEnvironment(id, environment);
    await engine.start(id, 1, dispatchKey, payload);
    runs.transition(id, "running");
    activity.change(threadId, id);
  }

  /** Reads what the engine writes into the run, until it has ended. One that takes too long is stopped. */
  async pump(
    { id }: Run,
    { timeoutMs = DEFAULT_TIMEOUT_MS }: { timeoutMs?: number | undefined } = {},
  ): Promise<StageOutcome> {
    const text = new StageText();
    const late = timeLimit(timeoutMs);
    const stop = () => void this.cancelEngine(id);
    if (late.aborted) stop();
    late.addEventListener("abort", stop);
    const terminal = await this.#read(id, { isStopped: () => this.#stopped.signal.aborted, text });
    late.removeEventListener("abort", stop);
    return { text: `${text}`, terminal, timedOut: late.aborted };
  }

  async #read(
    runId: string,
    { isStopped, text }: { isStopped(): boolean; text?: StageText },
  ): Promise<TerminalEvent | null> {
    const { activity, label, onAsk, runs } = this.#options;
    const run = runs.get(runId);
    const { cursor, state, terminal } = await this.#reader.read(run, {
      label,
      isStopped,
      ...(onAsk && { answer: (ask) => onAsk(runId, ask) }),
      stored(event) {
        text?.add(event);
        if (text && event.kind === "status") activity.activity(run.threadId, runId, event.data.label);
      },
    });
    if (state === "ended") this.#readTo.set(runId, cursor);
    return terminal;
  }

  /**
   * Ends the run once, with its last event, and whatever its engine still does. A clean end without one is told in the
   * words of `doneLabel`. Never fails: an end that cannot be stored is tried again, for the thread waits for it.
   */
  async finish(
    runId: string,
    status: "done" | "error" | "cancelled",
    end: StageEnd,
    doneLabel = "done",
  ): Promise<void> {
    const { engine, label, log, runs } = this.#options;
    const { signal } = this.#stopped;
    const last = end && ("kind" in end ? end : runError(end));
    const outcome = { ...(last && toldBy(last)), ...(end && "cause" in end && { cause: end.cause }), status };
    try {
      for (let failures = 0; !signal.aborted; failures++) {
        let run: Run | null = null;
        try {
          run = runs.find(runId);
          if (!run || hasEnded(run.status)) return;
          await stopEngine(run, { engine, log, isClosed: () => signal.aborted });
          if (!last && status === "done") await this.publish(runId, { kind: "status", data: { label: doneLabel } });
          // Its start may only now have come to an end.
          if (!(await this.#closing.record(run, outcome, last))) continue;
          const readTo = this.#readTo.get(runId);
          if (readTo !== undefined) await this.#closing.acknowledge(run, readTo);
          return await this.#closing.removeSessions(runId);
        } catch (error) {
          log(`Could not record the end of ${label} ${runId}.`, error);
          if (run) this.#closing.tellHold(run, error);
          await sleep(retryDelay(failures), signal);
        }
      }
    } finally {
      this.#readTo.delete(runId);
      this.release(runId);
    }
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
        await this.cancelEngine(id);
        const late = timeLimit(RECOVERY_DRAIN_MS);
        terminal = await this.#read(id, { isStopped: () => this.#stopped.signal.aborted || late.aborted });
      } catch (error) {
        log(`Could not read what ${label} ${id} left in its log.`, error);
      }
    }
    if (terminal && toldBy(terminal).status === "done") await this.finish(id, "done", terminal);
    else await this.finish(id, "error", { code: "LOCAL_INTERRUPTED", message, cause: "lost" });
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
