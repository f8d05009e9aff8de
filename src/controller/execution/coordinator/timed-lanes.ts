import { Slots } from "#shared/slots.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { unlessAborted } from "#shared/waiting.ts";

type TimedLanesOptions = { lanes: number; limitMs: number };

/** Does a few things at once, each within a limit of its own. The wait for a free lane does not count. */
export class TimedLanes {
  readonly #lanes: Slots;
  readonly #limitMs: number;

  constructor({ lanes, limitMs }: TimedLanesOptions) {
    this.#lanes = new Slots(lanes);
    this.#limitMs = limitMs;
  }

  /** Null when the work fails, takes too long or is stopped. */
  run<Result>(work: (signal: AbortSignal) => Promise<Result>, stop: AbortSignal): Promise<Result | null> {
    return unlessAborted(
      this.#lanes.run(() => this.#withinLimit(work, stop)),
      stop,
      () => null,
    );
  }

  async #withinLimit<Result>(
    work: (signal: AbortSignal) => Promise<Result>,
    stop: AbortSignal,
  ): Promise<Result | null> {
    if (stop.aborted) return null;
    const late = new AbortController();
    const limit = new TimeLimit(this.#limitMs, () => late.abort());
    try {
      // It may hang where nothing stops it, on a folder of a server that is gone.
      return await unlessAborted(work(AbortSignal.any([stop, late.signal])), late.signal, () => null);
    } catch {
      return null;
    } finally {
      limit.stop();
    }
  }
}
