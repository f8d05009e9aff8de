import { setImmediate as otherWork } from "node:timers/promises";
import type { Controller } from "../../facade/controller.ts";

/** Looks after the turns that a bot has by itself: one round at a time, and another one when it was asked for meanwhile. */
export class TurnRounds {
  readonly #controller: Pick<Controller, "isClosing">;
  readonly #round: () => Promise<void>;
  #running: Promise<void> | null = null;
  #again = false;
  #isClosed = false;

  constructor(controller: Pick<Controller, "isClosing">, round: () => Promise<void>) {
    this.#controller = controller;
    this.#round = round;
  }

  /** No turn may start any more. */
  get isStopping(): boolean {
    return this.#isClosed || this.#controller.isClosing;
  }

  /** Ends once no round is left to do. */
  ask(): Promise<void> {
    this.#again = true;
    this.#running ??= this.#run();
    return this.#running;
  }

  close(): void {
    this.#isClosed = true;
  }

  async #run(): Promise<void> {
    // Whoever told of a run's end is done with it by then.
    await otherWork();
    try {
      while (this.#again && !this.isStopping) {
        this.#again = false;
        await this.#round();
      }
    } finally {
      // Nothing waits between the last look for another request and this.
      this.#running = null;
    }
  }
}
