import type { EngineFrame } from "#lib/desktop-agent/engine-exchange.ts";
import type { Log } from "#lib/log.ts";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import type { Run } from "../../storage/runs/run.ts";
import { toRelayFrame } from "./relay-frame.ts";
import { isTerminal, lastTerminal, type TerminalEvent } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";
import { isPermanentStorageFailure } from "./storage-failure.ts";

/** "retry" says that a later attempt may succeed; the frames after this one wait for it. */
type FrameOutcome = "stored" | "skipped" | "retry";

/** What an agent asks whoever follows its run. */
export type RunAsk = Extract<TarnEvent, { kind: "question.ask" | "permission.ask" }>;

/** Whose runs an engine works on, and what they do besides storing what it writes. */
export type FrameOwner = {
  /** What its runs are called in the log. */
  label: string;
  /** Gives the engine's last event as the run shows it. Without this the owner stores an end of its own. */
  lastEvent?(event: TerminalEvent): Promise<TerminalEvent>;
  /** Answers what the agent asks. Without this the question is stored, for whoever else may answer. */
  answer?(ask: RunAsk): Promise<unknown>;
  /** Keeps what the next engine needs to go on after a pause. Without this engines don't pause. */
  pause?(checkpoint: unknown): void;
  /** An event is stored. */
  stored(event: TarnEvent): Promise<void> | void;
};

export type EngineFramesOptions = Pick<
  CoordinatorOptions,
  "bus" | "externalizeMedia" | "pricedEvent" | "recordUsage"
> & { log: Log };

/** Stores what one engine of a run writes, whoever the run belongs to. */
export class EngineFrames {
  readonly #options: EngineFramesOptions;
  readonly #run: Run;
  readonly #owner: FrameOwner;
  readonly #name: string;
  /** The run's last event. Whatever an engine writes after that must not take its place. */
  #terminal: TerminalEvent | null;

  constructor(options: EngineFramesOptions, run: Run, owner: FrameOwner) {
    this.#options = options;
    this.#run = run;
    this.#owner = owner;
    this.#name = `${owner.label} ${run.id}`;
    this.#terminal = lastTerminal(options.bus, run);
  }

  get terminal(): TerminalEvent | null {
    return this.#terminal;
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
    const { bus, log } = this.#options;
    const { answer, lastEvent } = this.#owner;
    const { id, engineGeneration } = this.#run;
    if (this.#terminal) return "skipped";
    const event = tarnEventSchema.safeParse(raw).data;
    if (!event) {
      log(`Dropped an engine event that does not match the event schema (${this.#name}, seq ${seq}).`);
      return "skipped";
    }
    if (answer && (event.kind === "question.ask" || event.kind === "permission.ask"))
      return this.#attempt(() => answer(event), {
        failed: `Could not answer ${this.#name}'s ${event.kind}`,
        refused: `${this.#name} takes no answer to its ${event.kind}`,
      });
    if (isTerminal(event) && !lastEvent) {
      this.#terminal = event;
      return "stored";
    }
    let told = await this.#completed(event);
    const outcome = await this.#attempt(
      async () => {
        if (isTerminal(told)) told = await lastEvent!(told);
        await bus.relay(id, told, `daemon:${engineGeneration}:${seq}`);
      },
      {
        failed: `Could not store a ${event.kind} event for ${this.#name}`,
        refused: `${this.#name} no longer takes events; dropped a ${event.kind} event`,
      },
    );
    if (outcome !== "stored") return outcome;
    if (isTerminal(told)) this.#terminal = told;
    await this.#owner.stored(told);
    return "stored";
  }

  /** The event with its price, and with its pictures and recordings as files. */
  async #completed(event: TarnEvent): Promise<TarnEvent> {
    const { externalizeMedia, log, pricedEvent } = this.#options;
    if (event.kind === "usage") return pricedEvent?.(this.#run.id, event) ?? event;
    try {
      return (await externalizeMedia?.(event, this.#run)) ?? event;
    } catch (error) {
      log(`Could not store a browser capture's media for ${this.#name}.`, error);
      return event;
    }
  }

  #usage(receipt: unknown): Promise<FrameOutcome> {
    const { log, recordUsage } = this.#options;
    return this.#attempt(
      () => {
        if (recordUsage(this.#run.id, receipt) === "invalid")
          log(capitalized(`${this.#name} relayed a usage frame that is not a ledger write; it was not recorded.`));
      },
      {
        failed: `Could not record a usage receipt for ${this.#name}`,
        refused: `A usage receipt for ${this.#name} was refused and not recorded`,
      },
    );
  }

  async #suspend(checkpoint: unknown): Promise<FrameOutcome> {
    const { pause } = this.#owner;
    if (!pause) return "skipped";
    return this.#attempt(
      () => {
        // The engine's log, which still has them, is given up once the run waits.
        this.#options.bus.writeWaiting(this.#run.id);
        pause(checkpoint);
      },
      {
        failed: `Could not store ${this.#name}'s pause checkpoint`,
        refused: `${this.#name}'s pause checkpoint was refused`,
      },
    );
  }

  async #attempt(step: () => unknown, { failed, refused }: { failed: string; refused: string }): Promise<FrameOutcome> {
    const { log } = this.#options;
    try {
      await step();
      return "stored";
    } catch (error) {
      const isFinal = isPermanentStorageFailure(error);
      log(isFinal ? capitalized(`${refused}.`) : `${failed}; retrying.`, error);
      return isFinal ? "skipped" : "retry";
    }
  }
}

const capitalized = (sentence: string) => sentence.charAt(0).toUpperCase() + sentence.slice(1);
