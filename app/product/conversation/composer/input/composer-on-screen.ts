import type { Ref } from "vue";
import { useThreadPane } from "../../../shell/base/pane-context.ts";

/**
 * Whether what the person drops or pastes somewhere in the window is for the calling composer. Thread pages stay
 * mounted out of sight, two can stand side by side, and a dialog with a composer of its own can lie over them.
 */
export function useComposerOnScreen(element: Readonly<Ref<HTMLElement | null>>): (event: Event) => boolean {
  const pane = useThreadPane();
  return ({ target }) => {
    // Dialogs and menus hide everything behind them so.
    if (!element.value || element.value.closest("[aria-hidden=true]")) return false;
    if (!pane) return true;
    const over = target instanceof Element ? target.closest("[data-thread-pane]") : null;
    return over ? over === pane.root.value : pane.active.value && pane.visible.value;
  };
}
