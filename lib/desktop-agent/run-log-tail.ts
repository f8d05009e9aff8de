import { watch } from "node:fs";

const POLL_MS = 250;

/** Calls `look` whenever a log may have grown, until it is disposed of. */
export class RunLogTail implements Disposable {
  readonly #ends = new DisposableStack();

  constructor(path: string, look: () => void) {
    const poll = this.#ends.adopt(setInterval(look, POLL_MS), clearInterval);
    poll.unref();
    try {
      // Polling goes on where the system gives no news of files, or no more of it.
      const watcher = this.#ends.adopt(watch(path, { persistent: false }, look), (open) => open.close());
      watcher.on("error", () => watcher.close());
    } catch {}
  }

  [Symbol.dispose](): void {
    this.#ends.dispose();
  }
}
