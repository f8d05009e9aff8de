import { WakeUp } from "#shared/wake-up.ts";

/** What several producers make for one reader. While it is full they wait, and get room in their order. */
export class ItemBuffer<Item> {
  readonly #capacity: number;
  readonly #signal: AbortSignal;
  readonly #items: Item[] = [];
  readonly #waiting: { item: Item; taken: () => void }[] = [];
  readonly #news = new WakeUp();
  #failure: { reason: unknown } | null = null;

  /** The signal ends the reading and lets every producer go. It has to fire in the end. */
  constructor(capacity: number, signal: AbortSignal) {
    this.#capacity = capacity;
    this.#signal = signal;
    const release = () => {
      for (const { taken } of this.#waiting.splice(0)) taken();
      this.#news.wake();
    };
    signal.addEventListener("abort", release, { once: true });
  }

  async push(item: Item): Promise<void> {
    if (this.#signal.aborted) return;
    if (this.#items.length < this.#capacity) {
      this.#items.push(item);
      this.#news.wake();
    } else {
      await new Promise<void>((taken) => this.#waiting.push({ item, taken }));
    }
  }

  /** Fails the reading, ahead of what is still in the buffer. */
  fail(reason: unknown): void {
    this.#failure = { reason };
    this.#news.wake();
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<Item, void, undefined> {
    while (!this.#signal.aborted) {
      if (this.#failure) throw this.#failure.reason;
      const news = this.#news.next;
      if (this.#items.length === 0) {
        await news;
        continue;
      }
      const item = this.#items.shift()!;
      const next = this.#waiting.shift();
      if (next) {
        this.#items.push(next.item);
        next.taken();
      }
      yield item;
    }
  }
}
