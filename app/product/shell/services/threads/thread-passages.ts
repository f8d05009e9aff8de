import { type Ref, ref, shallowRef, watch } from "vue";
import { type LocalThreadSummary, MAX_PASSAGES, type ThreadPassage } from "#ipc/threads.ts";
import type { Destination } from "../../base/navigation/destinations.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { listThreads, type ThreadListQuery } from "./list-threads.ts";

export type PassageQuery = Omit<ThreadListQuery, "limit" | "page">;
/** A thread in which the words of a search were said, and where. */
export type FoundPassage = ThreadPassage & { thread: ThreadSummary };

export type FoundPassages = {
  passages: FoundPassage[];
  /** There may be earlier ones. */
  isFull: boolean;
};

/** The passages in threads that the query asks for. */
export function passagesOfThreads(
  passages: readonly ThreadPassage[],
  records: readonly LocalThreadSummary[],
  query: PassageQuery,
): FoundPassages {
  const ids = new Set(passages.map(({ threadId }) => threadId));
  const found = records.filter(({ id }) => ids.has(id));
  const { threads } = listThreads(found, { ...query, search: "", limit: found.length });
  const byId = new Map(threads.map((thread) => [thread.id, thread]));
  return {
    passages: passages.flatMap((passage) => {
      const thread = byId.get(passage.threadId);
      return thread ? [{ ...passage, thread }] : [];
    }),
    isFull: passages.length === MAX_PASSAGES,
  };
}

/** Leads to the passage, with the words marked. */
export function passageDestination({ threadId, runId, isPrompt, passage }: ThreadPassage, search: string): Destination {
  const text = passage.map((piece) => piece.text).join("");
  // The words may stand apart: then the first of them leads there.
  const isWhole = text.toLowerCase().includes(search.toLowerCase());
  const find = isWhole ? search : passage.find(({ isFound }) => isFound)?.text;
  return { kind: "thread", threadId, anchor: `${isPrompt ? "prompt" : "response"}-${runId}`, find };
}

type Directory = { findPassages(query: PassageQuery, options: { signal: AbortSignal }): Promise<FoundPassages> };

const NOTHING: FoundPassages = { passages: [], isFull: false };

/** Follows a query with what was said of it in threads. */
export function useThreadPassages(directory: Directory, query: Readonly<Ref<PassageQuery>>) {
  const found = shallowRef(NOTHING);
  const searching = ref(false);
  const failed = ref(false);
  const attempt = ref(0);

  watch(
    [query, attempt],
    async ([wanted], _before, onCleanup) => {
      const stop = new AbortController();
      onCleanup(() => stop.abort());
      failed.value = false;
      // One letter stands for too much.
      searching.value = wanted.search.length > 1;
      if (!searching.value) {
        found.value = NOTHING;
        return;
      }
      try {
        const answer = await directory.findPassages(wanted, { signal: stop.signal });
        if (!stop.signal.aborted) found.value = answer;
      } catch {
        if (stop.signal.aborted) return;
        found.value = NOTHING;
        failed.value = true;
      } finally {
        if (!stop.signal.aborted) searching.value = false;
      }
    },
    { immediate: true },
  );
  return { found, searching, failed, retry: () => attempt.value++ };
}
