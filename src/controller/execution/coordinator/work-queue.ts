/** A piece of device work: a run or a stage. */
export type WorkItem = { id: string; threadId: string; label: string };

/** Gives the work's place back. A second call does nothing. */
export type Release = () => void;

/** The work ended before it was admitted, since it was called off or the application closes. */
export class WorkQueueStopped extends Error {
  override readonly name = "WorkQueueStopped";

  constructor() {
    super("This work was stopped before it started.");
  }
}

type Waiting = { item: WorkItem; admit(release: Release): void; stop(): void };

/** Admits device work in the order in which it was asked for. It limits no numbers; it can pause, and it ends cleanly. */
export class LocalWorkQueue {
  readonly #active = new Map<string, WorkItem>();
  #waiting: Waiting[] = [];
  #closed = false;
  #paused = false;
  readonly #changed: () => void;

  constructor(changed: () => void = () => {}) {
    this.#changed = changed;
  }

  get closedForNewWork(): boolean {
    return this.#closed;
  }

  /** Waits for its turn. It fails with `WorkQueueStopped` when the signal fires or the queue closes before that. */
  async acquire(item: WorkItem, signal?: AbortSignal): Promise<Release> {
    if (this.#closed || signal?.aborted) throw new WorkQueueStopped();
    this.#assertNew(item);
    const { promise, resolve, reject } = Promise.withResolvers<Release>();
    const leave = () => signal?.removeEventListener("abort", abort);
    const entry: Waiting = {
      item,
      admit(release) {
        leave();
        resolve(release);
      },
      stop() {
        leave();
        reject(new WorkQueueStopped());
      },
    };
    const abort = () => {
      this.#waiting = this.#waiting.filter((other) => other !== entry);
      entry.stop();
      this.#drain();
    };
    this.#waiting.push(entry);
    signal?.addEventListener("abort", abort);
    this.#drain();
    return promise;
  }

  /** Admits the item at once or not at all, for a caller who holds something that others wait for. */
  tryAcquire(item: WorkItem): Release | null {
    this.#assertNew(item);
    if (this.#closed || this.#paused || this.#waiting.length > 0) return null;
    return this.adopt(item);
  }

  /** Registers work that is under way already, whatever waits. */
  adopt(item: WorkItem): Release {
    this.#assertNew(item);
    const release = this.#start(item);
    this.#changed();
    return release;
  }

  pause(): void {
    this.#paused = true;
    this.#changed();
  }

  resume(): void {
    this.#paused = false;
    this.#drain();
  }

  /** Stops what waits and refuses what comes. Whoever owns active work ends it. */
  close(): void {
    this.#closed = true;
    for (const entry of this.#waiting.splice(0)) entry.stop();
    this.#changed();
  }

  status(): { active: WorkItem[]; waiting: WorkItem[] } {
    return { active: [...this.#active.values()], waiting: this.#waiting.map(({ item }) => item) };
  }

  #assertNew({ id }: WorkItem): void {
    if (this.#active.has(id) || this.#waiting.some(({ item }) => item.id === id))
      throw new Error("Work is already admitted.");
  }

  #drain(): void {
    while (!this.#closed && !this.#paused) {
      const next = this.#waiting.shift();
      if (!next) break;
      next.admit(this.#start(next.item));
    }
    this.#changed();
  }

  #start(item: WorkItem): Release {
    this.#active.set(item.id, item);
    return () => {
      // The same work may have been admitted again since.
      if (this.#active.get(item.id) !== item) return;
      this.#active.delete(item.id);
      this.#drain();
    };
  }
}
