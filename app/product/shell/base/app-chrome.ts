import { type Component, computed, type Ref, readonly, ref, shallowReadonly, shallowRef } from "vue";
import type { StreamItem } from "#ipc/streams.ts";
import type { IconName } from "#kit/icons.ts";
import { Emitter } from "#shared/emitter.ts";
import type { ThreadSummary } from "./thread-summary.ts";

/** An action that the page on screen lends to the command palette. */
export type PaletteCommand = {
  /** Unique, such as `thread:copy-link`. */
  id: string;
  label: string;
  icon: IconName | Component;
  description?: string | undefined;
  /** Words by which a search finds it, with spaces between them. */
  keywords?: string | undefined;
  /** A short word beside the label. */
  hint?: string | undefined;
  /** The letter or digit that runs it with Alt while the palette is open. */
  shortcut?: string | undefined;
  run: () => unknown;
};

/** Asked anew each time the palette's commands are read, so a page that is not active can answer none. */
export type PaletteCommandProvider = () => readonly PaletteCommand[];

/** What a change of the thread directory tells. */
export type ThreadActivity = StreamItem<"directory">;

export type AppChrome = ReturnType<typeof createAppChrome>;

/** Where pages announce what the window's frame draws, so that neither needs to know the other. */
export function createAppChrome() {
  const mobileTopBarClaimants = ref(0);
  const providers = shallowRef<ReadonlyMap<string, PaletteCommandProvider>>(new Map());
  const sidebarThreads = shallowRef<readonly ThreadSummary[]>([]);
  const sidebarThreadsSettled = ref(false);
  const threadActivity = new Emitter<[activity: ThreadActivity]>();
  let refreshSidebar: (() => Promise<void>) | null = null;

  return {
    /** The page asks the frame for compact chrome. */
    chromeCompact: ref(false),
    /** The pixels that the page keeps free at the right of the chrome. */
    chromeRightInset: ref(0),
    /** The width of the page's scroll bar. */
    scrollbarWidth: ref(0),
    /**
     * The height, for a style, of what stands in the corner where notes float. A property of the document would do, but
     * with each change of it the browser works out the style of the whole window anew.
     */
    cornerHeight: ref("0px"),
    mobileTopBarClaimants: readonly(mobileTopBarClaimants),
    paletteOpen: ref(false),
    paletteCommands: computed(() => [...providers.value.values()].flatMap((commands) => commands())),
    /** The project that the person saw last, in a thread or chosen for a new one: the next thread is about it too. */
    threadProjectContext: ref(null) as Ref<string | null>,
    sidebarThreads: shallowReadonly(sidebarThreads),
    /** The sidebar's first load has ended, well or not. */
    sidebarThreadsSettled: readonly(sidebarThreadsSettled),

    /** Keeps the mobile top bar for a page; returns the release. */
    claimMobileTopBar(): () => void {
      mobileTopBarClaimants.value++;
      let held = true;
      return () => {
        if (held) mobileTopBarClaimants.value--;
        held = false;
      };
    },

    /** Adds commands to the palette, or replaces those of the same key in their place; returns the removal. */
    registerPaletteCommands(key: string, provider: PaletteCommandProvider): () => void {
      providers.value = new Map(providers.value).set(key, provider);
      return () => {
        // The key may have passed to a new owner.
        if (providers.value.get(key) !== provider) return;
        const rest = new Map(providers.value);
        rest.delete(key);
        providers.value = rest;
      };
    },

    refreshSidebarThreads: (): Promise<void> => refreshSidebar?.() ?? Promise.resolve(),

    /** Calls the listener with every change of the thread directory; returns its removal. */
    onThreadActivity: (listener: (activity: ThreadActivity) => void): (() => void) => threadActivity.on(listener),

    /** The writing side, for the sidebar alone. */
    shell: {
      publishSidebarThreads(threads: readonly ThreadSummary[]): void {
        sidebarThreads.value = threads;
      },
      markSidebarThreadsSettled(): void {
        sidebarThreadsSettled.value = true;
      },
      setSidebarRefresh(refresh: (() => Promise<void>) | null): void {
        refreshSidebar = refresh;
      },
      emitThreadActivity: (activity: ThreadActivity): void => threadActivity.tell(activity),
    },
  };
}
