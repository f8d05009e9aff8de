import { defineStore } from "pinia";
import { getCurrentInstance, shallowReactive } from "vue";
import { reduceMany } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { INITIAL_STATE, type TranscriptState } from "#shared/events/transcript-state.ts";

const FLUSH_MS = 16;
const MAX_RETAINED_THREADS = 3;

export type ChatStore = ReturnType<typeof useChatStore>;

/** The transcript of every run that the window shows, folded from the run's events. */
export const useChatStore = defineStore("chat", () => {
  const runs = shallowReactive(new Map<string, TranscriptState>());
  const lastSeq = shallowReactive(new Map<string, number>());

  const pending = new Map<string, TarnEvent[]>();
  const hydratedTerminal = new Set<string>();
  const ahead = new Set<string>();
  const answered = new Set<string>();
  let retained: { threadId: string; runIds: string[]; isOnScreen(): boolean }[] = [];
  let flushTimer: ReturnType<typeof setTimeout> | undefined;
  let flushesAt = Number.POSITIVE_INFINITY;
  let hasWords = false;
  let toldAt = 0;

  /** Folds what came since the last time, each run at once. */
  function flush(): void {
    flushesAt = Number.POSITIVE_INFINITY;
    if (hasWords) toldAt = performance.now();
    hasWords = false;
    for (const [runId, events] of pending) runs.set(runId, reduceMany(runs.get(runId) ?? INITIAL_STATE, events));
    pending.clear();
  }

  /** A frame's time apart, but by no frame: a window out of sight has none. */
  function scheduleFlush(at: number): void {
    if (at >= flushesAt) return;
    clearTimeout(flushTimer);
    flushesAt = at;
    flushTimer = setTimeout(flush, at - performance.now());
  }

  function ensure(runId: string): TranscriptState {
    const known = runs.get(runId);
    if (known) return known;
    runs.set(runId, INITIAL_STATE);
    lastSeq.set(runId, 0);
    return INITIAL_STATE;
  }

  function reset(runId: string): void {
    hydratedTerminal.delete(runId);
    ahead.delete(runId);
    pending.delete(runId);
    runs.delete(runId);
    lastSeq.delete(runId);
  }

  return {
    runs,
    /** How far each run's stored events were applied: where its stream goes on. */
    lastSeq,

    /** The run's transcript, an empty one for a run that is new here. */
    ensure,

    /** Adds an event, which shows with the next flush. One without a number leaves the run's position as it is. */
    apply(runId: string, event: TarnEvent, seq?: number): void {
      ensure(runId);
      const waiting = pending.get(runId);
      if (waiting) waiting.push(event);
      else pending.set(runId, [event]);
      if (seq !== undefined) lastSeq.set(runId, seq);
      else if (event.kind === "question.answered") answered.add(event.data.token);
      // The first words after a while do not wait, and take along what came just before them.
      const isWord = event.kind === "message.part.delta";
      hasWords ||= isWord;
      scheduleFlush((isWord ? toldAt : performance.now()) + FLUSH_MS);
    },

    /** Replaces what is known of the run, with the events that still wait. Its stream goes on after `seq`. */
    hydrate(runId: string, state: TranscriptState, seq = 0): void {
      pending.delete(runId);
      ahead.delete(runId);
      runs.set(runId, state);
      lastSeq.set(runId, seq);
    },

    /** Forgets the run. */
    reset,

    /**
     * Notes whether the transcript shows what the run itself may never come to. Whoever follows the run next, this page or
     * a later one, then reads it from its beginning.
     */
    setAhead(runId: string, isAhead: boolean): void {
      if (isAhead) ahead.add(runId);
      else ahead.delete(runId);
    },
    isAhead: (runId: string): boolean => ahead.has(runId),
    /** Whether the person answered the question in this window, which its run may not have told yet. */
    hasAnswered: (token: string): boolean => answered.has(token),

    /** Notes that the run has ended and its whole transcript is here. */
    markHydratedTerminal(runId: string): void {
      hydratedTerminal.add(runId);
    },
    hasHydratedTerminal: (runId: string): boolean => hydratedTerminal.has(runId) && runs.has(runId),

    /**
     * Notes that the thread was shown, which it still is as long as it is on screen. Of threads shown longest ago the
     * ended runs are forgotten.
     */
    retainThread(threadId: string, runIds: readonly string[], isOnScreen: () => boolean = () => false): void {
      const others = retained.filter((thread) => thread.threadId !== threadId);
      retained = [
        ...others.filter((thread) => !thread.isOnScreen()),
        ...others.filter((thread) => thread.isOnScreen()),
        { threadId, runIds: runIds.filter((runId) => hydratedTerminal.has(runId)), isOnScreen },
      ];
      const dropped = retained.splice(0, retained.length - MAX_RETAINED_THREADS);
      const kept = new Set(retained.flatMap((thread) => thread.runIds));
      for (const runId of dropped.flatMap((thread) => thread.runIds)) if (!kept.has(runId)) reset(runId);
    },
  };
});

/** The window's transcripts. A thread's pane has a store of its own for its page, but runs are kept once. */
export function useChat(): ChatStore {
  return useChatStore(getCurrentInstance()!.appContext.config.globalProperties.$pinia);
}
