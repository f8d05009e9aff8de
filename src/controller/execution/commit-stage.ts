/*
 * Turns a staged diff into a commit message by asking the thread's model, in a stage run that is
 * stored beside the thread's other runs. A call goes from writeMessage through the insertion of
 * the run to the engine, whose outcome is then either parsed into a message or turned into a
 * failure that ends the run. A second task watches for a waiting prompt and stops the stage when
 * it takes too long. Both that task and close stop a stage through its abort controller, with a
 * StageFailure as the reason. After a restart, recover has to end the stages still marked live.
 */
import { randomUUID } from "node:crypto";
import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import {
  COMMIT_MESSAGE_DIFF_BUDGET,
  COMMIT_MESSAGE_SYSTEM_PROMPT,
  parseCommitMessage,
} from "#lib/agent-runs/commit-message.ts";
import { resolveLocalEngine } from "#lib/agent-runs/payload/engine.ts";
import type { ApiRun } from "#lib/agent-runs/payload/preparation.ts";
import { exitNote, stderrNote } from "#lib/desktop-agent/stderr-excerpt.ts";
import { cutText } from "#shared/cut-text.ts";
import { providerOfEngine } from "#shared/engines/engine-id.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { inTime, sleep } from "#shared/waiting.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Run } from "../storage/runs/run.ts";
import { latestEngine } from "../storage/runs/thread-engine.ts";
import type { ThreadPlaces } from "../workspace/folders/places.ts";
import { failureToldBy, toldBy } from "./coordinator/run-events.ts";
import type { EngineServices, ModelServices } from "./services.ts";
import type { StageEngine, StageOutcome } from "./stage-engine.ts";

export const COMMIT_STAGE_LABEL = "commit stage";

/** Why a stage wrote no message: what ends its run, and the reason for the log. */
type StageFailure = { code: string; message: string; reason: string };

/**
 * Tells these runs from other kinds of stages, which #endLeft must leave alone.
 */
const BOT_SLUG = "commit";
/**
 * Stored with the run as its prompt. The engine is sent a different one, which holds the diff.
 */
const PROMPT = "Make commits for the changes in this workspace.";
/**
 * Five minutes for the engine's work. A waiting prompt usually cuts this far shorter.
 */
const TIMEOUT_MS = 300_000;
/** How long the person's next prompt waits for a message. */
const PROMPT_PATIENCE_MS = 20_000;
/**
 * Bounds the engine's own error text in the log; the run keeps the text in full.
 */
const MAX_LOGGED = 300;
const MAX_MESSAGE = 2_000;
/**
 * A close waits this long for stopped stages to record their own ends before it abandons the rest.
 */
const QUIT_DRAIN_MS = 2_000;
const INTERRUPTED = "Tarnwick closed before the commit message was written.";
const CLOSED: StageFailure = { code: "LOCAL_INTERRUPTED", message: INTERRUPTED, reason: "Tarnwick was closed" };
const GAVE_WAY: StageFailure = {
  code: "COMMIT_MESSAGE_EMPTY",
  message: "Your next prompt was waiting, so the commit got a plain message.",
  reason: "the thread's next prompt was waiting",
};

type CommitStageOptions = Pick<EngineServices, "activity" | "database" | "engine" | "log" | "runs"> & {
  stages: StageEngine;
  models: Pick<ModelServices, "gate">;
  /** Unlocks the key of a model that the person pays for. */
  apiRun(engineId: string): Promise<ApiRun>;
  places: Pick<ThreadPlaces, "current" | "target">;
  /** Fails while the engine's program is missing. */
  assertEngine(): void;
  /** The thread can start its next run. */
  kick(threadId: string): void;
  promptPatienceMs?: number;
};

/** Has the thread's model write the messages of its commits, each in a run of its own that the thread shows. */
export class LocalCommitStage {
  readonly #options: CommitStageOptions;
  /** The runs at work. A stop's reason is a `StageFailure`. */
  readonly #live = new Map<string, { stop: AbortController; writing: Promise<unknown> }>();

  constructor(options: CommitStageOptions) {
    this.#options = options;
  }

  /**
   * Gives the message for a staged diff; null without one, for whatever reason, and the commit gets its plain subject. The
   * caller holds the thread's folder, so this waits for nothing that may need that. It never fails.
   */
  async writeMessage(threadId: string, diff: string): Promise<CommitMessage | null> {
    const { activity, kick } = this.#options;
    // A diff of nothing but white space gets no run, so the thread shows nothing for it.
    const run = diff.trim() ? await this.#insertRun(threadId) : null;
    if (!run) return null;
    activity.change(threadId, run.id);
    const stop = new AbortController();
    const writing = this.#writeOrEnd(run, diff, stop.signal);
    this.#live.set(run.id, { stop, writing });
    const written = new AbortController();
    // Not awaited, since it may outlive its use: the abort of written below is what ends the watch
    // when the stage is done first.
    void this.#giveWay(threadId, stop, written.signal);
    const message = await writing;
    written.abort();
    this.#live.delete(run.id);
    // The thread's next run waited for this one.
    kick(threadId);
    return message;
  }

  /** Keeps a prompt that waits for the commit from waiting long: a plain message costs the person less. */
  async #giveWay(threadId: string, stop: AbortController, signal: AbortSignal): Promise<void> {
    // With the default, a prompt that arrives 5 seconds into the stage stops it at about 25
    // seconds, and one that already waits at the start stops it at about 20.
    const { activity, promptPatienceMs = PROMPT_PATIENCE_MS, runs } = this.#options;
    // The stage's own run is live too, so this depends on listForThread leaving it out. Otherwise
    // the patience would begin at once for a stage that nobody waits for.
    const isAwaited = () => runs.listForThread(threadId).some(({ status }) => !hasEnded(status));
    // Subscribes before the first look at the runs, so that a prompt arriving between the two is
    // not missed.
    const changes = activity.subscribe((tick) => tick.kind === "change" && tick.threadId === threadId, signal);
    if (!isAwaited()) for await (const _ of changes) if (isAwaited()) break;
    changes.close();
    await sleep(promptPatienceMs, signal);
    // The stage may have finished during the sleep, and then there is nothing left to stop.
    if (!signal.aborted) stop.abort(GAVE_WAY);
  }

  /** Ends what the last controller left, for which the thread's next run waits. */
  async recover(): Promise<void> {
    await this.#endLeft((run) => this.#options.stages.endInterrupted(run, INTERRUPTED));
  }

  /** Stops every stage, and waits a while for their ends. */
  async close(): Promise<void> {
    const { stages } = this.#options;
    // The first abort fixes the reason, so a stage that already gave way to a prompt keeps that
    // reason here.
    for (const { stop } of this.#live.values()) stop.abort(CLOSED);
    const ends = [...this.#live.values()].map(({ writing }) => writing);
    await inTime(Promise.all(ends), QUIT_DRAIN_MS, () => {});
    // Stages that did not end within the drain are still live in the store. They are given up
    // there, so that their threads are not left waiting on them.
    await this.#endLeft((run) => stages.abandon(run.id, INTERRUPTED));
    stages.stop();
  }

  async #endLeft(end: (run: Run) => Promise<void>): Promise<void> {
    const { kick, runs } = this.#options;
    const left = runs.liveStageIds().map((id) => runs.get(id));
    // A thread is kicked after its stage has ended, since a live stage would still hold back the
    // next run.
    const ends = left
      .filter(({ botSlug }) => botSlug === BOT_SLUG)
      .map((run) => end(run).then(() => kick(run.threadId)));
    await Promise.all(ends);
  }

  async #writeOrEnd(run: Run, diff: string, signal: AbortSignal): Promise<CommitMessage | null> {
    const { log, stages } = this.#options;
    try {
      return await this.#write(run, diff, signal);
    } catch (error) {
      // After a stop the error is a mere consequence of the abort, so it is left out of the log.
      log(`Commit stage ${run.id} failed; using the fallback subject.`, signal.aborted ? undefined : error);
      const message = cutText(sentenceOf(error, "The commit stage failed."), MAX_MESSAGE);
      // An aborted signal carries a StageFailure, which can end the run as it is. Other errors are
      // wrapped in one of the same shape.
      await stages.finish(run.id, "error", signal.aborted ? signal.reason : { code: "COMMIT_STAGE_FAILED", message });
      return null;
    }
  }

  async #insertRun(threadId: string): Promise<Run | null> {
    const { database, log, places, runs } = this.#options;
    // The newest listed run becomes the parent, so a thread without runs gets no stage.
    const parent = runs.listForThread(threadId).at(-1);
    const engineId = latestEngine(database, threadId)?.engineId;
    if (!parent || !engineId) return null;
    try {
      // Checked before the insertion, so that a thread working outside a sandbox gets no run that
      // would have to be ended again.
      if ((await places.current(threadId))?.place !== "sandbox") return null;
      const task = { id: randomUUID(), prompt: PROMPT, engineId, model: resolveLocalEngine(engineId).model };
      // Stored as preparing, which makes the run live at once: from here on something has to end
      // it.
      return runs.insertStage({ ...task, threadId, parentRunId: parent.id, botSlug: BOT_SLUG, status: "preparing" });
    } catch (error) {
      log("Could not start the commit stage; using the fallback subject.", error);
      return null;
    }
  }

  async #write(run: Run, diff: string, signal: AbortSignal): Promise<CommitMessage | null> {
    const { apiRun, assertEngine, engine, log, models, places, stages } = this.#options;
    const { id, threadId } = run;
    // Present because #insertRun gives up when the thread has no engine.
    const engineId = run.intent.engineId!;
    const outcome = await stages.drive(run, {
      signal,
      wait: false,
      timeoutMs: TIMEOUT_MS,
      prepare: async () => {
        await stages.publish(id, { kind: "status", data: { label: "committing changes", note: "1 repo(s)" } });
        // The model is checked before the sandbox is asked for, so an unusable model fails without
        // waiting for Docker.
        const gate = await models.gate(engineId);
        if (!gate.ok) throw new Error(gate.message);
        assertEngine();
        const { target, endpoint } = await places.target((await places.current(threadId))!);
        const payload = stages.payload(run, {
          engineId,
          target,
          gate,
          input: {
            prompt: `Staged diff:\n\n${cutText(diff, COMMIT_MESSAGE_DIFF_BUDGET)}`,
            systemPrompt: COMMIT_MESSAGE_SYSTEM_PROMPT,
            mode: "asking",
            autoApprove: true,
          },
          ...(providerOfEngine(engineId) === "api" && { apiModel: await apiRun(engineId) }),
        });
        // The key of a paid model is unlocked for the api provider alone; with another provider
        // the payload has no apiModel.
        return { payload, gate, dockerHost: endpoint };
      },
    });

    const { terminal, text, timedOut } = outcome;
    // Both conditions count: an engine can finish in order and still report another outcome, and
    // its text is then not parsed.
    const isAnswered = terminal?.kind === "done" && terminal.data.result.outcome === "done";
    const message = isAnswered ? parseCommitMessage(text) : null;
    // A message that was complete before the stop took hold still counts, so an abort matters here
    // when there is no message.
    const wasStopped = message === null && signal.aborted;
    const failure: StageFailure | null = wasStopped
      ? signal.reason
      : commitStageFailure(outcome, engine.exitCode(id), message !== null);
    if (!failure) {
      await stages.finish(id, "done", terminal);
      return message;
    }
    // When the model answered in time, the fault lies in its text, and the engine's error output
    // would explain nothing.
    const said = isAnswered && !timedOut ? "" : stderrNote(engine.stderrExcerpt(id));
    log(
      `Commit stage ${id} (${engineId}) wrote no commit message: ${failure.reason}. The fallback subject was used.${said}`,
    );
    // The engine's own error event is stored unchanged. After a timeout or a stop it would hide
    // the real cause, and a done event would not say that the message is missing, so those runs
    // end with the failure.
    const isOwnEnd = terminal?.kind === "error" && !timedOut && !wasStopped;
    await stages.finish(id, "error", isOwnEnd ? terminal : failure);
    return null;
  }
}

/** Null for a stage that wrote a message. */
export function commitStageFailure(
  { terminal, text, timedOut }: Pick<StageOutcome, "terminal" | "text" | "timedOut">,
  exitCode: number | null | undefined,
  wroteMessage: boolean,
): StageFailure | null {
  // The order of the checks decides which cause is told. A timeout comes first, even when a
  // message arrived, then a missing terminal event, then what that event reports, and last an
  // answer that could not be used.
  const exit = exitNote(exitCode);
  const failure = (code: string, how: string, reason: string) => ({
    code,
    message: `${how}; the fallback subject was used.`,
    reason,
  });
  if (timedOut) return failure("STAGE_TIMEOUT", "The commit stage timed out", "it timed out");
  if (wroteMessage) return null;
  if (!terminal)
    return failure(
      "LOCAL_ENGINE_EXITED",
      "The engine stopped without finishing the commit stage",
      `the engine ended without a terminal event (${exit})`,
    );
  const told = failureToldBy(terminal);
  if (told) {
    const { code, message } = told;
    // Line breaks and runs of spaces become single spaces, so that the excerpt stays on one line
    // of the log.
    const logged = cutText(message.replace(/\s+/g, " "), MAX_LOGGED);
    return { code, message, reason: `the engine failed: ${code}: ${logged} (${exit})` };
  }
  const { status } = toldBy(terminal);
  // Covers an end that is neither done nor reported as a failure.
  if (status !== "done")
    return failure("COMMIT_MESSAGE_EMPTY", `The commit bot ended ${status}`, `the engine ended ${status} (${exit})`);
  return failure(
    "COMMIT_MESSAGE_EMPTY",
    "The commit bot returned no message",
    `the answer held no commit message (${text.trim().length} characters)`,
  );
}
