import type { ContextMessage } from "#lib/agent-engines/run-payload.ts";
import type { ThreadMcp } from "#lib/agent-runs/payload/preparation.ts";
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import { ASIDE_WITHHELD_TOOLS } from "#lib/mcp/thread-tools.ts";
import { cutText } from "#shared/cut-text.ts";
import { inTime } from "#shared/waiting.ts";
import type { BackgroundWork } from "../../base/background-work.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import type { ThreadPlaces } from "../../workspace/folders/places.ts";
import type { PreparationInput, RunTarget } from "../coordinator/services.ts";
import type { EngineServices, ModelServices } from "../services.ts";
import type { StageEnd, StageEngine, StageEngineOptions, StageOutcome, StageStart } from "../stage-engine.ts";

const QUIT_DRAIN_MS = 2_000;
const MAX_MESSAGE = 2_000;

/** What asides of every kind need of the run side. */
export type AsideServices = {
  runs: Runs;
  places: Pick<ThreadPlaces, "ensure" | "target">;
  appsOf: EngineServices["appsOf"];
  models: Pick<ModelServices, "gate" | "prepare" | "priorRuns">;
  /** Fails while the engine's program is missing. */
  assertEngine(): void;
  background: Pick<BackgroundWork, "track">;
  /** The run's access to its thread's tools. */
  threadMcp(runId: string): Promise<ThreadMcp | null>;
  releaseThreadMcp(runId: string): void;
  /** Nobody works in the thread's sandbox now, unless another run does. */
  sandboxIdle(threadId: string): void;
  installationId: string;
  log: Log;
};

type AsideRunsOptions = AsideServices & {
  stages: StageEngine;
  botSlug: string;
  /** Without it an answer may take as long as it needs. */
  timeoutMs?: number;
  /** Whether an end without a word is a failure. */
  needsWords?: boolean;
  /** What the person reads of answers that did not come. */
  texts: { interrupted: string; engineExited: string; failed: string; timedOut?: string };
};

/** A question beside a thread's work, and what its model is told besides the thread's history. */
export type AsideQuestion = {
  run: Run;
  /** The first thing that the run says of itself. */
  opening?: string;
  /** What was said before in the same side conversation. */
  conversation?: readonly ContextMessage[];
  /** Gives the files that came with the question. */
  attachments?(): Promise<PreparationInput["attachments"]>;
};

export type AsideEnd = { status: "done" | "error" | "cancelled"; event: StageEnd; finalMessage: string };

const STOPPED: AsideEnd = {
  status: "cancelled",
  event: { code: "CANCELLED", message: "Stopped." },
  finalMessage: "",
};

/** Answers questions of one kind beside threads' work: reading only, at once, and never again after a restart. */
export class AsideRuns {
  readonly #options: AsideRunsOptions;
  /** The answers under way. A stop's reason is the `AsideEnd` that it leads to. */
  readonly #live = new Map<string, { answering: Promise<AsideEnd>; stop: AbortController }>();
  #closed = false;

  constructor(options: AsideRunsOptions) {
    this.#options = options;
  }

  get closed(): boolean {
    return this.#closed;
  }

  owns(runId: string): boolean {
    return this.#live.has(runId);
  }

  /** Starts answering. `ended` hears how that went just before the run's end is stored. Never fails. */
  start(question: AsideQuestion, ended: (end: AsideEnd) => void = () => {}): void {
    const { background, sandboxIdle, stages } = this.#options;
    const { id, threadId } = question.run;
    const stop = new AbortController();
    if (this.#closed) stop.abort(this.#interrupted);
    const { signal } = stop;
    const answering = this.#answer(question, signal)
      .then((outcome) => this.#endOf(outcome, signal))
      .catch((error) => this.#failure(id, error, signal))
      .then(async (end) => {
        this.#releaseThreadMcp(id);
        ended(end);
        await stages.finish(id, end.status, end.event, "answered");
        sandboxIdle(threadId);
        return end;
      })
      .finally(() => this.#live.delete(id));
    this.#live.set(id, { answering, stop });
    background.track(answering);
  }

  #answer(question: AsideQuestion, signal: AbortSignal): Promise<StageOutcome> {
    const { stages, timeoutMs = Number.POSITIVE_INFINITY } = this.#options;
    const prepare = () => this.#prepare(question, signal);
    return stages.drive(question.run, { signal, prepare, timeoutMs });
  }

  async #prepare(
    { run, opening, conversation = [], attachments }: AsideQuestion,
    signal: AbortSignal,
  ): Promise<StageStart> {
    const { appsOf, assertEngine, installationId, models, places, runs, stages } = this.#options;
    const { id, threadId, botSlug, intent } = run;
    const { engineId = "" } = intent;
    if (opening) await stages.publish(id, { kind: "status", data: { label: opening } });
    const place = await places.ensure(threadId);
    const gate = await models.gate(engineId);
    if (!gate.ok) throw new Error(gate.message);
    assertEngine();
    const { target, endpoint } = await places.target(place);
    const localModel = gate.runtime.localModels?.[gate.option.modelId];
    const apps = await appsOf(threadId);
    const files = await attachments?.();
    // Nobody would take back the access of a run that has ended meanwhile.
    signal.throwIfAborted();
    const threadMcp = await this.#threadMcp(id);
    const input: PreparationInput = {
      runId: id,
      threadId,
      installationId,
      intent,
      target: withShellEnv(target, runs.latestShellEnv(threadId)),
      unattended: true,
      mode: "asking",
      modeSource: "user_picked",
      botSlug: botSlug!,
      ...(await models.priorRuns(run)),
      ...(localModel && { localModel }),
      ...(apps && { apps }),
      ...(files && { attachments: files }),
      ...(threadMcp && { threadMcp }),
    };
    const { payload, workers } = await models.prepare(input, null);
    return { payload: withConversation(payload, conversation), gate, dockerHost: endpoint, workers };
  }

  async #threadMcp(runId: string): Promise<ThreadMcp | null> {
    const { log, stages, threadMcp } = this.#options;
    try {
      const access = await threadMcp(runId);
      if (!access) return null;
      const { serverUrl, token, scriptsDir, tools, github = false } = access;
      const offered = tools.filter((tool) => !ASIDE_WITHHELD_TOOLS.includes(tool));
      // The thread's recap and goal are no concern of a question beside its work.
      return { serverUrl, token, scriptsDir, tools: offered, github };
    } catch (error) {
      log(`The ${stages.label} starts without Thread MCP tools.`, error);
      return null;
    }
  }

  #releaseThreadMcp(runId: string): void {
    const { log, releaseThreadMcp, stages } = this.#options;
    try {
      releaseThreadMcp(runId);
    } catch (error) {
      log(`Could not release ${stages.label} ${runId}'s Thread MCP token.`, error);
    }
  }

  #endOf({ terminal, timedOut }: StageOutcome, signal: AbortSignal): AsideEnd {
    const { needsWords, texts } = this.#options;
    const { engineExited, timedOut: tooLong } = texts;
    const result = terminal?.kind === "done" ? terminal.data.result : null;
    const finalMessage = result?.finalMessage ?? "";
    if (result?.outcome === "done" && (finalMessage.trim() || !needsWords))
      return { status: "done", event: terminal, finalMessage };
    if (signal.aborted) return signal.reason;
    if (timedOut && tooLong) return failed("STAGE_TIMEOUT", tooLong);
    if (!terminal) return failed("LOCAL_ENGINE_EXITED", engineExited);
    return { status: result?.outcome === "cancelled" ? "cancelled" : "error", event: terminal, finalMessage };
  }

  #failure(runId: string, error: unknown, signal: AbortSignal): AsideEnd {
    const { log, stages, texts } = this.#options;
    if (signal.aborted) return signal.reason;
    log(`${stages.label} ${runId} failed.`, error);
    return failed("LOCAL_RUN_FAILED", cutText(sentenceOf(error, texts.failed), MAX_MESSAGE));
  }

  get #interrupted(): AsideEnd {
    return failed("LOCAL_INTERRUPTED", this.#options.texts.interrupted);
  }

  /** Stops an answer for the person. It ends once its engine has. */
  async cancel(runId: string): Promise<{ ok: true }> {
    this.#live.get(runId)?.stop.abort(STOPPED);
    return { ok: true };
  }

  /** Ends what the last controller left. */
  async recover(): Promise<void> {
    await this.#endLeft((run) => this.#options.stages.endInterrupted(run, this.#options.texts.interrupted));
  }

  /** Stops every answer, and waits a while for their ends. Those that do not come are stored all the same. */
  async close(drainMs: number = QUIT_DRAIN_MS): Promise<void> {
    const { stages, texts } = this.#options;
    this.#closed = true;
    const live = [...this.#live.values()];
    for (const { stop } of live) stop.abort(this.#interrupted);
    await inTime(Promise.all(live.map(({ answering }) => answering)), drainMs, () => {});
    await this.#endLeft((run) => stages.abandon(run.id, texts.interrupted));
    stages.stop();
  }

  async #endLeft(end: (run: Run) => Promise<void>): Promise<void> {
    const { botSlug, log, runs, stages } = this.#options;
    try {
      const left = runs.liveAsideIds(botSlug).map((id) => runs.get(id));
      await Promise.all(left.map(end));
    } catch (error) {
      log(`Could not read each ${stages.label} in progress.`, error);
    }
  }
}

const failed = (code: string, message: string): AsideEnd => ({
  status: "error",
  event: { code, message },
  finalMessage: "",
});

function withShellEnv(target: RunTarget, shellEnv: ReturnType<Runs["latestShellEnv"]>): RunTarget {
  return target.place === "directory" && shellEnv ? { ...target, shellEnv } : target;
}

/** The side conversation comes after the thread's history, just before the question. */
function withConversation<Payload extends { engineId: string }>(
  payload: Payload,
  conversation: readonly ContextMessage[],
): Payload {
  const { input } = payload as unknown as { input?: { contextMessages?: readonly ContextMessage[] } };
  if (conversation.length === 0 || !input) return payload;
  return { ...payload, input: { ...input, contextMessages: [...(input.contextMessages ?? []), ...conversation] } };
}

/** Answers for the person what an aside's model asks, since nobody looks at it. */
export function answerUnattended(
  { engine, bus }: { engine: EngineHost; bus: RunBus },
  { text, answered, declined }: { text: string; answered: string; declined: string },
): NonNullable<StageEngineOptions["onAsk"]> {
  return async (runId, ask) => {
    const isQuestion = ask.kind === "question.ask";
    await engine.answer(runId, 1, ask.data.token, isQuestion ? { decision: "answer", text } : { decision: "deny" });
    await bus.publish(runId, { kind: "status", data: { label: isQuestion ? answered : declined } });
  };
}
