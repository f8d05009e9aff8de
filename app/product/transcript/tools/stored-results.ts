/*
 * Fetches tool results that were too long to come with their calls, and keeps them within limits
 * of count and bytes. useStoredToolResult makes a key from run and call, looks first at the result
 * it loaded itself and then in the cache, and asks through the cache's `load` when a card wants
 * more. The cache joins requests for the same key while one is under way. Callers that name no
 * cache share the one of this module.
 */
import { computed, type Ref, ref, shallowReactive, shallowRef } from "vue";
import type { ToolResult } from "#shared/events/tools.ts";
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { type Availability, READY } from "../../shell/base/status/availability.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";

/** A call whose result was too long to come with the rest. */
export type StoredInvocation = ToolInvocation & { readonly resultStub?: { runId: string; bytes: number } };

type Limits = { entries: number; bytes: number };
const DEFAULT_LIMITS: Limits = { entries: 50, bytes: 32 * 1_024 * 1_024 };

export type ToolResultCache = ReturnType<typeof createToolResultCache>;

/** Keeps the results that were asked for last, as far as they fit. */
export function createToolResultCache({ entries, bytes: mostBytes }: Limits = DEFAULT_LIMITS) {
  // Reactive, so that a result stored for one card also reaches others that read the same key in a
  // computed. The map's insertion order is the order of eviction.
  const stored = shallowReactive(new Map<string, { result: ToolResult; bytes: number }>());
  const loading = new Map<string, Promise<ToolResult | null>>();
  // Must equal the sum of `bytes` over all stored entries; every set and delete has to adjust it.
  let total = 0;

  // Expects a key that is not stored yet, which `load` sees to. Setting a key again would count
  // its bytes twice.
  function store(key: string, result: ToolResult, bytes: number): void {
    stored.set(key, { result, bytes });
    total += bytes;
    for (const [oldest, entry] of stored) {
      // The new entry itself stays even when it is over the limit alone: with room for 100 bytes,
      // one of 150 clears out all others and remains.
      if (oldest === key || (stored.size <= entries && total <= mostBytes)) break;
      stored.delete(oldest);
      total -= entry.bytes;
    }
  }

  return {
    get: (key: string): ToolResult | undefined => stored.get(key)?.result,
    /** Cards that ask at the same time ask once. */
    load(key: string, bytes: number, fetch: () => Promise<ToolResult | null>): Promise<ToolResult | null> {
      const known = stored.get(key);
      if (known) return Promise.resolve(known.result);
      const underWay = loading.get(key);
      if (underWay) return underWay;
      const asked = fetch()
        .then((result) => {
          // Null is not stored, so the next load asks again.
          if (result) store(key, result, bytes);
          return result;
        })
        .finally(() => loading.delete(key));
      // Promise callbacks wait until the running code is done, so the `finally` above can't delete
      // the entry before it is set here.
      loading.set(key, asked);
      return asked;
    },
  };
}

/** The window's. */
const sharedCache = createToolResultCache();

type Fetch = (runId: string, toolCallId: string) => Promise<ToolResult | null>;
type StoredResultOptions = {
  cache?: ToolResultCache | undefined;
  feed?: Pick<ConversationClient["feed"], "toolResult" | "toolResultAvailability"> | undefined;
  fetcher?: Fetch | undefined;
};

const NO_CONVERSATION = "No open conversation: a stored tool result can only load inside a shared thread root.";

/** A call with its result in place, once that was asked for. */
export function useStoredToolResult(
  source: () => StoredInvocation,
  { cache = sharedCache, feed, fetcher }: StoredResultOptions = {},
) {
  const loading = ref(false);
  const failed = ref(false);
  // Holds on to the result after the cache has dropped it. The key tells whether it still belongs
  // to the call that `source` gives now.
  const last = shallowRef<{ key: string; result: ToolResult } | null>(null);
  const ready: Readonly<Ref<Availability>> = feed?.toolResultAvailability() ?? shallowRef(READY);

  const key = computed(() => {
    const { resultStub, call } = source();
    return resultStub ? `${resultStub.runId}:${call.id}` : null;
  });
  const loaded = computed(() => {
    if (key.value === null) return undefined;
    return last.value?.key === key.value ? last.value.result : cache.get(key.value);
  });
  const partial = computed(() => key.value !== null && !loaded.value);

  // A given fetcher goes before the feed. With neither, the error thrown here ends up as `failed`
  // in `load`.
  const fetch: Fetch = async (runId, toolCallId) => {
    if (fetcher) return fetcher(runId, toolCallId);
    if (!feed) throw new Error(NO_CONVERSATION);
    return (await feed.toolResult(runId, toolCallId)).result as ToolResult | null;
  };

  return {
    invocation: computed((): ToolInvocation => {
      const { resultStub: _, ...invocation } = source();
      return loaded.value ? { ...invocation, result: loaded.value } : invocation;
    }),
    partial,
    loading,
    failed,
    availability: ready,
    async load(): Promise<void> {
      const { resultStub, call } = source();
      // Taken before the wait, since `source` may give another call by the time the answer comes.
      // The result is then filed under the call it was asked for and not shown on the new one.
      const wanted = key.value;
      // A second press while loading does nothing here; the cache does the same job between
      // different cards.
      if (ready.value.state !== "ready" || !resultStub || !wanted || loaded.value || loading.value) return;
      loading.value = true;
      failed.value = false;
      try {
        const result = await cache.load(wanted, resultStub.bytes, () => fetch(resultStub.runId, call.id));
        if (result) last.value = { key: wanted, result };
        else failed.value = true;
      } catch {
        // The error itself is dropped. A rejection and an answer of null look the same to the
        // card, and both allow another try.
        failed.value = true;
      } finally {
        loading.value = false;
      }
    },
  };
}
