import { isConversationStreamError } from "../../shell/base/connection/live-stream.ts";

type LiveReaderOptions<Item> = {
  open(signal: AbortSignal): AsyncIterable<Item>;
  onItem(item: Item): void;
  /** The stream is opened again after it broke. */
  onReopen?(): void;
  /** It broke in a way that does not pass, and stays closed until `start`. */
  onFailure?(error: unknown): void;
};

const REOPEN_DELAYS = [500, 1_000, 2_000, 5_000, 15_000, 30_000];
/** A stream that held this long has shown that it works. */
const HELD_MS = 30_000;

/** The one reader of a live stream. It opens the stream again when it breaks, after ever longer waits. */
export class LiveReader<Item> {
  readonly #options: LiveReaderOptions<Item>;
  #reading: AbortController | null = null;
  #reopening: ReturnType<typeof setTimeout> | undefined;
  #breaks = 0;

  constructor(options: LiveReaderOptions<Item>) {
    this.#options = options;
  }

  /** Opens the stream at once, unless it is open. */
  start(): void {
    if (this.#reading) return;
    clearTimeout(this.#reopening);
    this.#reading = new AbortController();
    void this.#read(this.#reading);
  }

  stop(): void {
    clearTimeout(this.#reopening);
    this.#reading?.abort();
    this.#reading = null;
  }

  restart(): void {
    this.stop();
    this.start();
  }

  async #read(reading: AbortController): Promise<void> {
    const { open, onItem, onReopen, onFailure } = this.#options;
    const openedAt = Date.now();
    let failure: { error: unknown } | null = null;
    try {
      for await (const item of open(reading.signal)) {
        if (reading.signal.aborted) return;
        onItem(item);
      }
    } catch (error) {
      if (!(isConversationStreamError(error) && error.kind === "transient")) failure = { error };
    }
    if (reading.signal.aborted) return;
    this.#reading = null;
    if (failure) {
      onFailure?.(failure.error);
      return;
    }
    if (Date.now() - openedAt >= HELD_MS) this.#breaks = 0;
    const delay = REOPEN_DELAYS[Math.min(this.#breaks++, REOPEN_DELAYS.length - 1)];
    this.#reopening = setTimeout(() => {
      this.start();
      onReopen?.();
    }, delay);
  }
}
