import { type App, type InjectionKey, inject, onScopeDispose } from "vue";
import { type AppChrome, createAppChrome, type PaletteCommandProvider, type ThreadActivity } from "./app-chrome.ts";

export const shellLayoutKey: InjectionKey<AppChrome> = Symbol("tarn.shell-layout");

/** The elements of the frame into which a page places its own top bar on narrow screens, and a thread its tools. */
export const MOBILE_TOP_BAR_SLOT = "mobile-top-bar-slot";
export const THREAD_WORKSPACE_TABS_SLOT = "thread-workspace-tabs-slot";

/** Gives every component of the app the one layout state of its window. */
export function installShellLayout(app: App, layout: AppChrome = createAppChrome()): AppChrome {
  app.provide(shellLayoutKey, layout);
  return layout;
}

export function useShellLayout(): AppChrome {
  const layout = inject(shellLayoutKey, null);
  if (!layout) {
    throw new Error("The shell layout is not installed: the host must call installShellLayout() at app setup.");
  }
  return layout;
}

/** The project that the person saw last. */
export const useThreadProjectContext = () => useShellLayout().threadProjectContext;

export function usePalette() {
  const { paletteOpen, paletteCommands, registerPaletteCommands } = useShellLayout();
  return {
    open: paletteOpen,
    setOpen(value: boolean): void {
      paletteOpen.value = value;
    },
    toggle(): void {
      paletteOpen.value = !paletteOpen.value;
    },
    contextCommands: paletteCommands,
    /** Adds commands until the calling scope ends; returns the removal. */
    registerCommands(key: string, provider: PaletteCommandProvider): () => void {
      const remove = registerPaletteCommands(key, provider);
      onScopeDispose(remove, true);
      return remove;
    },
  };
}

/** Follows the changes of the thread directory for as long as the calling scope lives. */
export function onThreadActivity(listener: (activity: ThreadActivity) => void): void {
  onScopeDispose(useShellLayout().onThreadActivity(listener));
}
