import { computed, type Ref } from "vue";
import { useThreadPane } from "../../../shell/panes/pane-context.ts";

/**
 * Whether what the person drops or pastes somewhere in the window is for the calling composer. Thread pages stay
 * mounted out of sight, and two can stand side by side.
 */
export function useComposerOnScreen(): Readonly<Ref<boolean>> {
  const pane = useThreadPane();
  return computed(() => !pane || (pane.active.value && pane.visible.value));
}
