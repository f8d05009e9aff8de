/** Counts the work that is under way for each thread. */
export class WorkInFlight {
  readonly #counts = new Map<string, number>();
  readonly #settled: (threadId: string) => void;

  /** `settled` hears of a thread when the last of its work has ended, however it did. */
  constructor(settled: (threadId: string) => void) {
    this.#settled = settled;
  }

  isBusy(threadId: string): boolean {
    return this.#counts.has(threadId);
  }

  async hold<Result>(threadId: string, work: () => Promise<Result>): Promise<Result> {
    this.#counts.set(threadId, (this.#counts.get(threadId) ?? 0) + 1);
    try {
      return await work();
    } finally {
      const left = this.#counts.get(threadId)! - 1;
      if (left > 0) this.#counts.set(threadId, left);
      else {
        this.#counts.delete(threadId);
        this.#settled(threadId);
      }
    }
  }
}
