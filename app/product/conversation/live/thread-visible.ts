import { useDocumentVisibility } from "@vueuse/core";
import { computed, type Ref } from "vue";
import { useThreadPane } from "../../shell/base/pane-context.ts";

/** Whether the person can see the thread: its pane is on screen, and its window is not hidden. */
export function useThreadVisible(): Readonly<Ref<boolean>> {
  const pane = useThreadPane();
  const visibility = useDocumentVisibility();
  return computed(() => visibility.value === "visible" && (pane?.visible.value ?? true));
}
