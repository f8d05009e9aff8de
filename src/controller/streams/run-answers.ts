/** What a window answers to a run that waits. */
export type RunAnswer = { decision: "answer"; text: string };

type Waiter = { resolve(answer: RunAnswer): void; reject(reason: Error): void };

/** Brings one run's answers to those who wait for them, whichever of the two comes first. Tokens tell them apart. */
export class RunAnswers {
  readonly #waiters = new Map<string, Waiter>();
  readonly #early = new Map<string, RunAnswer>();

  get areAwaited(): boolean {
    return this.#waiters.size > 0;
  }

  give(token: string, answer: RunAnswer): void {
    const waiter = this.#waiters.get(token);
    if (waiter) waiter.resolve(answer);
    else this.#early.set(token, answer);
  }

  /** Only the latest to wait for a token gets its answer. */
  wait(token: string, signal: AbortSignal): Promise<RunAnswer> {
    return new Promise((resolve, reject) => {
      const early = this.#early.get(token);
      if (early) {
        this.#early.delete(token);
        return resolve(early);
      }
      const abort = () => waiter.reject(new Error("waitForAnswer aborted"));
      const leave = () => {
        signal.removeEventListener("abort", abort);
        if (this.#waiters.get(token) === waiter) this.#waiters.delete(token);
      };
      const waiter: Waiter = {
        resolve(answer) {
          leave();
          resolve(answer);
        },
        reject(reason) {
          leave();
          reject(reason);
        },
      };
      if (signal.aborted) return abort();
      signal.addEventListener("abort", abort);
      this.#waiters.set(token, waiter);
    });
  }

  /** Nobody will answer any more. */
  refuseAll(reason: string): void {
    for (const waiter of this.#waiters.values()) waiter.reject(new Error(reason));
  }
}
