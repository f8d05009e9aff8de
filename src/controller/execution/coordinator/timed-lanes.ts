import { unlessAborted } from "#shared/waiting.ts";

type TimedLanesOptions = { lanes: number; limitMs: number };

/** Does a few things at once, each within a limit of its own. The wait for a free lane does not count. */
export class TimedLanes {
  readonly #limitMs: number;
  readonly #waiting: (() => void)[] = [];
  #free: number;

  constructor({ lanes, limitMs }: TimedLanesOptions) {
    this.#free = lanes;
    this.#limitMs = limitMs;
  }

  /** Null when the work fails, takes too long or is stopped. */
  run<Result>(work: (signal: AbortSignal) => Promise<Result>, stop: AbortSignal): Promise<Result | null> {
    return unlessAborted(this.#inTurn(work, stop), stop, () => null);
  }

  async #inTurn<Result>(work: (signal: AbortSignal) => Promise<Result>, stop: AbortSignal): Promise<Result | null> {
    if (this.#free > 0) this.#free--;
    else await new Promise<void>((begin) => this.#waiting.push(begin));
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(), this.#limitMs);
    try {
      // It may hang where nothing stops it, on a folder of a server that is gone.
      return stop.aborted
        ? null
        : await unlessAborted(work(AbortSignal.any([stop, late.signal])), late.signal, () => null);
    } catch {
      return null;
    } finally {
      clearTimeout(timer);
      const next = this.#waiting.shift();
      if (next) next();
      else this.#free++;
    }
  }
}
