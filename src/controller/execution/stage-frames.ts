import type { EngineFrame } from "#lib/desktop-agent/engine-exchange.ts";
import type { Log } from "#lib/log.ts";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import { toRelayFrame } from "./coordinator/relay-frame.ts";
import { isTerminal, type TerminalEvent } from "./coordinator/run-events.ts";
import type { CoordinatorOptions } from "./coordinator/services.ts";
import { isPermanentStorageFailure } from "./coordinator/storage-failure.ts";

/** What the person would be asked, if anybody could answer. */
export type StageAsk = Extract<TarnEvent, { kind: "question.ask" | "permission.ask" }>;

export type StageFramesOptions = Pick<CoordinatorOptions, "activity" | "bus" | "pricedEvent" | "recordUsage"> & {
  label: string;
  log: Log;
  /** Answers what the stage's model asks. Without it such an event is stored like any other. */
  onAsk?(runId: string, ask: StageAsk): Promise<unknown>;
};

/** Stores what the engine of one stage run writes, and collects its answer. */
export class StageFrames {
  readonly #options: StageFramesOptions;
  readonly #runId: string;
  readonly #threadId: string | null;
  readonly #parts = new Map<string, string>();
  /** How the engine told its end. Its owner stores that. */
  terminal: TerminalEvent | null = null;

  constructor(options: StageFramesOptions, runId: string, threadId: string | null) {
    this.#options = options;
    this.#runId = runId;
    this.#threadId = threadId;
  }

  /** The answer, as far as it has come. */
  get text(): string {
    return [...this.#parts.values()].join("\n");
  }

  /** False when the frame has to be read again. */
  async store(frame: EngineFrame): Promise<boolean> {
    const relayed = toRelayFrame(frame);
    if (relayed?.kind === "event") return this.#event(relayed.event, relayed.daemonSeq);
    return relayed?.kind !== "usage" || this.#usage(relayed.usage);
  }

  async #event(raw: unknown, seq: number): Promise<boolean> {
    const { activity, bus, label, log, onAsk, pricedEvent } = this.#options;
    const runId = this.#runId;
    const parsed = tarnEventSchema.safeParse(raw).data;
    if (!parsed) {
      log(`Dropped a ${label} event that does not match the event schema (run ${runId}, seq ${seq}).`);
      return true;
    }
    if (isTerminal(parsed)) {
      this.terminal = parsed;
      return true;
    }
    const event = parsed.kind === "usage" ? (pricedEvent?.(runId, parsed) ?? parsed) : parsed;
    if (onAsk && (event.kind === "question.ask" || event.kind === "permission.ask"))
      return this.#settled(`answer ${label} ${runId}'s ${event.kind}`, () => onAsk(runId, event));
    const isStored = await this.#settled(`store a ${event.kind} event for ${label} ${runId}`, () =>
      bus.publish(runId, event, `daemon:1:${seq}`),
    );
    if (!isStored) return false;
    this.#collect(event);
    if (event.kind === "status" && this.#threadId) activity.activity(this.#threadId, runId, event.data.label);
    return true;
  }

  #usage(receipt: unknown): Promise<boolean> {
    const { label, log, recordUsage } = this.#options;
    const runId = this.#runId;
    return this.#settled(`record a usage receipt for ${label} ${runId}`, () => {
      if (recordUsage(runId, receipt) === "invalid")
        log(`${label} ${runId} relayed a usage frame that is not a ledger write; it was not recorded.`);
    });
  }

  /** Whether the step is done with, also because it can never succeed. */
  async #settled(what: string, step: () => unknown): Promise<boolean> {
    const { log } = this.#options;
    try {
      await step();
      return true;
    } catch (error) {
      const isFinal = isPermanentStorageFailure(error);
      log(`Could not ${what}; ${isFinal ? "it is dropped" : "retrying"}.`, error);
      return isFinal;
    }
  }

  #collect(event: TarnEvent): void {
    if (event.kind === "message.part" && event.data.type === "text")
      this.#parts.set(event.data.partId ?? `synthetic-${this.#parts.size}`, event.data.text);
    if (event.kind !== "message.part.delta") return;
    const { partId, delta } = event.data;
    const text = this.#parts.get(partId);
    if (text !== undefined) this.#parts.set(partId, text + delta);
  }
}
