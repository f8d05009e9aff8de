import type { LocalRunAttachment } from "#ipc/artifacts.ts";
import { Emitter } from "#shared/emitter.ts";
import { withAttachmentTimeout } from "./attachment-timeout.ts";

/** How many runs one call may ask about. */
const RUNS_PER_CALL = 25;
const ANSWER_KEPT_MS = 2_500;

type FetchProduced = (runIds: string[], signal: AbortSignal) => Promise<Readonly<Record<string, LocalRunAttachment[]>>>;

/** What is known, or being asked, about one run. */
type Entry = PromiseWithResolvers<LocalRunAttachment[]> & {
  runId: string;
  /** Infinite until the answer is there. */
  expires: number;
  /** The callers that still wait. */
  consumers: number;
  /** Aborts the call that asks for this run once nobody waits for any of its runs. */
  cancel: () => void;
};

type LoaderState = {
  changes: Emitter<[runId: string]>;
  entries: Map<string, Entry>;
  /** Not sent yet, in the order in which they were asked. */
  pending: Entry[];
};

/** Loaders of one service share their state, so that whoever learns of a change reaches all of its run cards. */
const states = new WeakMap<object, LoaderState>();

function stateOf(service: object): LoaderState {
  const state = states.get(service) ?? { changes: new Emitter(), entries: new Map(), pending: [] };
  states.set(service, state);
  return state;
}

/** Gathers what many run cards ask in one turn into few calls, and shares each answer for a moment. */
export function createProducedAttachmentsLoader(service: object, fetchProduced: FetchProduced) {
  const state = stateOf(service);
  const { changes, entries } = state;

  const forget = (entry: Entry) => {
    if (entries.get(entry.runId) === entry) entries.delete(entry.runId);
  };

  function ask(runId: string): Entry {
    const entry: Entry = {
      ...Promise.withResolvers<LocalRunAttachment[]>(),
      runId,
      expires: Number.POSITIVE_INFINITY,
      consumers: 0,
      cancel: () => {},
    };
    entry.promise.then(
      () => {
        entry.expires = Date.now() + ANSWER_KEPT_MS;
        setTimeout(forget, ANSWER_KEPT_MS, entry);
      },
      () => forget(entry),
    );
    entries.set(runId, entry);
    if (state.pending.push(entry) === 1) queueMicrotask(flush);
    return entry;
  }

  function flush(): void {
    const asked = state.pending;
    state.pending = [];
    for (let start = 0; start < asked.length; start += RUNS_PER_CALL) {
      void fetchChunk(asked.slice(start, start + RUNS_PER_CALL));
    }
  }

  async function fetchChunk(chunk: readonly Entry[]): Promise<void> {
    const call = new AbortController();
    const cancel = () => {
      if (chunk.some(({ consumers }) => consumers > 0)) return;
      call.abort();
      // Whoever asks from now on must not join a call that was given up.
      for (const entry of chunk) if (isAwaited(entry)) forget(entry);
    };
    for (const entry of chunk) entry.cancel = cancel;
    try {
      const runIds = chunk.map(({ runId }) => runId);
      const produced = await withAttachmentTimeout((signal) => fetchProduced(runIds, signal), call.signal);
      for (const entry of chunk) entry.resolve(produced[entry.runId] ?? []);
    } catch (error) {
      for (const entry of chunk) entry.reject(error);
    }
  }

  return {
    /** What the run produced. */
    async load(runId: string, signal?: AbortSignal): Promise<LocalRunAttachment[]> {
      const known = entries.get(runId);
      const entry = known && known.expires > Date.now() ? known : ask(runId);
      entry.consumers++;
      try {
        return await withAttachmentTimeout(() => entry.promise, signal);
      } finally {
        entry.consumers--;
        entry.cancel();
      }
    },
    /** Tells that a run produced something new. */
    notifyChanged(runId: string): void {
      const entry = entries.get(runId);
      if (entry && !isAwaited(entry)) forget(entry);
      changes.tell(runId);
    },
    /** Answers how to stop listening. */
    onChange: (listener: (runId: string) => void): (() => void) => changes.on(listener),
  };
}

const isAwaited = ({ expires }: Entry) => expires === Number.POSITIVE_INFINITY;
