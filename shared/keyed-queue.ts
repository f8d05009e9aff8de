/** Lets pieces of work that share a key run one after another, and those of different keys side by side. */
export class KeyedQueue {
  readonly #latest = new Map<string, Promise<void>>();

  /** Whether work of that key runs or waits. */
  has(key: string): boolean {
    return this.#latest.has(key);
  }

  /** Begins the work once all that came before under its key has settled, well or not. */
  run<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const result = (this.#latest.get(key) ?? Promise.resolve()).then(work);
    const end = () => {
      if (this.#latest.get(key) === settled) this.#latest.delete(key);
    };
    // It hears of the end before the caller does, who then finds the key free.
    const settled = result.then(end, end);
    this.#latest.set(key, settled);
    return result;
  }
}
