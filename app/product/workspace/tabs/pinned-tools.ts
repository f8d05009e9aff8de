import { useLocalStorage } from "@vueuse/core";
import { computed } from "vue";
import { parsedJson } from "#shared/parsed-json.ts";
import { TOOL_VIEWS } from "../tool-views.ts";
import { isWorkspaceSurface, type WorkspaceSurface } from "../tools.ts";

const DEFAULTS: readonly WorkspaceSurface[] = ["changes", "preview", "files"];

/** Tools that stand first everywhere, for all threads. One at least stays pinned of those that the window has. */
export function usePinnedTools() {
  const stored = useLocalStorage<unknown>("tarn-local:pinned-tools", DEFAULTS, {
    serializer: { read: parsedJson, write: JSON.stringify },
  });
  const kept = computed(() => clean(stored.value));
  const pinnedTools = computed(() => kept.value.filter(isThere));
  const isPinned = (tool: WorkspaceSurface) => pinnedTools.value.includes(tool);
  return {
    pinnedTools,
    isPinned,
    togglePin(tool: WorkspaceSurface): void {
      const others = kept.value.filter((other) => other !== tool);
      if (!isPinned(tool)) stored.value = [...others, tool];
      else if (others.some(isThere)) stored.value = others;
    },
  };
}

const isThere = (tool: WorkspaceSurface) => TOOL_VIEWS[tool] !== undefined;

function clean(stored: unknown): readonly WorkspaceSurface[] {
  const tools = Array.isArray(stored) ? [...new Set(stored.filter(isWorkspaceSurface))] : [];
  return tools.some(isThere) ? tools : DEFAULTS;
}
