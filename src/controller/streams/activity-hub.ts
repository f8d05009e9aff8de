import type { ActivityTick } from "#ipc/streams.ts";
import { WakeUp } from "#shared/wake-up.ts";

/** Ticks only ask to look again, so a reader who falls behind can do without the older ones. */
const MAX_QUEUED = 256;

type Filter = (tick: ActivityTick) => boolean;

/** Tells whoever listens right now that something about a thread or a run changed, or what a run is doing. */
export class ActivityHub {
  readonly #subscriptions = new Set<ActivitySubscription>();
  /** By run, for those who come later. */
  readonly #holds = new Map<string, ActivityTick>();

  get listenerCount(): number {
    return this.#subscriptions.size;
  }

  publish(tick: Omit<ActivityTick, "at"> & { at?: number }): void {
    const stamped = { at: Date.now(), ...tick };
    if (tick.runId && tick.holds) this.#holds.set(tick.runId, stamped);
    else if (tick.runId) this.#holds.delete(tick.runId);
    for (const subscription of [...this.#subscriptions]) {
      try {
        subscription.offer(stamped);
      } catch {
        // One reader's filter must not keep the tick from the others.
      }
    }
  }

  /** Whoever shows the thread, or this run of it, should look again. */
  change(threadId: string, runId?: string): void {
    this.publish({ kind: "change", threadId, ...(runId && { runId }) });
  }

  /** What the run is doing now. */
  activity(threadId: string, runId: string, label: string | null): void {
    this.publish({ kind: "activity", threadId, runId, label });
  }

  /** Why the run can't go on now, though it has not ended. */
  hold(threadId: string, runId: string, label: string): void {
    this.publish({ kind: "activity", threadId, runId, label, holds: true });
  }

  /** Collects the ticks that pass the filter, from now until the signal fires or the reader stops. */
  subscribe(filter: Filter, signal: AbortSignal): ActivitySubscription {
    const subscription = new ActivitySubscription(filter, () => {
      this.#subscriptions.delete(subscription);
      signal.removeEventListener("abort", subscription.close);
    });
    this.#subscriptions.add(subscription);
    for (const tick of this.#holds.values()) subscription.offer(tick);
    signal.addEventListener("abort", subscription.close);
    if (signal.aborted) subscription.close();
    return subscription;
  }
}

/** The ticks of one reader. */
export class ActivitySubscription implements AsyncIterable<ActivityTick> {
  readonly #filter: Filter;
  readonly #onClose: () => void;
  readonly #queued: ActivityTick[] = [];
  readonly #news = new WakeUp();
  #closed = false;

  constructor(filter: Filter, onClose: () => void) {
    this.#filter = filter;
    this.#onClose = onClose;
  }

  offer(tick: ActivityTick): void {
    if (!this.#filter(tick)) return;
    this.#queued.push(tick);
    if (this.#queued.length > MAX_QUEUED) this.#queued.shift();
    this.#news.wake();
  }

  /** Lets no more ticks in. Those that wait can still be read. */
  readonly close = (): void => {
    if (this.#closed) return;
    this.#closed = true;
    this.#onClose();
    this.#news.wake();
  };

  async *[Symbol.asyncIterator](): AsyncGenerator<ActivityTick, void, undefined> {
    try {
      while (this.#queued.length > 0 || !this.#closed) {
        const news = this.#news.next;
        const tick = this.#queued.shift();
        if (tick) yield tick;
        else await news;
      }
    } finally {
      this.close();
    }
  }
}
