/** Limits are counted in steps of at most this. */
const STEP_MS = 60_000;
/** A sleep just as long as a step can't be told from it. It may cost a part of the limit, never all of it. */
const FEWEST_STEPS = 3;
/** A step that ends this late tells that the machine slept, or that the process was stopped. */
const LATE_MS = 5_000;
/** The timers of a page that nobody sees are up to this late all the time. */
const LATE_IN_HIDDEN_PAGE_MS = 60_000;

/**
 * A limit of time that counts only while the machine is awake. A timer goes on while a laptop sleeps, so that after
 * waking it is over before anybody had a chance to answer. Here the step in which the machine slept begins anew.
 */
export class TimeLimit {
  readonly #ms: number;
  readonly #onOver: () => void;
  readonly #onWake: ((lostMs: number) => void) | undefined;
  #msLeft = 0;
  #stepsLeft = 0;
  #stepMs = 0;
  #endsAt = 0;
  #wasLate = false;
  #holdsProcess = true;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** `onWake` is called when the machine slept meanwhile, with the time that does not count. */
  constructor(ms: number, onOver: () => void, onWake?: (lostMs: number) => void) {
    this.#ms = ms;
    this.#onOver = onOver;
    this.#onWake = onWake;
    this.restart();
  }

  /** The whole time begins anew. */
  restart(): void {
    this.#msLeft = this.#ms;
    this.#stepsLeft = Math.max(FEWEST_STEPS, Math.ceil(this.#ms / STEP_MS));
    this.#beginStep();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  /** The process may end before the limit is over. */
  unref(): this {
    this.#holdsProcess = false;
    unref(this.#timer);
    return this;
  }

  #beginStep(): void {
    clearTimeout(this.#timer);
    this.#stepMs = Math.ceil(this.#msLeft / this.#stepsLeft);
    this.#endsAt = performance.now() + this.#stepMs;
    this.#timer = setTimeout(() => this.#endStep(), this.#stepMs);
    if (!this.#holdsProcess) unref(this.#timer);
  }

  #endStep(): void {
    const lateMs = performance.now() - this.#endsAt;
    const hasSlept = lateMs > (this.#wasLate ? LATE_IN_HIDDEN_PAGE_MS : LATE_MS);
    this.#wasLate = lateMs > LATE_MS;
    const lostMs = this.#stepMs + lateMs;
    if (!hasSlept) {
      this.#stepsLeft--;
      this.#msLeft -= this.#stepMs;
    }
    if (this.#stepsLeft === 0) return this.#onOver();
    this.#beginStep();
    if (hasSlept) this.#onWake?.(lostMs);
  }
}

/** A signal that aborts after `ms` of time awake, or never, and keeps no process from ending. */
export function timeLimit(ms: number): AbortSignal {
  const late = new AbortController();
  const end = () => late.abort(new TimeLimitReached());
  if (ms <= 0) end();
  else if (ms !== Number.POSITIVE_INFINITY) new TimeLimit(ms, end).unref();
  return late.signal;
}

/** Has the name that the system gives to the end of its own time limits. */
export class TimeLimitReached extends Error {
  override readonly name = "TimeoutError";

  constructor() {
    super("The time limit was reached.");
  }
}

/** For what fails with `otherwise` as its answer, but for want of time, which tells nothing. */
export function unlessLate<Value>(otherwise: Value): (error: unknown) => Value {
  return (error) => {
    if (error instanceof TimeLimitReached) throw error;
    return otherwise;
  };
}

/** Pages number their timers, and have nothing to hold. */
function unref(timer: unknown): void {
  if (typeof timer === "object") (timer as { unref?(): void } | null)?.unref?.();
}
