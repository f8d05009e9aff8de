import { setImmediate as otherWork } from "node:timers/promises";
import type { RunEvent, TarnEvent, TarnEventKind } from "#shared/events/tarn-event.ts";
import { EPHEMERAL_EVENT_KINDS, TRANSIENT_EVENT_KINDS } from "#shared/events/tarn-event.ts";
import { WakeUp } from "#shared/wake-up.ts";
import type { Database } from "../storage/database.ts";
import type { RunAnswer } from "./run-answers.ts";
import { RunAnswers } from "./run-answers.ts";
import type { StoredRunEvent } from "./run-event-store.ts";
import { RunEventStore, toRunEvent } from "./run-event-store.ts";

/** The most stored events that one read gives. */
const PAGE = 500;
const MAX_LIVE_EVENTS = 128;
const EVICTION_DELAY_MS = 60_000;

/** What agents say while they say it: most events of a run, and each a few words. */
const PIECE_KINDS: ReadonlySet<TarnEventKind> = new Set(["message.part.delta", "worker.output"]);

/** What the bus remembers of a run that somebody reads, awaits an answer for, or has seen end. */
type RunState = {
  /** The run takes no more events. */
  complete: boolean;
  eviction?: NodeJS.Timeout;
  readonly readers: Set<Reader>;
  readonly answers: RunAnswers;
};

export function createSqliteRunBus(database: Database): RunBus {
  return new RunBus(new RunEventStore(database));
}

/**
 * The one writer of run events. It numbers and stores them, hands them to those who follow a run, and brings the
 * window's answers to the commands that wait for them.
 */
export class RunBus {
  readonly #events: RunEventStore;
  readonly #runs = new Map<string, RunState>();

  constructor(events: RunEventStore) {
    this.#events = events;
  }

  /**
   * Gives the event to the run's readers, stored and numbered unless its kind is only for those who read now. With a
   * source key it is stored once however often it comes; the answer is then the event as it was stored first.
   */
  async publish(runId: string, event: TarnEvent, sourceKey?: string): Promise<RunEvent> {
    return this.#publish(runId, event, () => this.#events.append(runId, event, sourceKey));
  }

  /**
   * Does the same for a source that tells its events again after a crash, from the last position that `writeWaiting`
   * stored with them. Readers get a piece of text at once, and the disk many together.
   */
  async relay(runId: string, event: TarnEvent, sourceKey: string): Promise<RunEvent> {
    if (!PIECE_KINDS.has(event.kind)) return this.publish(runId, event, sourceKey);
    return this.#publish(runId, event, () => this.#events.appendLater(runId, event, sourceKey));
  }

  /** Whether pieces of the run's text are not on the disk yet. */
  hasWaiting(runId: string): boolean {
    return this.#events.hasWaiting(runId);
  }

  /** Stores the pieces that wait, in one transaction with what `also` writes. */
  writeWaiting(runId: string, also?: () => void): void {
    this.#events.writeWaiting(runId, also);
  }

  #publish(runId: string, event: TarnEvent, append: () => ReturnType<RunEventStore["append"]>): RunEvent {
    const state = this.#runs.get(runId);
    if (state?.complete) throw completed(runId, event);
    if (EPHEMERAL_EVENT_KINDS.has(event.kind)) {
      const live = toRunEvent({ event, seq: this.#events.newestSeq(runId), ts: Date.now() });
      for (const reader of state?.readers ?? []) reader.push(live);
      return live;
    }
    const stored = append();
    if (!stored) {
      if (this.#events.hasEnded(runId)) this.#complete(runId);
      throw completed(runId, event);
    }
    if (stored.isNew) wake(state);
    return stored.event;
  }

  /** Ends the run for its readers, once they have read what is stored, and for those who wait for an answer. */
  async markComplete(runId: string): Promise<void> {
    this.#complete(runId);
  }

  isComplete(runId: string): boolean {
    return this.#runs.get(runId)?.complete ?? false;
  }

  /** Takes a run's end back: a prompt that another run had taken waits for a turn of its own again. */
  reopen(runId: string): void {
    const state = this.#runs.get(runId);
    if (!state) return;
    clearTimeout(state.eviction);
    state.complete = false;
  }

  /** The number of the run's newest stored event, 0 before the first. */
  async latestSeq(runId: string): Promise<number> {
    return this.#events.newestSeq(runId);
  }

  /** The stored events above `after`, rising. There are none after the last. */
  read(runId: string, after = 0, limit = PAGE): StoredRunEvent[] {
    return this.#events.read(runId, after, limit);
  }

  /**
   * Follows a run from a position to its end. Commands to the preview browser that were stored before the reader came
   * are left out, unless it asks for them: nobody waits for them any more.
   */
  async *subscribe(
    runId: string,
    fromSeq: number,
    signal: AbortSignal,
    { includeTransientBacklog = false } = {},
  ): AsyncGenerator<RunEvent, void, undefined> {
    if (signal.aborted) return;
    const state = this.#state(runId);
    const backlogEnd = this.#events.newestSeq(runId);
    let position = fromSeq;

    const reader = new Reader();
    const stop = () => reader.news.wake();
    state.readers.add(reader);
    signal.addEventListener("abort", stop);
    try {
      while (!signal.aborted) {
        // No more than wait now, so that a busy tool does not hold up the stored events for good.
        for (let waiting = reader.waiting; waiting > 0; waiting--) {
          yield reader.take();
          if (signal.aborted) return;
        }
        const news = reader.news.next;
        const page = this.#events.read(runId, position, PAGE);
        for (const stored of page) {
          position = stored.seq;
          if (!includeTransientBacklog && position <= backlogEnd && TRANSIENT_EVENT_KINDS.has(stored.event.kind))
            continue;
          yield toRunEvent(stored);
          if (signal.aborted) return;
        }
        if (page.length > 0) {
          // Reading never waits by itself, so a long history would keep the controller from everything else.
          if (position < backlogEnd) await otherWork();
          continue;
        }
        if (this.#events.hasEnded(runId)) this.#complete(runId);
        const newest = this.#events.newestSeq(runId);
        if (state.complete && position > newest) {
          // The controller died before it wrote what the reader has, and the engine's log went too. How the run ended is new.
          position = Math.max(0, newest - 1);
          continue;
        }
        if (state.complete && position === newest) return;
        if (reader.waiting === 0) await news;
      }
    } finally {
      signal.removeEventListener("abort", stop);
      state.readers.delete(reader);
    }
  }

  /** Hands an answer to the one who waits for the token, or keeps it until somebody does. */
  async answer(runId: string, token: string, answer: RunAnswer): Promise<void> {
    this.#state(runId).answers.give(token, answer);
  }

  async waitForAnswer(runId: string, token: string, signal: AbortSignal): Promise<RunAnswer> {
    return this.#state(runId).answers.wait(token, signal);
  }

  /** Gives a run that has ended without telling so its last event. False when it has one. */
  ensureTerminalEvent(runId: string, event: TarnEvent): boolean {
    return this.#events.ensureTerminal(runId, event);
  }

  #state(runId: string): RunState {
    let state = this.#runs.get(runId);
    if (!state) {
      state = { complete: false, readers: new Set(), answers: new RunAnswers() };
      this.#runs.set(runId, state);
    }
    return state;
  }

  /** All that a run's end means here, whoever notices it first. */
  #complete(runId: string): void {
    const state = this.#state(runId);
    if (state.complete) return;
    state.complete = true;
    wake(state);
    state.answers.refuseAll("run completed before answer arrived");
    this.#evictLater(runId, state);
  }

  #evictLater(runId: string, state: RunState): void {
    state.eviction = setTimeout(() => {
      if (state.readers.size > 0 || state.answers.areAwaited) this.#evictLater(runId, state);
      else this.#runs.delete(runId);
    }, EVICTION_DELAY_MS).unref();
  }
}

/** Somebody who follows a run, with the live events that wait for them. */
class Reader {
  readonly news = new WakeUp();
  readonly #live: RunEvent[] = [];

  get waiting(): number {
    return this.#live.length;
  }

  push(event: RunEvent): void {
    const isFrame = event.kind === "tool.frame";
    // Only the newest picture of the browser matters.
    const outdated = isFrame ? this.#live.findIndex(({ kind }) => kind === "tool.frame") : -1;
    if (outdated >= 0) this.#live[outdated] = event;
    else this.#live.push(event);
    if (this.#live.length > MAX_LIVE_EVENTS) this.#live.shift();
    this.news.wake();
  }

  take(): RunEvent {
    return this.#live.shift()!;
  }
}

function wake(state: RunState | undefined): void {
  for (const reader of state?.readers ?? []) reader.news.wake();
}

function completed(runId: string, { kind }: TarnEvent): Error {
  return new Error(`publish on completed run (queryId=${runId}, kind=${kind})`);
}
