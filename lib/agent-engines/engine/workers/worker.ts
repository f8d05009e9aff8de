/*
 * Runs one sub-agent from its wait for a slot to a report that the lead can read. run() takes a
 * slot of the worker's mode and starts #work, which either leads a turn in the run's own place or
 * hands the turn to implement() and records its beginning and end. What the turn emits passes
 * through #take, which feeds the output, the state, the evidence and the watchdog. One signal
 * joins the run's end with the worker's own stop, and the reason it carries decides whether the
 * worker counts as cancelled or failed.
 */
import { randomUUID } from "node:crypto";
import { localLeadReasoning } from "#lib/reasoning/local-lead-reasoning.ts";
import { runEngineFamily, supportsDirectWorkerControls } from "#shared/engines/engine-id.ts";
import { CONTENT_EVENT_KINDS } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Slots } from "#shared/slots.ts";
import { inTime, unlessAborted } from "#shared/waiting.ts";
import { workerReportTrailer } from "#shared/worker-management/worker-report.ts";
import type { AgentDefinitionEntry, RoleDescriptor, RunPayload } from "../../run-payload.ts";
import { createSubagentWatchdog, SUBAGENT_HARD_WALL_MS, type Watchdog } from "../../watchdog.ts";
import { WorkLog } from "../agents/work-log.ts";
import type { Turn } from "../driver.ts";
import { driverOf } from "../drivers.ts";
import { RunningWork } from "../running-work.ts";
import type { EngineTool } from "../tool.ts";
import { LongResults } from "../tools/long-results.ts";
import { toolsFor } from "../tools/tools-for.ts";
import { implement, type WorkSite } from "./implementation.ts";
import type { TeamRun } from "./team-run.ts";
import { type WorkerMode, workerPayload } from "./worker-model.ts";
import { WorkerOutput } from "./worker-output.ts";
import { workerSystemPrompt } from "./worker-prompt.ts";
import { WorkerState } from "./worker-state.ts";
import { type WorkerMessage, WorkerSteering } from "./worker-steering.ts";

/** A command that says nothing for long is no silent worker. */
const SIGN_OF_LIFE_MS = 60_000;

/** How long a worker that is stopped may take to save what it had changed. */
const MAX_SAVING_MS = 120_000;

/** In characters: more than a worker reads. */
const MOST_EVIDENCE = 50_000_000;

export type WorkerTask = {
  id: string;
  /** The lead's tool call that starts it. */
  callId: string;
  description: string;
  prompt: string;
  mode: WorkerMode;
  model: Pick<RoleDescriptor, "engineId" | "model" | "modelLimits">;
  definition: AgentDefinitionEntry | undefined;
  /**
   * Only how it starts: moveToBackground() changes the state that is told, not this field.
   */
  isBackground: boolean;
};

/**
 * The text holds the worker's last words when ok is true, and the message of the failure
 * otherwise.
 */
export type WorkerReport = { ok: boolean; text: string };

/** How many workers of a run do what at once. */
export type TeamSlots = Record<WorkerMode | "writers" | "integrations", Slots>;

/** Why a worker ended that was told to. */
class WorkerStopped extends Error {}

/** A sub-agent: a second turn beside the lead's, with tools of its own. */
export class Worker {
  readonly task: WorkerTask;
  readonly #run: TeamRun;
  readonly #team: TeamSlots;
  readonly #state: WorkerState;
  /**
   * Aborted by stop() with a WorkerStopped and by the watchdog with a plain Error. The first
   * reason stays, as later aborts change nothing.
   */
  readonly #stop = new AbortController();
  readonly #signal: AbortSignal;
  readonly #steering: WorkerSteering;
  readonly #output: WorkerOutput;
  readonly #evidence = new WorkLog({ withWords: false, longestResult: MOST_EVIDENCE, longest: MOST_EVIDENCE });
  /**
   * Calls that have no result yet. While there are some, the interval in #lead keeps the watchdog
   * from taking a long command for silence.
   */
  readonly #openCalls = new Set<string>();
  readonly #beginning = Promise.withResolvers<void>();
  /** It has begun, and is one that changes files. */
  #mayHaveChanged = false;
  /**
   * Null before the turn begins and while the worker is held. #hold puts a new one here, so
   * callers must read the field each time and not keep the object.
   */
  #watchdog: Watchdog | null = null;

  constructor(task: WorkerTask, run: TeamRun, team: TeamSlots) {
    const { id: workerId, callId, description, mode, model, definition, isBackground } = task;
    const { emit, payload, channel } = run;
    this.task = task;
    this.#run = run;
    this.#team = team;
    this.#signal = AbortSignal.any([run.signal, this.#stop.signal]);
    this.#output = new WorkerOutput(workerId, emit);
    const family = runEngineFamily(model.engineId);
    // Creating the state already emits the first snapshot, so the worker is seen as queued before
    // run() is called.
    this.#state = new WorkerState(
      {
        workerId,
        parentCallId: callId,
        description,
        phase: "queued",
        mode,
        agent: definition?.name ?? mode,
        model: model.model,
        engine: model.engineId,
        ...(family !== "mock" && { family }),
        canMessage: true,
        canPause: true,
        canCancel: true,
        humanControls: channel !== null && supportsDirectWorkerControls(payload.engineId),
        background: isBackground,
      },
      emit,
    );
    this.#steering = new WorkerSteering({
      workerId,
      signal: this.#signal,
      emit,
      onHeld: (isHeld) => this.#hold(isHeld),
    });
  }

  get hasEnded(): boolean {
    return this.#state.hasEnded;
  }

  /** It was told to stop, and may still be saving what it had changed. */
  get isStopping(): boolean {
    return this.#stop.signal.aborted;
  }

  /** Completes when it begins, which may never happen. */
  get begun(): Promise<void> {
    return this.#beginning.promise;
  }

  /** Works until there is a report, also when it fails. */
  async run(): Promise<WorkerReport> {
    // The slot is held until #work itself settles, which can be later than the report: run() may
    // give up on work that is still winding down.
    const work = this.#team[this.task.mode].run(() => this.#work());
    const giveUp = () => {
      throw this.#signal.reason;
    };
    // Decides what a stop waits for. Before files may have changed, or when the whole run is over,
    // it gives up at once with the reason of the abort. Otherwise the work gets up to 120,000 ms
    // to end by itself: stopped at minute 3, it may take until minute 5. If it still completes in
    // that time, the report is ok.
    const stopped = () => {
      if (!this.#mayHaveChanged || this.#run.signal.aborted) return giveUp();
      // Its own end tells what became of its changes.
      return inTime(unlessAborted(work, this.#run.signal, giveUp), MAX_SAVING_MS, giveUp);
    };
    try {
      const text = await unlessAborted(work, this.#signal, stopped);
      this.#state.change({ phase: "done" });
      return { ok: true, text };
    } catch (failure) {
      // An abort reason can be any value, so one that is not an Error gets a general sentence.
      const error = failure instanceof Error ? failure.message : "The run ended before this sub-agent did.";
      // A stop by the watchdog has a plain Error as its reason and ends as "error"; one through
      // stop(), or the end of the run, ends as "cancelled".
      const wasStopped = this.#signal.reason instanceof WorkerStopped || this.#run.signal.aborted;
      this.#state.change({ phase: wasStopped ? "cancelled" : "error", error });
      return { ok: false, text: error };
    } finally {
      // Needed after success and failure alike: the watchdog must not fire later, text that still
      // waits for its timer goes out, and messages nobody claimed become undelivered.
      this.#watchdog?.stop();
      this.#output.flush();
      this.#steering.end();
    }
  }

  send(message: WorkerMessage): void {
    this.#steering.send(message);
  }

  pause(): void {
    this.#steering.pause();
    // Only asked for so far. The phase turns to "paused" through #hold, once the steering holds
    // the worker at its next claim.
    this.#state.change({ phase: "pausing", pauseRequested: true });
  }

  resume(): void {
    this.#steering.resume();
    // Told here as well as in #hold, because a pause taken back before the next claim never
    // reaches #hold.
    this.#state.change({ phase: "working", pauseRequested: false });
  }

  stop(reason: string): void {
    // Told before the abort, whose listeners run at once. In the other order the end could
    // overtake "cancelling".
    this.#state.change({ phase: "cancelling", canMessage: false, canPause: false, canCancel: false });
    this.#stop.abort(new WorkerStopped(reason));
  }

  /** Tells its end before it comes, since nobody will hear of it then. */
  leave(reason: string): void {
    // The text goes out before the end is told. An ended state takes no more changes, so what
    // run() tells later has no effect. Nothing is aborted here.
    this.#output.flush();
    this.#state.change({ phase: "cancelled", error: reason });
  }

  /** The lead goes on without it. */
  moveToBackground(): void {
    this.#state.change({ background: true });
  }

  async #work(): Promise<string> {
    // A slot may come free only after the worker was stopped. It then ends here, without being
    // shown as working and with begun still pending.
    this.#signal.throwIfAborted();
    const { mode, model } = this.task;
    this.#state.change({ phase: "working", startedAt: Date.now() });
    this.#beginning.resolve();
    const payload = workerPayload(this.#run.payload, model, mode);
    if (mode === "implement") return await this.#implement(payload);
    // The empty note means that the worker shares the lead's place; the system prompt leaves empty
    // parts out.
    const words = await this.#lead({ place: this.#run.place, payload, note: "" });
    return words + (await this.#evidenceNote());
  }

  /** A worker that changes files has a run of its own, which hears of its beginning and its end. */
  async #implement(payload: RunPayload): Promise<string> {
    const { id: workerId, prompt, model } = this.task;
    const startedAt = Date.now();
    this.#tellLifecycle({ state: "started", prompt, engineId: model.engineId, model: model.model });
    try {
      const { words, outcome } = await implement({
        ...this.#team,
        run: this.#run,
        payload,
        state: this.#state,
        signal: this.#signal,
        lead: (site) => {
          // From here on a stop waits for the changes to be saved. Until implement() calls this,
          // run() gives up at once.
          this.#mayHaveChanged = true;
          return this.#lead(site);
        },
      });
      // The clock can be set back during the work, so the elapsed time is kept from going below
      // zero.
      const report = workerReportTrailer({ workerId, elapsedMs: Math.max(0, Date.now() - startedAt), ...outcome });
      // The trailer goes only into the record; the lead gets the bare words.
      this.#tellLifecycle({ state: "done", finalMessage: `${words}\n\n${report}` });
      return words;
    } catch (error) {
      const state = this.#signal.reason instanceof WorkerStopped ? "cancelled" : "error";
      this.#tellLifecycle({ state, errorMessage: error instanceof Error ? error.message : String(error) });
      // Thrown on so that run() can make the failed report of it.
      throw error;
    }
  }

  #tellLifecycle(payload: { state: string } & Record<string, string>): void {
    const { id: workerId } = this.task;
    // The writeId joins worker and state, so worker w writes "w:started" and later, for example,
    // "w:done".
    this.#run.record({
      kind: "workerLifecycle",
      writeId: `${workerId}:${payload.state}`,
      payload: { workerId, ...payload },
    });
  }

  /** Has the turn, and gives its last words. */
  async #lead({ place, payload, note }: WorkSite): Promise<string> {
    const { task } = this;
    const { mode, definition, model } = task;
    const { environment, log } = this.#run;
    // Starts with the turn, so the time spent waiting for a slot does not count as silence or as
    // work.
    this.#watchdog = this.#watch();
    const signsOfLife = setInterval(() => this.#openCalls.size > 0 && this.#watchdog?.bump(), SIGN_OF_LIFE_MS);
    await using ending = new AsyncDisposableStack();
    // Deferred first and therefore run last, as the stack disposes in reverse order: whatever is
    // added to ending later is closed before the timers stop. It runs also when the turn throws.
    ending.defer(() => {
      clearInterval(signsOfLife);
      this.#watchdog?.stop();
    });
    const run = { ...this.#run, place, payload, work: new RunningWork(), ending };
    const [driver, tools] = await Promise.all([driverOf({ payload, environment, log }), toolsFor(run)]);
    const { workerContext: context } = payload.input;
    const turn: Turn = {
      runId: randomUUID(),
      engineId: model.engineId,
      model: model.model,
      reasoning: reasoningOf(task),
      systemPrompt: workerSystemPrompt({ mode, workspace: note, context, definition }),
      promptCacheKey: undefined,
      history: [],
      prompt: { text: task.prompt, images: [] },
      tools: allowedTools(tools, definition),
      askPerson: null,
      results: new LongResults(run),
      mcpServers: {},
      resume: undefined,
      steering: this.#steering,
      emit: (event) => this.#take(event),
      heard: () => this.#watchdog?.bump(),
      callIds: this.#run.callIds,
      log,
      // Marks the usage as a sub-agent's and names the worker, which tells it apart from the
      // lead's own in the same record.
      record: (usage) => {
        this.#run.record({ ...usage, payload: { ...usage.payload, workerId: task.id, role: "subagent" } });
      },
      remember() {},
    };
    // Why it was stopped says more than what its agent makes of that.
    const end = await driver.lead(turn, this.#signal).finally(() => this.#signal.throwIfAborted());
    if (end.kind === "error") throw new Error(end.data.message);
    const { outcome, error, finalMessage = "" } = end.data.result;
    // A turn can end without an error event and still not be done, for example when it was
    // interrupted. That too must become a failed report.
    if (outcome !== "done") throw new Error(error?.message ?? "The sub-agent was interrupted.");
    return finalMessage;
  }

  /** Where the lead finds what an investigation rests on. */
  async #evidenceNote(): Promise<string> {
    // Only investigations get the note, and only when their tools gave something.
    if (this.task.mode !== "explore" || this.#evidence.isEmpty) return "";
    try {
      const path = await new LongResults(this.#run).keep(this.#evidence.text());
      return `\n\n[Everything that the sub-agent's tools gave is in ${path}. Search there before you open a source again.]`;
    } catch (error) {
      // Failing to keep the evidence must not cost the lead the answer, so the report goes out
      // without the note.
      this.#run.log("What a sub-agent's tools gave could not be kept for the lead.", error);
      return "";
    }
  }

  /** Tells the run of what the worker does, in its place. */
  #take(event: TarnEvent): void {
    const { emit } = this.#run;
    // The worker's id, not the callId of the lead's tool call: that one stands in the state's
    // snapshot.
    const parentCallId = this.task.id;
    // Done before the switch, so that kinds which are dropped below still count as a sign of life.
    this.#watchdog?.bump();
    this.#evidence.take(event);
    if (CONTENT_EVENT_KINDS.has(event.kind)) this.#state.goOn();
    switch (event.kind) {
      case "message.part":
        return this.#output.take(event.data);
      case "message.part.delta":
        return this.#output.add(event.data.partId, event.data.delta);
      case "tool.call":
        // Text is held back for a moment to be told together. Without this flush, words spoken
        // before the call would appear after it.
        this.#output.flush();
        this.#openCalls.add(event.data.id);
        return emit({ kind: event.kind, data: { ...event.data, parentCallId } });
      case "tool.result":
        this.#openCalls.delete(event.data.id);
        return emit({ kind: event.kind, data: { ...event.data, parentCallId } });
      case "todo.updated":
        return emit({ kind: event.kind, data: { ...event.data, parentCallId } });
      case "transcript.retract":
        // The worker's text went out as worker.output and stays told, so no part ids are passed
        // on.
        return emit({ kind: event.kind, data: { ...event.data, partIds: [] } });
      case "tool.output":
      case "tool.frame":
      case "tool.media":
      case "file.change":
        return emit(event);
      case "rate-limit":
        // Shown until the next content event, when goOn() clears it.
        return this.#state.change({ activity: event.data.message.slice(0, 200) });
      case "usage": {
        const { inputTokens, outputTokens, cacheRead, cacheCreate } = event.data;
        return this.#state.noteUsage({ inputTokens, outputTokens, cacheRead, cacheCreate });
      }
      default:
        return;
    }
  }

  /** A worker that the person holds is neither silent nor late. */
  #hold(isHeld: boolean): void {
    // The old watchdog is stopped first, or it would abort a worker that is merely held. Going on
    // creates a new one, so both silence and total time count from zero again.
    this.#watchdog?.stop();
    this.#watchdog = isHeld ? null : this.#watch();
    this.#state.change(isHeld ? { phase: "paused" } : { phase: "working", pauseRequested: false });
  }

  #watch(): Watchdog {
    const watchdog = createSubagentWatchdog({ hardCapMs: SUBAGENT_HARD_WALL_MS, log: this.#run.log });
    watchdog.signal.addEventListener("abort", () => {
      const why = watchdog.reason() === "silence" ? "said nothing for too long" : "worked for too long";
      // A plain Error on purpose of the check in run(): as a WorkerStopped it would be reported as
      // cancelled instead of failed.
      this.#stop.abort(new Error(`The sub-agent ${why}, so it was stopped.`));
    });
    return watchdog;
  }
}

function reasoningOf({ definition, model: { engineId } }: WorkerTask): Turn["reasoning"] {
  if (!definition?.reasoningLevel) return undefined;
  const reasoning = localLeadReasoning({ engineId, reasoningLevel: definition.reasoningLevel });
  // A level that does not resolve as explicit for this engine is left out rather than replaced by
  // another.
  return reasoning.resolution === "explicit" ? (reasoning as Turn["reasoning"]) : undefined;
}

/** The tools that its definition names. It may have been written for other programs, and name none of ours. */
function allowedTools(tools: EngineTool[], definition: AgentDefinitionEntry | undefined): EngineTool[] {
  // If the definition names Read and Bash and only Read exists here, the worker gets Read alone.
  // If no name matches, or no tools are named, it gets the full set.
  const allowed = tools.filter(({ name }) => definition?.tools?.includes(name));
  return allowed.length > 0 ? allowed : tools;
}
