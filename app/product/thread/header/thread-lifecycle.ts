import { onScopeDispose, shallowRef } from "vue";
import { useThreadPane } from "../../shell/base/pane-context.ts";
import type { ThreadSummary } from "../../shell/base/thread-summary.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";
import { useThreadActions } from "../../undo/thread-actions.ts";

export type ThreadLifecycle = ReturnType<typeof useThreadLifecycle>;

/** Stars, pins, archives and restores the thread on the page, and knows what is set. */
export function useThreadLifecycle(threadId: string) {
  const { threads, navigation } = useProductServices();
  /** One row, or none while the thread is not known: what changes lists changes it too. */
  const rows = shallowRef<readonly ThreadSummary[]>([]);
  let newest = 0;

  async function load(): Promise<void> {
    const current = ++newest;
    const thread = await threads.get(threadId).catch(() => null); // what is shown stays
    if (current === newest && thread) rows.value = [thread];
  }
  void load();
  onScopeDispose(
    threads.changes((tick) => {
      if (tick.kind === "change" && (tick.threadId ?? threadId) === threadId) void load();
    }),
  );

  /** An archived thread is out of the way. Taken back at once, it is shown again. */
  async function leave() {
    await navigation.navigate({ kind: "threads" });
    const there = navigation.location.value.key;
    return async () => {
      if (navigation.location.value.key === there) await navigation.navigate({ kind: "thread", threadId });
    };
  }

  // A tab that closes because its thread is archived stays shown to its end, so that this is told.
  const shown = useThreadPane()!.visible;
  return { rows, ...useThreadActions(rows, load, { tellsSet: true, page: { shown, leave } }) };
}
