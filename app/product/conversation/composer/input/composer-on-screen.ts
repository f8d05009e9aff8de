import type { Ref } from "vue";
import { useThreadPane } from "../../../shell/panes/pane-context.ts";

/**
 * Whether what the person drops or pastes somewhere in the window is for the calling composer. Thread pages stay
 * mounted out of sight, two can stand side by side, and a dialog with a composer of its own can lie over them.
 */
export function useComposerOnScreen(element: Readonly<Ref<HTMLElement | null>>): () => boolean {
  const pane = useThreadPane();
  return () => {
    const isPaneHere = !pane || (pane.active.value && pane.visible.value);
    // Dialogs and menus hide everything behind them so.
    return isPaneHere && element.value !== null && !element.value.closest("[aria-hidden=true]");
  };
}
