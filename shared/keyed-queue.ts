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
    const settled = result.then(
      () => {},
      () => {},
    );
    this.#latest.set(key, settled);
    void settled.then(() => {
      if (this.#latest.get(key) === settled) this.#latest.delete(key);
    });
    return result;
  }
}
