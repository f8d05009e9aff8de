/*
 * Keeps what one worker is told in a queue until the worker asks for it, and reports what becomes
 * of each message. send() puts the id in #waiting and the receipt in #messages; claim() empties
 * the queue into prompts, while delivered() and end() work on the receipts. A changed receipt goes
 * through #tell, which stores it before it emits, so the map and the events agree.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { unlessAborted } from "#shared/waiting.ts";
import type { WorkerMessageReceipt } from "#shared/worker-management/worker-controls.ts";
import type { ClaimedPrompt, Steering } from "../steering.ts";

export type WorkerMessage = Pick<WorkerMessageReceipt, "id" | "author" | "authorId" | "text" | "checkpoint">;

type WorkerSteeringOptions = {
  workerId: string;
  signal: AbortSignal;
  emit(event: TarnEvent): void;
  /** The worker has stopped between two steps, or goes on. */
  onHeld(isHeld: boolean): void;
};

/** Brings a worker what the lead and the person tell it, and holds it between two steps when it is to pause. */
export class WorkerSteering implements Steering {
  readonly #options: WorkerSteeringOptions;
  readonly #messages = new Map<string, WorkerMessageReceipt>();
  #waiting: string[] = [];
  #pause: PromiseWithResolvers<void> | null = null;

  constructor(options: WorkerSteeringOptions) {
    this.#options = options;
  }

  send(message: WorkerMessage): void {
    const { workerId } = this.#options;
    const sequence = this.#messages.size + 1;
    this.#waiting.push(message.id);
    this.#tell({ ...message, workerId, sequence, delivery: "queued", updatedAt: Date.now() });
  }

  pause(): void {
    // A second pause keeps the same promise. A new one would strand a claim() that waits on the
    // old one, since resume() resolves only the latest.
    this.#pause ??= Promise.withResolvers();
  }

  resume(): void {
    this.#pause?.resolve();
    this.#pause = null;
  }

  async claim(): Promise<ClaimedPrompt[]> {
    const { signal, onHeld } = this.#options;
    if (this.#pause && !signal.aborted) {
      onHeld(true);
      await unlessAborted(this.#pause.promise, signal, () => {});
      // After an abort the hold is not reported as over, or an ending worker would be shown as
      // working again.
      if (!signal.aborted) onHeld(false);
    }
    // Taking the whole queue in one step hands each entry out once. The receipts stay "queued"
    // until delivered() is called.
    return this.#waiting.splice(0).map((id) => {
      const { author, text } = this.#messages.get(id)!;
      const speaker = author === "human" ? "the human" : "the lead agent";
      return { runId: id, text: `[message from ${speaker}] ${text}`, images: [] };
    });
  }

  /** No message stops what the worker is doing. */
  onWaiting(): () => void {
    return () => {};
  }

  delivered({ runId: id }: ClaimedPrompt): void {
    this.#tell({ ...this.#messages.get(id)!, delivery: "included", updatedAt: Date.now() });
  }

  /** The worker hears nothing more. */
  end(): void {
    // Setting a key that the map already has adds no entry, so #tell may replace receipts during
    // this loop.
    for (const message of this.#messages.values())
      if (message.delivery === "queued") this.#tell({ ...message, delivery: "undelivered", updatedAt: Date.now() });
  }

  #tell(message: WorkerMessageReceipt): void {
    this.#messages.set(message.id, message);
    this.#options.emit({ kind: "worker.message", data: message });
  }
}
