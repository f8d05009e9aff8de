import { computed, onScopeDispose, readonly, ref, shallowReadonly, shallowRef, watch } from "vue";
import { isNavigationFailure, NavigationFailureType, type Router } from "vue-router";
import type { ActivityTick } from "#ipc/streams.ts";
import { shownTitle } from "#shared/product/thread-title.ts";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import { joinRefreshes } from "../../base/joined-refresh.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import {
  closeTab,
  moveTab,
  NO_TABS,
  normalizeTabSelection,
  placeTab,
  type SplitSide,
  selectTab,
  type TabSelection,
} from "./tab-selection.ts";

const STORAGE_KEY = "tarn-local:thread-tabs:v1";

type TabThread = Pick<ThreadSummary, "title" | "boardState" | "archivedAt">;

/** Where tabs learn what became of their threads. */
export type TabThreads = {
  /** Null when there is no such thread. */
  get(threadId: string): Promise<TabThread | null>;
  changes(listener: (tick: ActivityTick) => void): () => void;
};

export type ThreadTab = { id: string; title: string; status: ThreadBoardState | undefined };

export type ThreadTabsOptions = {
  /** The person closed the last tab. */
  onLastTabClosed?: () => void;
  /** Whether this window is still starting a thread, which the controller then may not know yet. */
  isStarting?: (threadId: string) => boolean;
};

export type ThreadTabs = ReturnType<typeof createThreadTabs>;

/** The thread tabs of one window. They follow the router, and take it along when the person turns to another tab. */
export function createThreadTabs(
  router: Router,
  threads: TabThreads,
  storage: Promise<Storage | null>,
  { onLastTabClosed, isStarting = () => false }: ThreadTabsOptions = {},
) {
  const selection = shallowRef(NO_TABS);
  const ready = ref(false);
  const error = ref("");
  /** The last answer about each thread; null when it was missing. */
  const known = shallowRef<ReadonlyMap<string, TabThread | null>>(new Map());
  let store: Storage | null = null;
  let disposed = false;
  /** Tabs that left because their threads were archived, with the selection before and after. */
  const archived = new Map<string, { before: TabSelection; after: TabSelection }>();
  /** Threads to read again; `undefined` stands for all. */
  const outdated = new Set<string | undefined>();
  const readOutdated = joinRefreshes(sync);

  const route = router.currentRoute;
  const routedThread = () => (route.value.name === "thread" ? String(route.value.params["threadId"]) : null);
  const isOpen = (thread: TabThread | null | undefined) => Boolean(thread && !thread.archivedAt);
  /** The same tabs, turned to what the route shows. */
  const followed = (from: TabSelection): TabSelection => {
    const threadId = routedThread();
    // A thread that was archived can be looked at, but has no tab.
    const hasTab = threadId !== null && (!known.value.has(threadId) || isOpen(known.value.get(threadId)));
    return hasTab ? selectTab(from, threadId) : { ...from, active: null, split: null };
  };

  function showActive(): void {
    const { active } = selection.value;
    router.push(active === null ? "/new" : threadPath(active));
  }

  function remember(answers: Iterable<readonly [string, TabThread | null]>): void {
    known.value = new Map([...known.value, ...answers]);
  }

  /** Asks for threads all at once. One that could not be read is left out: it may well exist. */
  async function read(ids: readonly string[]): Promise<Map<string, TabThread | null>> {
    const answers = await Promise.allSettled(ids.map((id) => threads.get(id)));
    return new Map(
      ids.flatMap((id, index) => {
        const answer = answers[index]!;
        if (answer.status === "rejected" || (answer.value === null && isStarting(id))) return [];
        return [[id, answer.value]];
      }),
    );
  }

  function close(threadId: string): void {
    const before = selection.value;
    selection.value = closeTab(before, threadId);
    if (selection.value.active !== before.active) showActive();
  }

  function followRoute(): void {
    if ("only" in route.value.query) {
      // A torn-off window begins with its one thread.
      selection.value = followed(NO_TABS);
      router.replace(route.value.path);
      return;
    }
    selection.value = followed(selection.value);
    const routed = routedThread();
    if (routed !== null && !isOpen(known.value.get(routed))) outdated.add(routed);
    if (ready.value) void readOutdated();
  }

  /** Learns what became of threads since they were read: how they are called, where they stand, whether they are gone. */
  async function sync(): Promise<void> {
    const routed = routedThread();
    const candidates = new Set([...selection.value.tabs, ...archived.keys(), ...(routed === null ? [] : [routed])]);
    const ids = [...candidates].filter((id) => outdated.has(undefined) || outdated.has(id));
    outdated.clear();
    const answers = await read(ids);
    if (disposed) return;

    for (const id of ids) if (!answers.has(id)) outdated.add(id);
    const before = known.value;
    remember(answers);
    for (const [id, thread] of answers) {
      const isRouted = id === routedThread();
      if (isOpen(thread)) {
        comeBack(id);
        if (isRouted && !selection.value.tabs.includes(id)) selection.value = selectTab(selection.value, id);
      } else if (isOpen(before.get(id))) {
        const left = selection.value;
        close(id);
        if (thread && left.tabs.includes(id)) archived.set(id, { before: left, after: selection.value });
      } else {
        const rest = closeTab(selection.value, id);
        selection.value = isRouted ? { ...rest, active: null, split: null } : rest;
      }
    }
  }

  /** Undoes what the archiving of a thread did to its tab; the person's place only if they have not moved since. */
  function comeBack(threadId: string): void {
    const left = archived.get(threadId);
    archived.delete(threadId);
    if (!left || selection.value.tabs.includes(threadId)) return;
    const { before, after } = left;
    const isWhereItLed = after.active !== null || route.value.name === "new-thread";
    if (isWhereItLed && JSON.stringify(selection.value) === JSON.stringify(after)) {
      selection.value = before;
      if (before.active !== after.active) showActive();
    } else {
      const tabs = [...selection.value.tabs, threadId];
      selection.value = moveTab({ ...selection.value, tabs }, threadId, before.tabs.indexOf(threadId));
    }
  }

  async function restore(): Promise<void> {
    await router.isReady();
    const startedAt = route.value.fullPath;
    // Where the person already is they may have asked to be, which changes no route.
    let staysHere = false;
    const unwatch = router.afterEach((_to, _from, failure) => {
      staysHere ||= isNavigationFailure(failure, NavigationFailureType.duplicated);
    });
    store = await storage;
    if (disposed) return;
    const stored = normalizeTabSelection(readStored(store));
    const answers = await read(stored.tabs);
    unwatch();
    if (disposed) return;

    remember(answers);
    const kept = stored.tabs.filter((id) => !answers.has(id) || isOpen(answers.get(id)));
    const restored = withoutUnread(normalizeTabSelection(stored, kept), (id) => answers.has(id));
    // What the person opened in the meantime joins the tabs of last time.
    const all = { ...restored, tabs: [...new Set([...restored.tabs, ...selection.value.tabs])] };

    // A window that was opened for a new thread shows one; a plain start is led there from the root.
    const isPlainStart = route.value.redirectedFrom?.path === "/" && route.value.fullPath === startedAt;
    const resumes = isPlainStart && !staysHere && route.value.name === "new-thread";
    selection.value = resumes ? all : followed(all);
    ready.value = true;
    if (resumes && all.active !== null) await router.replace(threadPath(all.active));
    for (const id of all.tabs) if (!answers.has(id)) outdated.add(id);
    void readOutdated();
  }

  function write(): void {
    if (!ready.value || !store) return;
    try {
      store.setItem(STORAGE_KEY, JSON.stringify(selection.value));
      error.value = "";
    } catch {
      error.value = "Open tabs could not be saved on this device.";
    }
  }

  watch(() => route.value.fullPath, followRoute, { immediate: true });
  watch([selection, ready], write, { flush: "sync" });
  const unsubscribe = threads.changes(({ kind, threadId }) => {
    if (kind !== "change") return; // other ticks only tell what a run is doing
    outdated.add(threadId);
    if (ready.value) void readOutdated();
  });
  onScopeDispose(() => {
    disposed = true;
    unsubscribe();
  });
  restore();

  /** Changes the selection, then goes where it leads. */
  function turn(next: TabSelection): void {
    selection.value = next;
    showActive();
  }

  return {
    selection: shallowReadonly(selection),
    /** The tabs of last time are back. */
    ready: readonly(ready),
    /** Why tabs are not kept, or empty. */
    error: readonly(error),
    tabs: computed((): ThreadTab[] =>
      selection.value.tabs.map((id) => {
        const thread = known.value.get(id);
        return { id, title: shownTitle(thread), status: thread?.boardState };
      }),
    ),

    /** Makes a thread the active tab. */
    select: (threadId: string) => turn(selectTab(selection.value, threadId)),

    close(threadId: string): void {
      const wasTab = selection.value.tabs.includes(threadId);
      close(threadId);
      if (wasTab && selection.value.tabs.length === 0) onLastTabClosed?.();
    },

    move(threadId: string, index: number): void {
      selection.value = moveTab(selection.value, threadId, index);
    },

    /** Shows a thread beside the active tab. */
    split(threadId: string): void {
      const { active, split } = selection.value;
      if (threadId === active) return;
      turn(placeTab(selection.value, threadId, split?.[1] === active ? "left" : "right"));
    },

    /** Shows the active tab alone. */
    unsplit(): void {
      selection.value = { ...selection.value, split: null };
    },

    /** Shows a thread on one side, beside the one that is there. */
    place: (threadId: string, side: SplitSide) => turn(placeTab(selection.value, threadId, side)),

    /** Makes a thread the active tab, at an index of the strip. */
    insert: (threadId: string, index: number) => turn(moveTab(selectTab(selection.value, threadId), threadId, index)),

    newThread(): void {
      router.push("/new");
    },
  };
}

const threadPath = (threadId: string) => `/thread/${encodeURIComponent(threadId)}`;

function readStored(store: Storage | null): unknown {
  try {
    return JSON.parse(store?.getItem(STORAGE_KEY) ?? "null");
  } catch {
    return null;
  }
}

/** A thread that could not be read keeps its tab, but is not what the window opens on. */
function withoutUnread({ tabs, active, split }: TabSelection, isRead: (threadId: string) => boolean): TabSelection {
  const shown = active !== null && isRead(active) ? active : null;
  return { tabs, active: shown, split: shown !== null && split?.every(isRead) ? split : null };
}
