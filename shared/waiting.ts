import { TimeLimit } from "./time-limit.ts";

/** Waits that long, or until the signal aborts. It ends at once when that happened before. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve();
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal?.addEventListener("abort", end, { once: true });
  });
}

/**
 * What the work gives, or what `stopped` gives (or throws) as soon as the signal aborts, also when it did so before.
 * The work itself goes on, and nobody hears of its failure any more.
 */
export function unlessAborted<Result, Stopped>(
  work: Promise<Result>,
  signal: AbortSignal,
  stopped: () => Stopped,
): Promise<Result | Stopped> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      signal.removeEventListener("abort", stop);
      try {
        resolve(stopped());
      } catch (error) {
        reject(error);
      }
    };
    if (signal.aborted) stop();
    else signal.addEventListener("abort", stop, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", stop));
  });
}

/**
 * What the work gives, or what `late` gives (or throws) when it takes longer than `ms`, not counting the time in which
 * the machine slept. The work itself goes on.
 */
export function inTime<Result, Late>(work: Promise<Result>, ms: number, late: () => Late): Promise<Result | Late> {
  return new Promise((resolve, reject) => {
    const limit = new TimeLimit(ms, () => {
      try {
        resolve(late());
      } catch (error) {
        reject(error);
      }
    });
    work.then(resolve, reject).finally(() => limit.stop());
  });
}
