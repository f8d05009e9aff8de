/*
 * Gathers starring, pinning, renaming and archiving of a thread into menu entries, along with the
 * state that goes with them. A service that the host lacks leaves its entry out of the menu. The
 * marks and the archive keep their own busy ids and report their own failures. Renaming takes two
 * steps: the menu entry only sets `renamingId`, and `rename` is called separately with the wanted
 * title.
 */
import {
  PhArchive,
  PhArrowCounterClockwise,
  PhPencilSimple,
  PhPushPin,
  PhPushPinSlash,
  PhStar,
} from "@phosphor-icons/vue";
import { type Ref, ref } from "vue";
import type { MenuAction, MenuEntry } from "#kit/menu.ts";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import { useAppService } from "../shell/services/host/app-service.ts";
import { usePinToggle, useStarToggle } from "./mark-toggles.ts";
import { type ArchivePage, useThreadArchive } from "./thread-archive.ts";

export type ThreadActions = ReturnType<typeof useThreadActions>;

type ThreadActionOptions = {
  /** The marks are not in view. */
  tellsSet?: boolean;
  /**
   * Goes to the archive alone, which leaves this page once its thread is archived.
   */
  page?: ArchivePage;
};

/** What the person can do with a thread as a whole: whatever this host has a service for. */
export function useThreadActions(
  rows: Ref<readonly ThreadSummary[]>,
  refresh: () => Promise<unknown>,
  { tellsSet, page }: ThreadActionOptions = {},
) {
  const starring = useAppService("threads.star");
  const pinning = useAppService("threads.pin");
  const naming = useAppService("thread.rename");
  const archiving = useAppService("threads.archive");
  const { starringIds, toggleStar } = useStarToggle(rows, refresh, { service: starring, tellsSet });
  const { pinningIds, togglePin } = usePinToggle(rows, refresh, { service: pinning, tellsSet });
  const { archivingIds, asking, archive, restore } = useThreadArchive(archiving, refresh, page);
  /** The thread whose title the person writes. */
  const renamingId = ref<string | null>(null);

  // Shows the title that the service answers, which need not be the wanted one. A failure goes to
  // the caller, and `renamingId` stays as it is.
  async function rename(id: string, wanted: string): Promise<void> {
    if (!naming) return;
    const title = await naming.rename(id, wanted);
    rows.value = rows.value.map((row) => (row.id === id ? { ...row, title } : row));
  }

  // Labels and `disabled` are read when this is called, so the entries have to be built again
  // after a change.
  function menu(thread: ThreadSummary): MenuEntry[] {
    const { id, isStarred, isPinned, archivedAt } = thread;
    const star: MenuAction = {
      label: isStarred ? "Unstar" : "Star",
      icon: PhStar,
      disabled: starringIds.value.has(id),
      onSelect: () => toggleStar(thread),
    };
    const pin: MenuAction = {
      label: isPinned ? "Unpin" : "Pin",
      icon: isPinned ? PhPushPinSlash : PhPushPin,
      disabled: pinningIds.value.has(id),
      onSelect: () => togglePin(thread),
    };
    const name: MenuAction = { label: "Rename", icon: PhPencilSimple, onSelect: () => (renamingId.value = id) };
    const shelve: MenuAction = {
      label: archivedAt ? "Restore" : "Archive",
      icon: archivedAt ? PhArrowCounterClockwise : PhArchive,
      disabled: archivingIds.value.has(id),
      // The same field picks label, icon and action, so a thread with an `archivedAt` can only be
      // restored here.
      onSelect: () => (archivedAt ? restore(thread) : archive(thread)),
    };
    // A missing service turns its entry into `undefined`, which the filter removes; the order here
    // is the order in the menu.
    return [starring && star, pinning && pin, naming && name, archiving && shelve].filter(
      (entry) => entry !== undefined,
    );
  }

  // Covers marks and archive, up to the end of their refresh; a rename under way does not count.
  const isChanging = (id: string) => [starringIds, pinningIds, archivingIds].some(({ value }) => value.has(id));

  return {
    menu,
    isChanging,
    renamingId,
    rename,
    asking,
    archivingIds,
    archive,
    restore,
    starringIds,
    toggleStar,
    pinningIds,
    togglePin,
  };
}
