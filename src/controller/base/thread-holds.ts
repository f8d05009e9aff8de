import type { Log } from "#lib/log.ts";
import { Emitter } from "#shared/emitter.ts";

/** What works on a thread. "publishing" is what brings its commits to other places. */
export type Holder = "run" | "goal-check" | "review" | "delivery" | "publishing";

/** They read or write the thread's files, which nobody else may change meanwhile. */
const KEEP_FILES: readonly Holder[] = ["goal-check", "review", "delivery"];

/**
 * The one book of who works on which thread. Whoever begins to takes the thread here, so that nobody has to ask them all
 * whether it is free. What the last controller left at work is not in it, but among the runs on record.
 */
export class ThreadHolds {
  readonly #holds = new Map<string, { by: Holder }[]>();
  readonly #released: Emitter<[threadId: string, by: Holder]>;

  constructor(log: Log) {
    this.#released = new Emitter((error) => log("Could not go on after work on a thread had ended.", error));
  }

  /** Takes the thread, beside others, until the function that it gives is called. */
  take(threadId: string, by: Holder): () => void {
    const hold = { by };
    this.#holds.set(threadId, [...(this.#holds.get(threadId) ?? []), hold]);
    return () => {
      const holds = this.#holds.get(threadId) ?? [];
      const left = holds.filter((other) => other !== hold);
      if (left.length === holds.length) return;
      if (left.length > 0) this.#holds.set(threadId, left);
      else this.#holds.delete(threadId);
      this.#released.tell(threadId, by);
    };
  }

  /** Takes the thread while the work goes on. */
  async during<Result>(threadId: string, by: Holder, work: () => Promise<Result>): Promise<Result> {
    const release = this.take(threadId, by);
    try {
      return await work();
    } finally {
      release();
    }
  }

  /** Whether anybody works on the thread, or one of those that are named. */
  isHeld(threadId: string, ...by: Holder[]): boolean {
    const holds = this.#holds.get(threadId) ?? [];
    return by.length === 0 ? holds.length > 0 : holds.some((hold) => by.includes(hold.by));
  }

  /** Whether the thread's files have to stay as they are, so that no run may begin. */
  keepsFiles(threadId: string): boolean {
    return this.isHeld(threadId, ...KEEP_FILES);
  }

  /** Tells of each hold that ends, when it has. Who listens first hears of it first. */
  onReleased(listener: (threadId: string, by: Holder) => void): () => void {
    return this.#released.on(listener);
  }
}
