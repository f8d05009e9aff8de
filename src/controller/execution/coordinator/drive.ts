/*
 * Carries one admitted run from preparation to its end. A RunControl is registered under the run's
 * id first, then the model check, place, settings, history and files are gathered into a Dispatch.
 * The run's row is claimed before the engine starts, and the pump then follows the engine. An
 * error from any of these stages lands in one place, which picks the outcome from the control's
 * flags, the kind of error and how far the run got.
 */
import { randomUUID } from "node:crypto";
import type { ThreadMcp } from "#lib/agent-runs/payload/preparation.ts";
import type { Log } from "#lib/log.ts";
import { cutText } from "#shared/cut-text.ts";
import { sleep } from "#shared/waiting.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Run } from "../../storage/runs/run.ts";
import { CopySetup } from "./copy-setup.ts";
import type { OwnEnd, RunEnds } from "./end.ts";
import { QUIT, STOPPED } from "./end.ts";
import { phaseTimer } from "./phase-timer.ts";
import type { FramePump } from "./pump.ts";
import { resumeInput } from "./resume.ts";
import type { RunEvents } from "./run-events.ts";
import type { ReadyPlace, RunSetup } from "./run-setup.ts";
import type { CoordinatorOptions, PreparationInput, PreparedRun, ReadyModel } from "./services.ts";
import { SetupSteps } from "./setup-steps.ts";
import type { TurnChanges } from "./turn-changes.ts";
import type { WorkingRuns } from "./working-runs.ts";
import { Cancelled, RunControl } from "./working-runs.ts";

/**
 * Keeps the cancelled status and the CANCELLED code of STOPPED, so only the sentence differs.
 */
export const STOPPED_BEFORE_START: OwnEnd = { ...STOPPED, message: "Stopped before it started." };
/**
 * The spread also carries over the cause "quit". RunEnds.finishWithout looks at it and leaves a
 * run without a dispatch key unended, unless the rules for its kind say "told".
 */
const QUIT_BEFORE_START: OwnEnd = { ...QUIT, message: "Tarnwick quit before this run started." };

/**
 * Serves two cases: a checkpoint that has no answer, and a claim of the resume that fails later.
 */
const CHANGED_BEFORE_RESUME = "This run changed before it could resume.";
/**
 * Cuts the messages of unexpected errors only. The sentence of a RunFailure is passed on uncut.
 */
const MAX_MESSAGE = 2_000;
/** A classifier may be an agent's program, whose start would slow that of the agent that the person waits for. */
const CLASSIFY_AFTER_MS = 2_000;

/** Ends a run with a code of its own and a sentence for the person. */
class RunFailure extends Error {
  /**
   * Becomes the code of the recorded end in #fail.
   */
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

type RunDriveOptions = CoordinatorOptions & {
  log: Log;
  working: WorkingRuns;
  events: RunEvents;
  changes: TurnChanges;
  ends: RunEnds;
  pump: FramePump;
};

/** The engine that a run gets, and what it is given. */
type Dispatch = {
  /**
   * Known to be ok, because #prepare throws before it builds a Dispatch from a gate that is not.
   */
  gate: ReadyModel;
  prepared: PreparedRun;
  /**
   * Given to the engine under the run's id before the start, and once more to prepareNext when the
   * pump has returned.
   */
  environment: Record<string, string>;
  /**
   * Stored by #claim on a first start. A resume does not write it again.
   */
  modeSource: string;
  /** The folder whose changes are to be told. */
  root: string;
};

/** Takes an admitted run from its first step to its end. */
export class RunDrive {
  readonly #options: RunDriveOptions;

  constructor(options: RunDriveOptions) {
    this.#options = options;
  }

  /** Makes the run ready, starts its engine and follows it. A run that resumes goes on after a question. Never fails. */
  async drive(run: Run, { resume }: { resume: boolean }): Promise<void> {
    const { activity, engine, events, pump, working } = this.#options;
    const control = new RunControl();
    // Set before the first await, so that whoever looks the run up by its id finds the control
    // during the whole preparation.
    working.controls.set(run.id, control);
    activity.change(run.threadId, run.id);
    // One object for all stages. #fail reads from the same steps which one was current when the
    // error came.
    const setup = { run, resume, control, steps: new SetupSteps(events, run.id), mark: phaseTimer(run) };
    // Turns true only when #start has returned. A stop during preparation is told as "Stopped
    // before it started.", one during the pump as "Stopped."
    let isStarted = false;
    try {
      const dispatch = await this.#prepare(setup);
      await this.#start(setup, dispatch);
      isStarted = true;
      await pump.pump(run.id, control);
      // The next prompt is likely for the same model and place.
      if (!working.closing && !working.stopped) engine.prepareNext(dispatch.environment);
    } catch (error) {
      await this.#fail(setup, error, isStarted);
    } finally {
      // An early error can leave the model check, the history or the files unawaited. The drive
      // returns only after settled has resolved.
      await control.settled();
      working.controls.delete(run.id);
    }
  }

  /**
   * Begins what does not depend on the place, makes the place ready, and only then collects the
   * rest for the input. Throws a RunFailure when the model is not available or a resume has no
   * answer.
   */
  async #prepare(setup: RunSetup): Promise<Dispatch> {
    const { attachments, beforeStart, classification, installationId, runs, threads } = this.#options;
    const { run, resume, control, steps, mark } = setup;
    const { id: runId, threadId, intent, botSlug } = run;
    mark("admitted");
    // The hook may be missing, or return a plain value or a promise. If it throws, the run ends
    // here, before the model check has begun.
    await control.unlessCancelled(Promise.resolve(beforeStart?.(run)));
    mark("beforeStart");
    // Not awaited, so it goes on beside the preparation and may fire after the run has failed.
    // Only closing holds it back by then. Runs of bots and resumed runs are passed over.
    if (!botSlug && !resume)
      void sleep(CLASSIFY_AFTER_MS).then(() => this.#options.working.closing || classification?.prompt(run));

    const { modeSetting: threadMode, place: kind, runSettings: threadSettings } = threads.get(threadId);
    // A run that an earlier version accepted has none of its own.
    const keptSettings = runs.runSettingsOf(runId);
    // Compares with undefined instead of using ??, so that a kept null stays null and does not
    // turn into the thread's settings.
    const runSettings = keptSettings === undefined ? threadSettings : keptSettings;
    // These take their time while the place is made ready.
    const checkingModel = control.begin(this.#options.gate(intent.engineId ?? ""));
    const readingHistory = control.begin(this.#options.priorRuns(run));
    const readingFiles = control.begin(Promise.resolve(attachments?.(runId)));
    // Both ways give the same shape. A folder comes without sandbox and apps.
    const place = await (kind === "directory"
      ? this.#openFolder(setup)
      : new CopySetup(this.#options, setup).prepare());
    const { apps, root, sandbox, target } = place;

    // The check has been going on since before the place was made ready, so this step covers only
    // what is left of it.
    steps.begin("provider", "Checking the model", "prep");
    const gate = await control.unlessCancelled(checkingModel);
    mark("gate");
    if (!gate.ok) throw new RunFailure("LOCAL_PROVIDER_UNAVAILABLE", gate.message);
    // A run that has both values keeps them. Otherwise the classification decides from the intent
    // and the thread. Without one, decided is undefined, the input gets nothing from it, and the
    // source becomes "user_picked".
    const decided =
      run.mode && run.modeSource
        ? { mode: run.mode, modeSource: run.modeSource }
        : classification?.decideRunMode(intent.mode, threadMode);
    const threadMcp = await this.#threadMcp(runId);
    mark("threadMcp");
    // On a first start this is false, and the spread below adds nothing. On a resume a missing
    // answer throws here, before anything is prepared for the engine.
    const resumed = resume && resumeInput(this.#answeredCheckpoint(runId));

    const history = await control.unlessCancelled(readingHistory);
    const files = await control.unlessCancelled(readingFiles);
    const localModel = gate.runtime.localModels?.[gate.option.modelId];
    // The conditional spreads leave a key out instead of setting it to undefined. Order counts:
    // where two spreads hold the same key, the later one wins.
    const input: PreparationInput = {
      runId,
      threadId,
      installationId,
      intent,
      threadMode,
      target,
      ...history,
      ...decided,
      ...(runSettings && { runSettings }),
      ...(botSlug && { botSlug }),
      ...(files !== undefined && { attachments: files }),
      ...(localModel && { localModel }),
      ...(threadMcp !== null && { threadMcp }),
      ...(apps && { apps }),
      ...(resumed && { resume: resumed }),
    };
    const prepared = await control.unlessCancelled(this.#options.prepare(input, sandbox));
    // Has to wait for prepare, since the engine id and the workers come from its result.
    const environment = await this.#options.engineEnvironment({
      engineId: prepared.payload.engineId,
      gate,
      ...(sandbox && { dockerHost: sandbox.endpoint }),
      ...(prepared.workers.length > 0 && { workers: prepared.workers }),
    });
    mark("prepare");
    steps.finish();
    return { gate, prepared, environment, modeSource: decided?.modeSource ?? "user_picked", root };
  }

  async #openFolder({ run, control, steps, mark }: RunSetup): Promise<ReadyPlace> {
    const { directory, runs } = this.#options;
    steps.begin("workspace", "Opening the folder", "prep");
    const target = await control.unlessCancelled(directory(run.threadId));
    steps.finish();
    mark("workspace");
    // The run's own shell environment wins over the latest one of its thread. With neither, the
    // target goes without.
    const shellEnv = runs.shellEnvOf(run) ?? runs.latestShellEnv(run.threadId);
    return { target: { ...target, ...(shellEnv && { shellEnv }) }, root: target.path, sandbox: null, apps: null };
  }

  /**
   * These tools are optional. A missing service, an empty result and an error all give null, and
   * only the error is logged.
   */
  async #threadMcp(runId: string): Promise<ThreadMcp | null> {
    const { log, threadMcp } = this.#options;
    try {
      return (await threadMcp?.(runId)) ?? null;
    } catch (error) {
      log("The run starts without Thread MCP tools.", error);
      return null;
    }
  }

  /**
   * A missing checkpoint and one without an answer fail alike. The copy repeats the answer so that
   * its type no longer allows undefined.
   */
  #answeredCheckpoint(runId: string) {
    const checkpoint = this.#options.runs.suspendCheckpoint(runId);
    if (checkpoint?.answer === undefined) throw new RunFailure("LOCAL_NOT_STARTED", CHANGED_BEFORE_RESUME);
    return { ...checkpoint, answer: checkpoint.answer };
  }

  /** Claims the run for one engine, whoever else may want it, and starts that engine. */
  async #start({ run, resume, control, mark }: RunSetup, dispatch: Dispatch): Promise<void> {
    const { activity, changes, engine, log, runs, working } = this.#options;
    // Looked at before the claim, so that a run cancelled during preparation is not given a
    // dispatch key here.
    if (control.cancelRequested) throw new Cancelled();
    if (working.closing)
      throw new RunFailure("LOCAL_NOT_STARTED", "Tarnwick closed before this run started. Retry to run it.");
    const dispatchKey = randomUUID();
    // A first start has generation 1, a resume the one that its claim hands back. The receipt, the
    // start and the cancel below all use this number.
    const generation = resume ? this.#claimResume(run.id, dispatchKey) : this.#claim(run.id, dispatchKey, dispatch);
    this.#recordCredential(run.id, generation, dispatch);
    // Nobody would be left to follow it.
    if (control.quit || working.stopped) throw new Cancelled();
    engine.setRunEnvironment(run.id, dispatch.environment);
    // Lets the engine start while the folder is still being looked at. engine.start has to return
    // without waiting for this promise, because begin and ready are called only afterwards.
    const folderSeen = Promise.withResolvers<void>();
    await engine.start(run.id, generation, dispatchKey, dispatch.prepared.payload, folderSeen.promise);
    mark("engineStart");
    // In a large folder this takes as long as the agent until its first word.
    if (!resume) changes.begin(run.id, dispatch.root);
    // Needed on a resume too, where begin is left out, or the engine's promise would stay pending.
    void changes.ready(run.id).then(folderSeen.resolve);
    runs.transition(run.id, "running");
    activity.change(run.threadId, run.id);
    // A cancel that came while the engine was starting is passed on now. If that fails it is only
    // logged, and the pump follows the run all the same.
    if (!control.cancelRequested) return;
    try {
      await engine.cancel(run.id, generation);
    } catch (error) {
      log("Cancel after start failed.", error);
    }
  }

  /**
   * The conditions in the UPDATE make the claim exclusive. Of two callers the first changes 1 row;
   * the second finds the dispatch key set, changes 0 and throws.
   */
  #claim(runId: string, dispatchKey: string, { prepared, modeSource }: Dispatch): number {
    const { payload, model, mode } = prepared;
    const { changes } = this.#options.database.sqlite
      .prepare(
        `UPDATE runs SET engine_generation = 1, engine_dispatch_key = ?, engine_id = ?, model = ?, mode = ?,
           mode_source = ? WHERE id = ? AND status = 'preparing' AND engine_dispatch_key IS NULL`,
      )
      .run(dispatchKey, payload.engineId, model, mode, modeSource, runId);
    if (changes !== 1) throw new RunFailure("LOCAL_NOT_STARTED", "This run changed before it could start.");
    // Has to equal the engine_generation that the statement sets.
    return 1;
  }

  #claimResume(runId: string, dispatchKey: string): number {
    const claimed = this.#options.runs.claimResume(runId, dispatchKey);
    if (!claimed) throw new RunFailure("LOCAL_NOT_STARTED", CHANGED_BEFORE_RESUME);
    return claimed.generation;
  }

  /**
   * A receipt that cannot be recorded does not keep the run from starting.
   */
  #recordCredential(runId: string, generation: number, { gate, prepared }: Dispatch): void {
    const { log, recordCredential } = this.#options;
    try {
      const { payload, workers } = prepared;
      recordCredential(runId, { generation, engineId: payload.engineId, gate, workers });
    } catch (error) {
      log("Could not record the run credential receipt.", error);
    }
  }

  /**
   * The order of the checks decides the outcome: a quit comes before a cancel, and a cancel before
   * the error itself.
   */
  async #fail({ run, resume, control, steps }: RunSetup, error: unknown, isStarted: boolean): Promise<void> {
    const { ends, log, promptWithdrawn, runs, working } = this.#options;
    // The next start finds the run as it is.
    if (working.stopped && !control.quit) return;
    // It was only about to go on, and still can.
    if (control.quit && runs.suspendCheckpoint(run.id)) return;
    const message = sentenceOf(error, "");
    // Another model would not help there.
    const failedInSandbox = steps.isCurrent("image") || steps.isCurrent("sandbox");
    steps.fail(message || "Failed.");
    if (control.quit) return ends.finishWithout(run.id, isStarted ? QUIT : QUIT_BEFORE_START);
    // The flag counts as well as the class, since a cancelled step may throw an error of its own.
    if (error instanceof Cancelled || control.cancelRequested) {
      // The prompt of a resumed run had already reached an engine before the pause, so it does not
      // count as withdrawn.
      if (!isStarted && !resume) promptWithdrawn?.(run.id);
      return ends.finishWithout(run.id, isStarted ? STOPPED : STOPPED_BEFORE_START);
    }
    if (error instanceof RunFailure) return ends.finishWithout(run.id, { status: "error", code: error.code, message });
    log(`Run ${run.id} failed before it finished.`, error);
    await ends.finishWithout(run.id, {
      status: "error",
      code: failedInSandbox ? "SANDBOX_PROVISION_FAILED" : "LOCAL_RUN_FAILED",
      message: cutText(message, MAX_MESSAGE) || "The run could not start.",
    });
  }
}
