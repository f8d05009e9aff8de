/*
 * Keeps one list of threads and three ways to read into it. A load puts the first page in place of
 * the list, loading more adds the page after the cursor, and rereading fetches the listed part
 * anew and joins it with what came on meanwhile. Each notes the generation before it waits and
 * drops its answer if a newer load has begun since. Rereadings run one after another.
 */
import { computed, type Ref, ref, shallowRef, watch } from "vue";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import type { ThreadListQuery } from "../shell/services/threads/list-threads.ts";
import { keepActivity } from "../shell/services/threads/thread-activity.ts";

export type ThreadListRequest = Omit<ThreadListQuery, "limit" | "page">;

type ThreadPage = { threads: ThreadSummary[]; nextCursor?: string | null };
type ThreadPages = { list(query: ThreadListQuery): Promise<ThreadPage> };

export const PAGE = 25;
const REVALIDATION_PAGE = 100;
/**
 * Ends a rereading after 20 requests; rows that it did not reach are then kept as they were.
 */
const MAX_REVALIDATED_PAGES = 20;

/** A list of threads that grows page by page, and can be read again without losing its place. */
export function useThreadListPages(service: ThreadPages, request: Readonly<Ref<ThreadListRequest>>) {
  const threads = shallowRef<readonly ThreadSummary[]>([]);
  async function list(query: ThreadListQuery): Promise<ThreadPage> {
    const page = await service.list(query);
    return { ...page, threads: keepActivity(page.threads, threads.value) };
  }
  const threadsPending = ref(false);
  const threadsError = shallowRef<unknown>(null);
  const nextThreadsCursor = ref<string | null>(null);
  const loadingMoreThreads = ref(false);
  const loadMoreThreadsFailed = ref(false);
  /** An answer to an earlier request tells nothing of the list on screen. */
  let generation = 0;

  async function load(): Promise<void> {
    const current = ++generation;
    nextThreadsCursor.value = null;
    // A page that was still on its way belongs to the old generation and won't clear this flag
    // itself, so it is cleared here.
    loadingMoreThreads.value = false;
    loadMoreThreadsFailed.value = false;
    threadsError.value = null;
    threadsPending.value = true;
    try {
      const page = await list({ ...request.value, limit: PAGE, page: {} });
      if (current !== generation) return;
      threads.value = page.threads;
      nextThreadsCursor.value = page.nextCursor ?? null;
    } catch (error) {
      if (current === generation) threadsError.value = error;
    } finally {
      if (current === generation) threadsPending.value = false;
    }
  }
  watch(request, load, { immediate: true });

  async function loadMoreThreads(): Promise<void> {
    const cursor = nextThreadsCursor.value;
    if (cursor === null || loadingMoreThreads.value) return;
    const current = generation;
    const isCurrent = () => current === generation && nextThreadsCursor.value === cursor;
    loadingMoreThreads.value = true;
    loadMoreThreadsFailed.value = false;
    try {
      const page = await list({ ...request.value, limit: PAGE, page: { cursor } });
      if (!isCurrent()) return;
      threads.value = merged(threads.value, page.threads);
      nextThreadsCursor.value = page.nextCursor ?? null;
    } catch {
      if (isCurrent()) loadMoreThreadsFailed.value = true;
    } finally {
      // Asks only for the generation: a page that came well has already moved the cursor, so
      // isCurrent() would be false here and the flag would stay set for good.
      if (current === generation) loadingMoreThreads.value = false;
    }
  }

  /** Reads again what is listed, and leaves the list alone when that fails. */
  async function readAgain(): Promise<void> {
    if (threadsPending.value) return;
    const current = generation;
    const cursor = nextThreadsCursor.value;
    const listed = threads.value.length;
    // A list that was read to its end may have grown, so it is read one page further: 61 listed
    // threads give a target of 86.
    const target = cursor === null ? listed + PAGE : listed;
    const fresh = new Map<string, ThreadSummary>();
    let place: string | null | undefined;
    try {
      for (let pages = 0; pages < MAX_REVALIDATED_PAGES && place !== null; pages++) {
        // With 180 listed and no cursor the target is 205, and full pages are asked for as 100,
        // 100 and then 25, since the remaining 5 are raised to PAGE.
        const rest = Math.min(REVALIDATION_PAGE, Math.max(PAGE, target - fresh.size));
        const page = await list({
          ...request.value,
          limit: cursor === null ? rest : REVALIDATION_PAGE,
          page: { ...(place && { cursor: place }), ...(cursor !== null && { until: cursor }) },
        });
        for (const thread of page.threads) if (!fresh.has(thread.id)) fresh.set(thread.id, thread);
        place = page.nextCursor ?? null;
        if (cursor === null && fresh.size >= target) break;
      }
    } catch {
      return; // the next change tries again
    }
    if (current !== generation) return;
    // With a cursor the reading stops there, and loadMoreThreads may have added rows below it
    // meanwhile. So the fresh rows replace only the upper part, and the cursor is left as it
    // stands. Without one, only a reading that was cut short is a part.
    const isPart = cursor !== null || (place !== null && fresh.size < listed);
    // What was listed and did not come again is gone, unless the reading ended before it.
    const rest = threads.value.slice(place === null ? listed : fresh.size);
    threads.value = isPart ? merged([...fresh.values()], rest) : [...fresh.values()];
    if (!isPart) nextThreadsCursor.value = place ?? null;
    threadsError.value = null;
  }
  let reading: Promise<void> | null = null;
  let asked = false;

  return {
    threads: computed({
      get: () => threads.value,
      set: (rows) => {
        threads.value = rows;
      },
    }),
    threadsPending,
    threadsError,
    nextThreadsCursor,
    loadingMoreThreads,
    loadMoreThreadsFailed,
    refreshThreads: load,
    loadMoreThreads,
    /** Whoever asks while it runs waits for one more time. */
    revalidateLoaded(): Promise<void> {
      asked = true;
      reading ??= (async () => {
        while (asked) {
          asked = false;
          await readAgain();
        }
        // No await lies between the last look at `asked` and this line, so no request is lost
        // between them. The await above also makes sure that `reading` was assigned before it is
        // cleared.
        reading = null;
      })();
      return reading;
    },
  };
}

/** The threads of both lists, each once, where it stands first. */
function merged(first: readonly ThreadSummary[], then: readonly ThreadSummary[]): ThreadSummary[] {
  const known = new Set(first.map(({ id }) => id));
  return [...first, ...then.filter(({ id }) => !known.has(id))];
}
