/*
 * Gives the open thread a row of its own while the list lacks it. A change of the open thread, of
 * its place in the list or of the loading state runs `lookUp`, which reads the thread from the
 * directory and keeps the few fields a row needs, or null.
 */
import { computed, type Ref, shallowRef, watch } from "vue";
import { hasEnded } from "#shared/product/run-status.ts";
import type { Navigation } from "../../base/navigation/navigation.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import type { ThreadsService } from "../../services/threads/threads-service.ts";

export type ThreadOnScreen = Pick<ThreadSummary, "id" | "title" | "projectName" | "updatedAt" | "archivedAt">;

type ThreadOnScreenOptions = {
  directory: Pick<ThreadsService, "get">;
  location: Navigation["location"];
  threads: Readonly<Ref<readonly ThreadSummary[]>>;
  loading: Readonly<Ref<boolean>>;
};

/** The thread on screen, looked up where the list does not hold it. */
export function useThreadOnScreen({ directory, location, threads, loading }: ThreadOnScreenOptions) {
  const activeThreadId = computed(() => {
    const { destination } = location.value;
    return destination?.kind === "thread" ? destination.threadId : null;
  });
  const isListed = computed(() => threads.value.some(({ id }) => id === activeThreadId.value));
  const activeThreadFallback = shallowRef<ThreadOnScreen | null>(null);
  // Number of the latest lookup. An answer that comes after a newer one has begun is dropped.
  let newest = 0;

  async function lookUp(): Promise<void> {
    const lookup = ++newest;
    const id = activeThreadId.value;
    // The row of a thread that stays open also stays while it is looked up again.
    if (activeThreadFallback.value?.id !== id) activeThreadFallback.value = null;
    // The list on its way may hold the thread, so nothing is asked yet; the watch runs again when
    // loading ends. The number has already gone up, so an earlier answer is dropped too.
    if (loading.value) return;
    const thread = id === null || isListed.value ? null : await directory.get(id).catch(() => null);
    if (lookup === newest) activeThreadFallback.value = thread && !isEndedLeadCycle(thread) ? pick(thread) : null;
  }
  watch([activeThreadId, isListed, loading], lookUp, { immediate: true });

  return { activeThreadId, activeThreadFallback };
}

/**
 * Without a status a lead cycle has not ended, so it keeps its row.
 */
function isEndedLeadCycle({ isLeadCycle, latestStatus }: ThreadSummary): boolean {
  return isLeadCycle && latestStatus !== null && hasEnded(latestStatus);
}

function pick({ id, title, projectName, updatedAt, archivedAt }: ThreadSummary): ThreadOnScreen {
  return { id, title, projectName, updatedAt, archivedAt };
}
