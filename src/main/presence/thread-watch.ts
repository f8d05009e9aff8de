/*
 * Keeps a subscription to the directory stream and reads the whole thread list after a change,
 * since the change itself is not looked at. Each list goes through `deriveAppState` to `apply`.
 * One timer gathers changes, another reopens a lost stream and a third repeats a failed read.
 * `#running` and the identity of `#subscription` keep late callbacks from acting for a watch that
 * has stopped or moved on.
 */
import { randomUUID } from "node:crypto";
import { readStreamPort } from "#ipc/stream-client.ts";
import type { Log } from "#lib/log.ts";
import type { Port } from "#platform/types.ts";
import type { ControllerApi } from "../controller-api/controller-api.ts";
import { type AppState, deriveAppState } from "./app-state.ts";

const SETTLE_MS = 300;
const RESUBSCRIBE_MS = 2_000;
const RETRY_MS = 1_000;
const MAX_RETRY_MS = 30_000;

export type ThreadWatchOptions = {
  controller: Pick<ControllerApi, "threads.list" | "openStream">;
  channel(): [Port, Port];
  apply(state: AppState): void;
  log: Log;
};

/** Tells how the person's threads stand, anew whenever one of them moves. */
export class ThreadWatch {
  readonly #options: ThreadWatchOptions;
  #running = false;
  #subscription: { close(): void } | null = null;
  #readTimer: NodeJS.Timeout | undefined;
  #resubscribeTimer: NodeJS.Timeout | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  #failures = 0;
  #reading = false;
  /** Something moved while the list was read. */
  #stale = false;

  constructor(options: ThreadWatchOptions) {
    this.#options = options;
  }

  start(): void {
    if (this.#running) return;
    this.#running = true;
    this.#subscribe();
    void this.#read();
  }

  stop(): void {
    // Cleared first: an end reported by the close below, or a read still under way, then starts
    // nothing new.
    this.#running = false;
    for (const timer of [this.#readTimer, this.#resubscribeTimer, this.#retryTimer]) clearTimeout(timer);
    this.#retryTimer = undefined;
    this.#subscription?.close();
    this.#subscription = null;
  }

  #subscribe(): void {
    const { controller, channel, log } = this.#options;
    const [ours, theirs] = channel();
    const ended = () => {
      // An end of a subscription that has been replaced or given up is ignored.
      if (this.#subscription !== subscription) return;
      this.#subscription = null;
      this.#subscribeLater();
    };
    const subscription = readStreamPort(ours, "directory", {
      onItem: () => this.#moved(),
      onEnd: ended,
      onError: ended,
    });
    this.#subscription = subscription;
    controller.openStream(randomUUID(), { kind: "directory" }, theirs).catch((error) => {
      if (this.#subscription !== subscription) return;
      log("Could not follow thread changes for the Dock.", error);
      // Let go before closing, so that an end reported by `close` is not handled a second time.
      this.#subscription = null;
      subscription.close();
      this.#subscribeLater();
    });
  }

  #subscribeLater(): void {
    if (!this.#running) return;
    clearTimeout(this.#resubscribeTimer);
    this.#resubscribeTimer = setTimeout(() => {
      this.#subscribe();
      void this.#read(); // Nobody told of what moved meanwhile.
    }, RESUBSCRIBE_MS).unref();
  }

  #moved(): void {
    this.#failures = 0;
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
    clearTimeout(this.#readTimer);
    // Every change starts the 300 ms anew, so an unbroken run of them puts the read off.
    this.#readTimer = setTimeout(() => void this.#read(), SETTLE_MS).unref();
  }

  async #read(): Promise<void> {
    clearTimeout(this.#readTimer);
    // Two reads at once could finish out of order and apply the older list last. One flag is
    // enough for however many requests come meanwhile.
    if (this.#reading) {
      this.#stale = true;
      return;
    }
    this.#reading = true;
    const { controller, apply, log } = this.#options;
    try {
      const threads = await controller["threads.list"]({});
      if (this.#running) apply(deriveAppState(threads));
      this.#failures = 0;
    } catch (error) {
      if (this.#running) log("Could not read threads for the Dock.", error);
      this.#retry();
    } finally {
      this.#reading = false;
    }
    if (!this.#stale) return;
    this.#stale = false;
    if (this.#running) void this.#read();
  }

  #retry(): void {
    if (!this.#running || this.#retryTimer) return;
    // Waits of 1, 2, 4, 8 and 16 seconds, then 30, as the sixth would be 32.
    const wait = Math.min(RETRY_MS * 2 ** this.#failures, MAX_RETRY_MS);
    this.#failures += 1;
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined;
      void this.#read();
    }, wait).unref();
  }
}
