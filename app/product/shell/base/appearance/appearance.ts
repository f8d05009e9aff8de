import { computed, onScopeDispose, readonly, ref, watch } from "vue";
import { type ThemeSource, themeSourceSchema } from "#ipc/app.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../call-operation.ts";

export type AppearanceOptions = {
  matchMedia: Window["matchMedia"];
  /** Where the preference outlives the window; null where pages may store nothing. */
  storage: Pick<Storage, "getItem" | "setItem"> | null;
  /** The document's root element: carries the class `dark` while the window is dark. */
  root: Pick<HTMLElement, "classList" | "style">;
};

const STORAGE_KEY = "tarn:theme";
const DIFF_COLORS_KEY = "tarn:diff-colors";

/** The colours of added and removed lines. Not everybody can tell green from red. */
export type DiffColors = "green-red" | "blue-orange";

/** Whether the window is light or dark: as the person chose, or as the system is. */
export function createAppearance({
  bridge,
  matchMedia,
  storage,
  root,
}: AppearanceOptions & { bridge: Pick<WindowBridge, "invoke"> }) {
  let stored = readStored();
  const preference = ref<ThemeSource>(stored ?? "system");
  const system = matchMedia("(prefers-color-scheme: dark)");
  const systemDark = ref(system.matches);
  const resolved = computed(() => {
    if (preference.value !== "system") return preference.value;
    return systemDark.value ? "dark" : "light";
  });

  function readStored(): ThemeSource | null {
    try {
      return themeSourceSchema.safeParse(storage?.getItem(STORAGE_KEY)).data ?? null;
    } catch {
      return null; // a page that may not read its storage starts with the system's theme
    }
  }

  function readDiffColors(): DiffColors {
    try {
      return storage?.getItem(DIFF_COLORS_KEY) === "blue-orange" ? "blue-orange" : "green-red";
    } catch {
      return "green-red";
    }
  }
  const diffColors = ref(readDiffColors());
  const drawDiffColors = (colors: DiffColors) => root.classList.toggle("diffs-blue-orange", colors === "blue-orange");
  watch(diffColors, drawDiffColors, { immediate: true, flush: "sync" });

  function draw(theme: "light" | "dark"): void {
    root.classList.toggle("dark", theme === "dark");
    root.style.colorScheme = theme; // what the tokens choose their colours by
  }

  function followSystem(): void {
    systemDark.value = system.matches;
    // Main applies a choice to every window, which shows as a change of the system's mode in the others.
    const latest = readStored();
    if (latest && latest !== stored) preference.value = latest;
    stored = latest;
    diffColors.value = readDiffColors();
  }

  /** Menus and dialogs of the system follow the window where they can. */
  function tellMain(): void {
    callOperation(bridge, "app.setThemeSource", { source: preference.value }).catch(() => {});
  }

  system.addEventListener("change", followSystem);
  onScopeDispose(() => system.removeEventListener("change", followSystem), true);
  watch(resolved, draw, { immediate: true, flush: "sync" });
  tellMain();

  return {
    preference: readonly(preference),
    resolved,
    setPreference(next: ThemeSource): void {
      preference.value = next;
      try {
        storage?.setItem(STORAGE_KEY, next);
        stored = next;
      } catch {
        // The choice holds for this window then.
      }
      tellMain();
    },
    diffColors: readonly(diffColors),
    setDiffColors(next: DiffColors): void {
      diffColors.value = next;
      try {
        storage?.setItem(DIFF_COLORS_KEY, next);
      } catch {
        // The choice holds for this window then.
      }
    },
  };
}
