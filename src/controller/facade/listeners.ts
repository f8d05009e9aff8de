import type { Log } from "../log.ts";

/** The one listener of an event: a later listener takes the place of an earlier one. */
class ListenerSlot<Event extends unknown[]> {
  readonly #log: Log;
  #listener: ((...event: Event) => unknown) | null = null;

  constructor(log: Log) {
    this.#log = log;
  }

  set(listener: (...event: Event) => unknown): void {
    this.#listener = listener;
  }

  /**
   * Calls the listener at once and waits for it. Whatever fails in it is logged with the sentence `failure`
   * and never reaches the operation that tells of the event.
   */
  async tell(failure: string, ...event: Event): Promise<void> {
    try {
      await this.#listener?.(...event);
    } catch (error) {
      this.#log(failure, error);
    }
  }
}

/** What the run side hears of the facade's operations. */
export class Listeners {
  readonly runAccepted: ListenerSlot<[threadId: string]>;
  readonly threadChanged: ListenerSlot<[threadId: string]>;
  readonly projectGranted: ListenerSlot<[projectId: string]>;
  readonly tarnPosted: ListenerSlot<[]>;
  readonly beforeFirstCopy: ListenerSlot<[thread: { id: string; projectId: string; baseBranch: string | null }]>;

  constructor(log: Log) {
    this.runAccepted = new ListenerSlot(log);
    this.threadChanged = new ListenerSlot(log);
    this.projectGranted = new ListenerSlot(log);
    this.tarnPosted = new ListenerSlot(log);
    this.beforeFirstCopy = new ListenerSlot(log);
  }
}
