/*
 * Passes ticks from a live stream on to its subscribers. The first subscriber starts a reading
 * loop and the last to leave aborts it; in between, the loop reconnects after each end or passing
 * failure.
 */
import { type ActivityTick, activityTickSchema } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { Emitter } from "#shared/emitter.ts";
import { sleep } from "#shared/waiting.ts";
import { isConversationStreamError, openLiveStream } from "../../base/connection/live-stream.ts";

/**
 * Attempt 0 waits 500 ms, attempt 4 waits 8,000, and from attempt 5 on the limit of 10,000 holds.
 */
const reconnectDelay = (attempt: number) => Math.min(10_000, 500 * 2 ** attempt);

/** Follows the activity of every thread with one stream for all listeners, open while there is one. */
export class DirectoryChanges {
  readonly #bridge: WindowBridge;
  readonly #ticks = new Emitter<[tick: ActivityTick]>((error) =>
    console.error("A listener of the thread directory failed", error),
  );
  /**
   * Stays set after a lasting failure has ended the loop, so new listeners start no other until
   * all have left.
   */
  #following: AbortController | null = null;

  constructor(bridge: WindowBridge) {
    this.#bridge = bridge;
  }

  subscribe(listener: (tick: ActivityTick) => void): () => void {
    const remove = this.#ticks.on(listener);
    if (!this.#following) {
      this.#following = new AbortController();
      void this.#follow(this.#following.signal);
    }
    return () => {
      remove();
      if (this.#ticks.size > 0) return;
      this.#following?.abort();
      this.#following = null;
    };
  }

  async #follow(signal: AbortSignal): Promise<void> {
    let attempt = 0;
    while (!signal.aborted) {
      try {
        for await (const item of openLiveStream(this.#bridge, { kind: "directory" }, signal)) {
          // Any item proves that the connection works, so the next wait is 500 ms again.
          attempt = 0;
          this.#ticks.tell(activityTickSchema.parse(item));
        }
      } catch (error) {
        // Only a failure that may pass is worth another attempt.
        if (isConversationStreamError(error) && error.kind !== "transient") return;
      }
      await sleep(reconnectDelay(attempt++), signal);
    }
  }
}
