import { onScopeDispose, type Ref, watch } from "vue";
import type { ActivityTick } from "#ipc/streams.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import type { ThreadsService } from "../../services/threads/threads-service.ts";

type FollowerOptions = {
  directory: Pick<ThreadsService, "changes">;
  threads: Ref<readonly ThreadSummary[]>;
  /** Nobody sees the window, and it rests meanwhile. */
  hidden: Readonly<Ref<boolean>>;
  refresh: () => unknown;
  emit: (tick: ActivityTick) => void;
};

/** Keeps the listed threads up to what the thread directory tells. What comes while the window is hidden waits. */
export function followDirectory({ directory, threads, hidden, refresh, emit }: FollowerOptions): void {
  /** Of each kind and thread the last tick says all. */
  const waiting = new Map<string, ActivityTick>();

  function showActivity({ kind, threadId, label = null }: ActivityTick): void {
    if (kind !== "activity" || !threads.value.some(({ id }) => id === threadId)) return;
    threads.value = threads.value.map((thread) =>
      thread.id === threadId ? { ...thread, latestActivity: label } : thread,
    );
  }

  function deliver(tick: ActivityTick): void {
    if (tick.kind === "activity") showActivity(tick);
    else refresh();
    emit(tick);
  }

  onScopeDispose(
    directory.changes((tick) => {
      if (!hidden.value) return deliver(tick);
      showActivity(tick);
      waiting.set(`${tick.kind} ${tick.threadId}`, tick);
    }),
  );
  watch(hidden, () => {
    const ticks = [...waiting.values()];
    waiting.clear();
    ticks.forEach(deliver);
  });
}
