import type { Log } from "#lib/log.ts";
import type { Controller } from "../../facade/controller.ts";
import type { TarnTurns } from "./tarn-turns.ts";

const SWEEP_MS = 15_000;

type TarnSchedulerOptions = {
  controller: Pick<Controller, "isClosing" | "tarnAutonomy">;
  turns: Pick<TarnTurns, "dispatch">;
  log: Log;
  intervalMs?: number;
};

/** Looks now and then for the reviews that are due. What it acts on is all stored. */
export class TarnScheduler {
  readonly #options: TarnSchedulerOptions;
  #timer: NodeJS.Timeout | null = null;
  #sweeping: Promise<void> | null = null;
  #isClosed = false;

  constructor(options: TarnSchedulerOptions) {
    this.#options = options;
  }

  start(): void {
    if (this.#isClosed || this.#timer) return;
    this.#timer = setInterval(() => void this.tick(), this.#options.intervalMs ?? SWEEP_MS).unref();
    void this.tick();
  }

  /** Looks once, or joins the look that is under way. Never fails. */
  tick(): Promise<void> {
    if (this.#isClosed || this.#options.controller.isClosing) return Promise.resolve();
    this.#sweeping ??= this.#sweep();
    return this.#sweeping;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    if (this.#timer) clearInterval(this.#timer);
    await this.#sweeping;
  }

  async #sweep(): Promise<void> {
    const { controller, log, turns } = this.#options;
    const failed = (error: unknown) => log("Tarn scheduled review sweep failed.", error);
    try {
      controller.tarnAutonomy.due();
      controller.tarnAutonomy.materialize();
    } catch (error) {
      failed(error);
    }
    // Messages are answered all the same.
    await turns.dispatch().catch(failed);
    this.#sweeping = null;
  }
}
