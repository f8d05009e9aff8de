import { useEventListener } from "@vueuse/core";
import { ref, shallowRef } from "vue";
import { joinRefreshes } from "./joined-refresh.ts";

/** What a page lists, read at once, with each `load`, and when the person comes back from another window. When that fails, a list that is shown stays. */
export function useLoadedList<Item>(read: () => Promise<readonly Item[]>) {
  /** Null until they are known. */
  const items = shallowRef<readonly Item[] | null>(null);
  const failure = shallowRef<unknown>(null);
  const loading = ref(false);
  const load = joinRefreshes(async () => {
    loading.value = true;
    try {
      items.value = await read();
      failure.value = null;
    } catch (error) {
      failure.value = error;
    } finally {
      loading.value = false;
    }
  });
  void load();
  useEventListener("focus", load);
  return { items, failure, loading, load };
}

export type LoadedList = ReturnType<typeof useLoadedList<unknown>>;
