/*
 * Turns Ctrl or Cmd with F into starting the search, and with G into stepping through an open one,
 * backwards with Shift. A press counts only while the pane is active and its thread has a
 * conversation. Other keys keep their browser default.
 */
import { useEventListener } from "@vueuse/core";
import { editsText } from "../../shell/base/key-targets.ts";
import type { SearchedPage } from "./match-view.ts";

export const FIND_LABEL = "Find in thread";

type FindActions = {
  isOpen(): boolean;
  start(): void;
  step(direction: 1 | -1): void;
};

/** The keys that search the thread, for who is in its text, its composer or the search itself. */
export function useFindKeys({ open, pane, content, footer }: SearchedPage, { isOpen, start, step }: FindActions): void {
  useEventListener(window, "keydown", (event) => {
    if (!pane.active.value || event.defaultPrevented || event.isComposing || event.altKey) return;
    if (!(event.metaKey || event.ctrlKey) || editsText(event) || !open.thread.conversation.value) return;
    const target = event.target as Element;
    const isHere = [content.value, footer.value].some((part) => part?.contains(target));
    const isInBar = target.closest("search")?.getAttribute("aria-label") === FIND_LABEL;
    // The body is the target when nothing has the focus.
    if (!isHere && !isInBar && target !== document.body) return;
    const key = event.key.toLowerCase();
    // In the search's own input F reaches the return below, so the browser's search can still
    // open.
    if (key === "f" && !event.shiftKey && !(isInBar && target.matches("input"))) start();
    else if (key === "g" && isOpen()) step(event.shiftKey ? -1 : 1);
    else return;
    event.preventDefault();
  });
}
