import { useDocumentVisibility } from "@vueuse/core";
import { computed, onScopeDispose, type Ref, ref } from "vue";
import { useThreadPane } from "../../shell/base/pane-context.ts";

/** Whether the person can see the thread: its page is open, its pane on screen, and its window not hidden. */
export function useThreadVisible(): Readonly<Ref<boolean>> {
  const pane = useThreadPane();
  const visibility = useDocumentVisibility();
  const isOpen = ref(true);
  onScopeDispose(() => {
    isOpen.value = false;
  });
  return computed(() => isOpen.value && visibility.value === "visible" && (pane?.visible.value ?? true));
}
