import { z } from "zod";
import type { Log } from "#lib/log.ts";
import { sleep } from "#shared/waiting.ts";
import {
  type WorkerControl,
  type WorkerControlReceipt,
  workerControlSchema,
} from "#shared/worker-management/worker-controls.ts";
import type { ControllerChannel } from "../controller-channel.ts";

const ASK_EVERY_MS = 2_000;
/** What the controller takes at once. */
const MOST_RECEIPTS = 100;

const answerSchema = z.object({ controls: z.array(workerControlSchema) });

type WorkerControlsOptions = {
  channel: ControllerChannel;
  signal: AbortSignal;
  /** Whether there are workers that could be told something. */
  isNeeded(): boolean;
  /** Does what the person wants, and says what came of it. */
  apply(control: WorkerControl): WorkerControlReceipt;
  log: Log;
};

/** Fetches what the person tells the workers. Every control gets its receipt once. */
export class WorkerControls {
  readonly #options: WorkerControlsOptions;
  /** What the controller does not know yet. */
  #receipts: WorkerControlReceipt[] = [];
  #isAsking = false;

  constructor(options: WorkerControlsOptions) {
    this.#options = options;
  }

  /** Asks as long as there are workers. */
  async follow(): Promise<void> {
    const { signal, isNeeded, log } = this.#options;
    if (this.#isAsking) return;
    this.#isAsking = true;
    while (!signal.aborted && (isNeeded() || this.#receipts.length > 0)) {
      try {
        if (await this.#exchange()) continue;
      } catch (error) {
        if (!signal.aborted) log("Could not ask what the person tells the sub-agents; it is asked again.", error);
      }
      await sleep(ASK_EVERY_MS, signal);
    }
    this.#isAsking = false;
  }

  /** Tells whether there was something new, whose receipts are due. */
  async #exchange(): Promise<boolean> {
    const { channel, signal, apply } = this.#options;
    const receipts = this.#receipts.slice(0, MOST_RECEIPTS);
    const { controls } = await channel.post("/api/internal/worker-controls", { receipts }, answerSchema, { signal });
    const applied = controls.map(apply);
    this.#receipts = [...this.#receipts.slice(receipts.length), ...applied];
    return applied.length > 0;
  }
}
