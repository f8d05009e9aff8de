import { setImmediate } from "node:timers/promises";

const SLICE_MS = 5;

/** Long work on the event loop in short slices, between which everything else gets its turn. */
export class TimeSlices {
  #start = performance.now();

  /** Call it between two pieces of the work. */
  async pause(): Promise<void> {
    if (performance.now() - this.#start < SLICE_MS) return;
    await setImmediate();
    this.#start = performance.now();
  }
}
