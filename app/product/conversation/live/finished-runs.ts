import { shallowReactive } from "vue";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";
import { createBatchLoader } from "../store/batch-loader.ts";
import type { ChatStore } from "../store/chat.ts";

type FinishedRunsOptions = {
  feed: Pick<ConversationClient["feed"], "replay">;
  chat: ChatStore;
  /** A transcript has arrived. */
  onLoad?(runId: string): void;
};

const REPLAYS_AT_ONCE = 4;

/** Loads the whole transcripts of runs that have ended, by replaying their events. */
export function createFinishedRuns({ feed, chat, onLoad }: FinishedRunsOptions) {
  const loading = shallowReactive(new Set<string>());
  const failed = shallowReactive(new Set<string>());
  const givenUp = new Set<string>();
  let life = new AbortController();

  const loader = createBatchLoader({
    batchSize: 1,
    limit: REPLAYS_AT_ONCE,
    load: ([runId]) => replay(runId!, life.signal),
  });

  async function replay(runId: string, signal: AbortSignal): Promise<void> {
    const events: TarnEvent[] = [];
    try {
      for await (const { event } of feed.replay(runId, signal)) events.push(event);
      // An aborted replay ends like a whole one.
      if (signal.aborted) return;
      chat.hydrate(runId, project(events));
      chat.markHydratedTerminal(runId);
      onLoad?.(runId);
    } catch {
      if (!signal.aborted) failed.add(runId);
    } finally {
      if (!signal.aborted) loading.delete(runId);
    }
  }

  function load(runIds: readonly string[]): void {
    for (const runId of runIds) {
      failed.delete(runId);
      givenUp.delete(runId);
      if (loading.has(runId) || chat.hasHydratedTerminal(runId)) continue;
      loading.add(runId);
      loader.enqueue(runId);
    }
  }

  return {
    /** Loads those that are not here yet. One that could not be loaded is tried again. */
    load,
    /** Loads what was asked for before, and failed or was given up. */
    loadMissing: (): void => load([...failed, ...givenUp]),
    isLoading: (runId: string): boolean => loading.has(runId),
    /** The runs whose transcript could not be loaded so far. */
    failed: failed as ReadonlySet<string>,
    /** Gives up what is under way. */
    stop(): void {
      life.abort();
      life = new AbortController();
      for (const runId of loading) {
        loader.cancel(runId);
        givenUp.add(runId);
      }
      loading.clear();
    },
  };
}
