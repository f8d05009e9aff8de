import { onScopeDispose, type Ref, watch } from "vue";
import type { ActivityTick } from "#ipc/streams.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { showActivity } from "../../services/threads/thread-activity.ts";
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

  function deliver(tick: ActivityTick): void {
    if (tick.kind === "activity") showActivity(threads, tick);
    else refresh();
    emit(tick);
  }

  onScopeDispose(
    directory.changes((tick) => {
      if (!hidden.value) return deliver(tick);
      showActivity(threads, tick);
      waiting.set(`${tick.kind} ${tick.threadId}`, tick);
    }),
  );
  watch(hidden, () => {
    const ticks = [...waiting.values()];
    waiting.clear();
    ticks.forEach(deliver);
  });
}
