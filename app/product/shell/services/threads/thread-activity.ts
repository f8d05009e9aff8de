import type { Ref } from "vue";
import type { ActivityTick } from "#ipc/streams.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";

export function isWorking({ latestStatus }: Pick<ThreadSummary, "latestStatus">): boolean {
  return latestStatus === "queued" || latestStatus === "preparing" || latestStatus === "streaming";
}

/** Shows in the listed threads what a run is doing now. */
export function showActivity(
  threads: Ref<readonly ThreadSummary[]>,
  { kind, threadId, label = null }: ActivityTick,
): void {
  if (kind !== "activity" || !threads.value.some(({ id }) => id === threadId)) return;
  threads.value = threads.value.map((thread) =>
    thread.id === threadId ? { ...thread, latestActivity: label } : thread,
  );
}

/** What a run is doing comes with the stream of changes alone, so it is kept while a list is read anew. */
export function keepActivity(threads: readonly ThreadSummary[], before: readonly ThreadSummary[]): ThreadSummary[] {
  const activities = new Map(before.map(({ id, latestActivity }) => [id, latestActivity]));
  return threads.map((thread) => {
    const latestActivity = thread.latestActivity ?? (isWorking(thread) && activities.get(thread.id));
    return latestActivity ? { ...thread, latestActivity } : thread;
  });
}
