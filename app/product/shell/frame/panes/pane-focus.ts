import { useEventListener } from "@vueuse/core";
import { nextTick, type Ref, watch } from "vue";

/** Keeps the focus in the active pane: it leaves with the person, and comes back to where it was. */
export function usePaneFocus(root: Readonly<Ref<HTMLElement | null>>, active: Readonly<Ref<boolean>>): void {
  let last: HTMLElement | null = null;
  // Whoever chooses another thread has often taken the focus to where they choose it.
  useEventListener(root, "focusin", ({ target }) => {
    if (target instanceof HTMLElement) last = target;
  });

  watch(active, async (isActive) => {
    if (!isActive) return;
    await nextTick();
    const now = document.activeElement;
    // Whoever goes through the tabs with the keyboard stays there, and a press in the pane says itself where it goes.
    if (now?.matches("[role=tab]:focus-visible") || root.value?.matches(":active")) return;
    if (last?.isConnected) last.focus({ preventScroll: true });
    // What is typed now is not for the other pane.
    else if (now instanceof HTMLElement && now.closest("[data-thread-pane]") !== root.value) now.blur();
  });
}
