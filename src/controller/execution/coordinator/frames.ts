import { z } from "zod";
import type { EngineFrame } from "#lib/desktop-agent/engine-exchange.ts";
import type { Log } from "#lib/log.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { tarnEventSchema } from "#shared/events/tarn-event.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Answers } from "./answers.ts";
import { QUIT } from "./end.ts";
import { toRelayFrame } from "./relay-frame.ts";
import type { RunEvents } from "./run-events.ts";
import { isTerminal, runError } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";
import { isPermanentStorageFailure } from "./storage-failure.ts";
import type { TurnChanges } from "./turn-changes.ts";
import type { RunControl } from "./working-runs.ts";

/** "retry" says that a later attempt may succeed; the frames after this one wait for it. */
export type FrameOutcome = "stored" | "skipped" | "retry";

export type EngineFramesOptions = CoordinatorOptions & {
  log: Log;
  events: RunEvents;
  changes: TurnChanges;
  answers: Answers;
};

/** What the answer to a question needs; the rest is the engine's own. */
const checkpointSchema = z.looseObject({ ask: z.looseObject({ token: z.string(), toolName: z.string() }) });

/** Stores what one engine of a run writes. */
export class EngineFrames {
  readonly #options: EngineFramesOptions;
  readonly #run: Run;
  readonly #control: RunControl;
  /** The run has had its last event. Whatever an engine writes after that must not take that event's place. */
  #hasEnded: boolean;

  constructor(options: EngineFramesOptions, run: Run, control: RunControl) {
    this.#options = options;
    this.#run = run;
    this.#control = control;
    this.#hasEnded = options.events.lastTerminal(run) !== null;
  }

  /** Stores a frame, once however often it is read. */
  async persistFrame(frame: EngineFrame): Promise<FrameOutcome> {
    const relayed = toRelayFrame(frame);
    switch (relayed?.kind) {
      case "event":
        return this.#event(relayed.event, relayed.daemonSeq);
      case "usage":
        return this.#usage(relayed.usage);
      case "suspend":
        return this.#suspend(relayed.checkpoint);
      default:
        return "skipped";
    }
  }

  async #event(raw: unknown, seq: number): Promise<FrameOutcome> {
    const { bus, changes, log } = this.#options;
    const { id, engineGeneration } = this.#run;
    if (this.#hasEnded) return "skipped";
    const parsed = tarnEventSchema.safeParse(raw).data;
    if (!parsed) {
      log(`Dropped an engine event that does not match the event schema (run ${id}, seq ${seq}).`);
      return "skipped";
    }
    const event = await this.#completed(parsed);
    try {
      if (isTerminal(event) && !this.#control.quit) await changes.publishMeasuredChanges(id);
      await bus.relay(id, event, `daemon:${engineGeneration}:${seq}`);
    } catch (error) {
      if (isPermanentStorageFailure(error)) {
        log(`Run ${id} no longer takes events; dropped a ${event.kind} event.`, error);
        return "skipped";
      }
      log(`Could not store a ${event.kind} event for run ${id}; retrying.`, error);
      return "retry";
    }
    this.#hasEnded = isTerminal(event);
    await this.#react(event);
    return "stored";
  }

  /** The event as it is stored: told as what it is when the application quits, with its media as files and its price. */
  async #completed(event: TarnEvent): Promise<TarnEvent> {
    const { externalizeMedia, log, pricedEvent } = this.#options;
    const { id } = this.#run;
    if (this.#control.quit && isTerminal(event) && !(event.kind === "done" && event.data.result.outcome === "done"))
      return runError(QUIT);
    if (event.kind === "usage") return pricedEvent?.(id, event) ?? event;
    try {
      return (await externalizeMedia?.(event, this.#run)) ?? event;
    } catch (error) {
      log(`Could not store a browser capture's media for run ${id}.`, error);
      return event;
    }
  }

  async #react(event: TarnEvent): Promise<void> {
    const { activity, answers, log, questionAsked } = this.#options;
    const { id, threadId } = this.#run;
    if (event.kind === "status") activity.activity(threadId, id, event.data.label);
    if (event.kind === "workers.waiting")
      activity.activity(threadId, id, event.data.waitingOn.length > 0 ? "Waiting on agents" : null);
    if (event.kind !== "question.ask" && event.kind !== "permission.ask") return;
    activity.change(threadId, id);
    try {
      if (event.kind === "question.ask") await questionAsked?.(id);
    } catch (error) {
      log(`Could not notify the commissioning coordinator about run ${id}'s question.`, error);
    }
    await answers.answerForumTurnAsk(this.#run, event);
  }

  #usage(receipt: unknown): FrameOutcome {
    const { log, recordUsage } = this.#options;
    const { id } = this.#run;
    try {
      if (recordUsage(id, receipt) === "invalid")
        log(`Run ${id} relayed a usage frame that is not a ledger write; it was not recorded.`);
      return "stored";
    } catch (error) {
      if (isPermanentStorageFailure(error)) {
        log(`A usage receipt for run ${id} was refused and not recorded.`, error);
        return "stored";
      }
      log(`Could not record a usage receipt for run ${id}; retrying.`, error);
      return "retry";
    }
  }

  #suspend(raw: unknown): FrameOutcome {
    const { bus, log, runs } = this.#options;
    const { id } = this.#run;
    try {
      const checkpoint = checkpointSchema.parse(raw);
      // The engine's log, which still has them, is given up once the run waits.
      bus.writeWaiting(id);
      // Read again after a restart, it would take away the answer that came since.
      if (runs.suspendCheckpoint(id)?.ask.token === checkpoint.ask.token) return "stored";
      if (!runs.saveSuspendCheckpoint(id, checkpoint))
        log(`Run ${id} paused after it ended; its checkpoint was not kept.`);
      return "stored";
    } catch (error) {
      if (isPermanentStorageFailure(error)) {
        log(`Run ${id}'s pause checkpoint was refused.`, error);
        return "skipped";
      }
      log(`Could not store run ${id}'s pause checkpoint; retrying.`, error);
      return "retry";
    }
  }
}
