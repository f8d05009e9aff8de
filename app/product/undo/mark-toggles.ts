/*
 * Flips a mark on a thread, shows it at once and stores it afterwards. Pins and stars differ only
 * in field, service and texts; both go through `useMarkToggle`, which lays the change over the
 * list, waits for the store and then refreshes. A refused change is taken back, while a failed
 * refresh only warns, because the mark is stored by then. Taking a mark off also offers an undo,
 * which sets it again at the row's former place.
 */
import { type Ref, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import { useAppService } from "../shell/services/host/app-service.ts";
import { type Placement, useOptimisticRows } from "./optimistic-rows.ts";
import { showUndoToast } from "./undo-toast.ts";

type Mark = "isPinned" | "isStarred";
type Rows = Ref<readonly ThreadSummary[]>;
/**
 * Only a rejection counts as refused; what it resolves to is not used.
 */
type Store = (threadId: string, value: boolean) => Promise<unknown>;

/**
 * The `not` texts tell of a refused change, the `Stale` ones of a stored change whose refresh
 * failed.
 */
type MarkTexts = Record<"set" | "notSet" | "notCleared" | "cleared" | "setButStale" | "clearedButStale", string>;

type ToggleOptions<Service> = {
  service?: Service | undefined;
  /** The mark itself is not in view, so that it is set has to be said. */
  tellsSet?: boolean | undefined;
};

const pinTexts: MarkTexts = {
  set: "Thread pinned to your board",
  notSet: "Could not pin thread",
  notCleared: "Could not unpin thread",
  cleared: "Thread unpinned",
  setButStale: "Thread pinned, but the board could not refresh",
  clearedButStale: "Thread unpinned, but the board could not refresh",
};
const starTexts: MarkTexts = {
  set: "Thread starred",
  notSet: "Could not star thread",
  notCleared: "Could not unstar thread",
  cleared: "Thread unstarred",
  setButStale: "Thread starred, but the list could not refresh",
  clearedButStale: "Thread unstarred, but the list could not refresh",
};

/** Pins listed threads and takes the pins off again. Without a service nothing happens. */
export function usePinToggle(
  rows: Rows,
  refresh: () => Promise<unknown>,
  { service = useAppService("threads.pin"), tellsSet = false }: ToggleOptions<{ setPinned: Store }> = {},
) {
  // The method is passed on without its service, so it must not depend on `this`.
  const { changing, toggle } = useMarkToggle("isPinned", rows, refresh, service?.setPinned, pinTexts, tellsSet);
  return { pinningIds: changing, togglePin: toggle };
}

/** Stars listed threads and takes the stars off again. Without a service nothing happens. */
export function useStarToggle(
  rows: Rows,
  refresh: () => Promise<unknown>,
  { service = useAppService("threads.star"), tellsSet = false }: ToggleOptions<{ setStarred: Store }> = {},
) {
  const { changing, toggle } = useMarkToggle("isStarred", rows, refresh, service?.setStarred, starTexts, tellsSet);
  return { starringIds: changing, toggleStar: toggle };
}

function useMarkToggle(
  mark: Mark,
  rows: Rows,
  refresh: () => Promise<unknown>,
  store: Store | undefined,
  texts: MarkTexts,
  tellsSet: boolean,
) {
  const { patch, placement } = useOptimisticRows(rows);
  // Threads with a change under way, kept until the refresh is over as well; `toggle` turns these
  // away.
  const changing = ref(new Set<string>());

  /** Shows the mark at once, and takes it back when it could not be stored. */
  async function change(thread: ThreadSummary, value: boolean, restore: Placement<ThreadSummary> | null = null) {
    const shown = patch(thread.id, { [mark]: value }, { restore });
    // Asked after the patch, so that a row which `restore` has just brought back counts as listed.
    const isListed = placement(thread.id) !== null;
    // The patch replaces a listed row by a copy; a thread outside the list has no row, so the
    // object itself carries the mark.
    if (!isListed) thread[mark] = value;
    try {
      await store?.(thread.id, value);
    } catch (error) {
      shown.rollback({ [mark]: !value });
      if (!isListed) thread[mark] = !value;
      throw error;
    }
    // Starts the settling time before the refresh, so a list read before the change was stored
    // can't hide it.
    shown.confirm();
  }

  // Runs from the undo toast. A refused store is thrown on to the toast, which reports it.
  async function setAgain(thread: ThreadSummary, former: Placement<ThreadSummary> | null): Promise<void> {
    changing.value.add(thread.id);
    try {
      await change(thread, true, former);
      await refresh().catch(() => {}); // the mark is back, and shown; the next refresh brings the rest
    } finally {
      changing.value.delete(thread.id);
    }
  }

  async function toggle(thread: ThreadSummary): Promise<void> {
    if (!store || changing.value.has(thread.id)) return;
    // Has to be read before the change: an unpinned row may leave the list with the refresh, and
    // the undo needs its index.
    const former = placement(thread.id);
    // The listed row goes before the given object, which may be out of date. After a pin the row's
    // copy says true while the object passed in still says false; going by the object would pin
    // again.
    const value = !(former?.row ?? thread)[mark];
    changing.value.add(thread.id);
    try {
      await change(thread, value);
    } catch (error) {
      toast.error(value ? texts.notSet : texts.notCleared, { description: failureMessage(error, "") });
      // This return comes before the `finally` below, so the id has to be freed here.
      changing.value.delete(thread.id);
      return;
    }
    // Offered before the refresh, so the undo is there even when the refresh is slow or fails.
    if (!value) showUndoToast(texts.cleared, () => setAgain(thread, former), { description: thread.title });
    else if (tellsSet) toast.success(texts.set);
    try {
      await refresh();
    } catch (error) {
      toast.warning(value ? texts.setButStale : texts.clearedButStale, { description: failureMessage(error, "") });
    } finally {
      changing.value.delete(thread.id);
    }
  }

  return { changing, toggle };
}
