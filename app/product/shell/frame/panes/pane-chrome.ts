import { computed, onScopeDispose, type Ref, watchEffect } from "vue";
import { type AppChrome, createAppChrome } from "../../base/app-chrome.ts";
import type { SidebarState } from "../sidebar/sidebar-state.ts";

/**
 * The layout state of one pane. What its page announces stays with the pane; the window takes it over while the pane
 * is active.
 */
export function usePaneChrome(window: AppChrome, threadId: string, active: Readonly<Ref<boolean>>): AppChrome {
  const chrome: AppChrome = {
    ...createAppChrome(),
    onThreadActivity: window.onThreadActivity,
    refreshSidebarThreads: window.refreshSidebarThreads,
    sidebarThreads: window.sidebarThreads,
    sidebarThreadsSettled: window.sidebarThreadsSettled,
    paletteOpen: window.paletteOpen,
  };
  onScopeDispose(
    window.registerPaletteCommands(`pane:${threadId}`, () => (active.value ? chrome.paletteCommands.value : [])),
  );
  watchEffect(() => {
    const projectId = chrome.threadProjectContext.value;
    // Until the thread is loaded, the person's last project is the best guess.
    if (active.value && projectId !== null) window.threadProjectContext.value = projectId;
  });
  return chrome;
}

/** The sidebar as a pane's page sees it. Beside another pane it takes no room from the page. */
export function paneSidebar(sidebar: SidebarState, isSplit: Readonly<Ref<boolean>>): SidebarState {
  return {
    ...sidebar,
    state: computed(() => (isSplit.value ? "expanded" : sidebar.state.value)),
    open: computed(() => isSplit.value || sidebar.open.value),
    isMobile: computed(() => isSplit.value || sidebar.isMobile.value),
    sidebarWidth: computed(() => (isSplit.value ? 0 : sidebar.sidebarWidth.value)),
  };
}
