import { type Ref, ref, shallowRef, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import type { ArchiveService } from "../shell/services/threads/archive-service.ts";
import { showUndoToast } from "./undo-toast.ts";

type ArchivedThread = Pick<ThreadSummary, "id" | "title">;

/** Leaves a page that shows what was archived. What it answers comes back there with the thread. */
export type LeaveArchived = () => Promise<() => Promise<unknown>>;

export type ArchivePage = {
  /** False once the person has turned to another page, where nothing of this reaches them. */
  shown: Readonly<Ref<boolean>>;
  leave: LeaveArchived;
};

/** Archives listed threads, after a question where that stops a run, and restores them. Without a service nothing happens. */
export function useThreadArchive(
  service: ArchiveService | undefined,
  refresh: () => Promise<unknown>,
  /** The page of the one thread that is archived here, if it is no list. */
  page?: ArchivePage,
) {
  const archivingIds = ref(new Set<string>());
  /** The thread whose runs the person has to give up first. */
  const asking = shallowRef<(ArchivedThread & { liveRunCount: number }) | null>(null);
  if (page) {
    watch(page.shown, (isShown) => {
      if (!isShown) asking.value = null;
    });
  }

  async function change(
    thread: ArchivedThread,
    work: (service: ArchiveService) => Promise<void>,
    failure: string,
  ): Promise<void> {
    if (!service || archivingIds.value.has(thread.id)) return;
    archivingIds.value.add(thread.id);
    try {
      await work(service);
      await refresh();
    } catch (error) {
      toast.error(failure, { description: failureMessage(error, "") });
    } finally {
      archivingIds.value.delete(thread.id);
    }
  }

  /** Who `stays` has gone on elsewhere already. */
  function archive(thread: ArchivedThread, { confirmed = false, stays = false } = {}): Promise<void> {
    const work = async (service: ArchiveService) => {
      const { requiresConfirmation, liveRunCount } = await service.archive(thread.id, {
        confirmRunCancellation: confirmed,
      });
      if (requiresConfirmation && stays) {
        throw new Error("A run began in it meanwhile. Archive it from the thread menu to confirm.");
      }
      if (page?.shown.value === false && !stays) return;
      asking.value = requiresConfirmation ? { ...thread, liveRunCount } : null;
      if (requiresConfirmation) return;
      // Stopped runs don't come back, so there is nothing to undo.
      const comeBack = stays ? undefined : page?.leave();
      if (liveRunCount > 0) {
        toast.success("Thread archived", { description: thread.title });
        return;
      }
      const takeBack = async () => {
        await undo(service.unarchive(thread.id));
        await (await comeBack)?.();
      };
      showUndoToast("Thread archived", takeBack, { description: thread.title });
    };
    return change(thread, work, "Could not archive thread");
  }

  function restore(thread: ArchivedThread): Promise<void> {
    const work = async (service: ArchiveService) => {
      await service.unarchive(thread.id);
      showUndoToast("Thread restored", () => undo(archiveAgain(service, thread.id)), { description: thread.title });
    };
    return change(thread, work, "Could not restore thread");
  }

  async function archiveAgain(service: ArchiveService, threadId: string): Promise<void> {
    const { requiresConfirmation } = await service.archive(threadId);
    if (!requiresConfirmation) return;
    throw new Error(
      "A run started or a pull request opened since the restore. Archive it from the thread menu to confirm.",
    );
  }

  async function undo(change: Promise<unknown>): Promise<void> {
    await change;
    await refresh();
  }

  return { archivingIds, asking, archive, restore };
}
