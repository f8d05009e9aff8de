import { useLocalStorage } from "@vueuse/core";
import { computed } from "vue";
import { isWorkspaceSurface, type WorkspaceSurface } from "../tools.ts";

const DEFAULTS: readonly WorkspaceSurface[] = ["changes", "preview", "files"];

/** Tools that stand first everywhere, for all threads. One at least stays pinned. */
export function usePinnedTools() {
  const stored = useLocalStorage<unknown>("tarn-local:pinned-tools", DEFAULTS, {
    serializer: { read: parsed, write: JSON.stringify },
  });
  const pinnedTools = computed(() => clean(stored.value));
  const isPinned = (tool: WorkspaceSurface) => pinnedTools.value.includes(tool);
  return {
    pinnedTools,
    isPinned,
    togglePin(tool: WorkspaceSurface): void {
      const others = pinnedTools.value.filter((other) => other !== tool);
      if (!isPinned(tool)) stored.value = [...others, tool];
      else if (others.length > 0) stored.value = others;
    },
  };
}

function clean(stored: unknown): readonly WorkspaceSurface[] {
  const tools = Array.isArray(stored) ? [...new Set(stored.filter(isWorkspaceSurface))] : [];
  return tools.length > 0 ? tools : DEFAULTS;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
