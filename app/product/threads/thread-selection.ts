import { computed, type Ref, shallowRef, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import type { ArchiveService } from "../shell/services/threads/archive-service.ts";
import { showUndoToast } from "../undo/undo-toast.ts";

/** The threads that the person has chosen together, and what can be done with all of them. */
export function useThreadSelection(
  threads: Readonly<Ref<readonly ThreadSummary[]>>,
  service: ArchiveService | undefined,
  refresh: () => Promise<unknown>,
) {
  const selectedIds = shallowRef<ReadonlySet<string>>(new Set());
  const archivingMany = shallowRef(false);
  /** The threads whose runs the person has to give up first. */
  const askingMany = shallowRef<{ ids: readonly string[]; liveRunCount: number } | null>(null);

  function choose(ids: readonly string[], selected: boolean): void {
    const next = new Set(selectedIds.value);
    for (const id of ids) {
      if (selected) next.add(id);
      else next.delete(id);
    }
    selectedIds.value = next;
  }
  // What is no longer listed can't be seen to be chosen.
  watch(threads, (listed) => {
    const gone = [...selectedIds.value].filter((id) => !listed.some((thread) => thread.id === id));
    if (gone.length > 0) choose(gone, false);
  });

  async function archiveMany(chosen: readonly string[], { confirmed = false } = {}): Promise<void> {
    // To undo it must not bring back what was archived long ago.
    const archivedBefore = new Set(threads.value.filter(({ archivedAt }) => archivedAt).map(({ id }) => id));
    const ids = chosen.filter((id) => !archivedBefore.has(id));
    if (!service || archivingMany.value) return;
    choose([...archivedBefore], false);
    if (ids.length === 0) return;
    archivingMany.value = true;
    const gone: string[] = [];
    try {
      const { archivedIds, requiresConfirmation, liveRunCount } = await service.archiveMany(ids, {
        confirmRunCancellation: confirmed,
        onArchived: (id) => gone.push(id),
      });
      askingMany.value = requiresConfirmation ? { ids, liveRunCount } : null;
      if (!requiresConfirmation) tellArchived(service, archivedIds, liveRunCount > 0);
    } catch (error) {
      if (gone.length > 0) tellArchived(service, gone, confirmed);
      toast.error(`Could not archive ${gone.length > 0 ? "the rest" : "these threads"}`, {
        description: failureMessage(error, ""),
      });
    } finally {
      archivingMany.value = false;
      await refresh();
    }
  }

  function tellArchived(service: ArchiveService, ids: readonly string[], stoppedRuns: boolean): void {
    choose(ids, false);
    const title = ids.length === 1 ? "Thread archived" : `${ids.length} threads archived`;
    // Stopped runs don't come back, so there is nothing to undo.
    if (stoppedRuns) toast.success(title);
    else {
      showUndoToast(title, async () => {
        await service.unarchiveMany(ids);
        await refresh();
      });
    }
  }

  return {
    selectedIds,
    selecting: computed(() => selectedIds.value.size > 0),
    choose,
    clear: () => {
      selectedIds.value = new Set();
    },
    archivingMany,
    askingMany,
    archiveMany,
  };
}
