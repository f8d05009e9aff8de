/** What a build stands on is not there yet. That is no failure: the next request tries again. */
export class TierNotReady extends Error {
  override readonly name = "TierNotReady";
}

const MAX_REASON = 300;

/** Builds one image at a time: each takes the whole machine for minutes. */
export class TierQueue {
  readonly #signal: AbortSignal;
  readonly #log: (message: string) => void;
  /** What waits or runs, by name. */
  readonly #entries = new Map<string, Promise<boolean>>();
  readonly #failed = new Set<string>();
  #last: Promise<unknown> = Promise.resolve();

  /** It takes no more when the signal aborts, which builds under way have to heed by themselves. */
  constructor(signal: AbortSignal, log: (message: string) => void) {
    this.#signal = signal;
    this.#log = log;
  }

  /** Ends with the last build that was asked for. */
  get settled(): Promise<unknown> {
    return this.#last;
  }

  /** Runs the build in its turn and gives whether the image is there. One that failed is not tried again. Never fails. */
  enqueue(name: string, build: () => Promise<boolean>): Promise<boolean> {
    if (this.#signal.aborted) return Promise.resolve(false);
    const joined = this.#entries.get(name);
    if (joined) return joined;
    if (this.#failed.has(name)) return Promise.resolve(false);
    const entry = this.#last.then(() => this.#run(name, build));
    this.#last = entry;
    this.#entries.set(name, entry);
    void entry.then(() => this.#entries.delete(name));
    return entry;
  }

  async #run(name: string, build: () => Promise<boolean>): Promise<boolean> {
    if (this.#signal.aborted) return false;
    try {
      const isThere = await build();
      if (!isThere && !this.#signal.aborted) this.#failed.add(name);
      return isThere;
    } catch (error) {
      if (this.#signal.aborted) return false;
      const message = error instanceof Error ? error.message : String(error);
      if (error instanceof TierNotReady) {
        this.#log(message);
        return false;
      }
      this.#failed.add(name);
      this.#log(`The sandbox tier build stopped (${message.slice(0, MAX_REASON)}).`);
      return false;
    }
  }

  /** Lets what failed be tried again: all whose names begin like this. */
  retryFailed(names: string): void {
    for (const name of this.#failed) if (name.startsWith(names)) this.#failed.delete(name);
  }
}
