/*
 * Fetches the threads and saved prompts side by side into refs that keep their last good value
 * while a new load runs or when it fails.
 */
import { ref, shallowRef } from "vue";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import type { SavedPrompt } from "./palette-rows.ts";

export type PaletteSources = {
  threads(): Promise<readonly ThreadSummary[]>;
  savedPrompts(): Promise<readonly SavedPrompt[]>;
};

/** What the palette has to ask for each time it opens. */
export function createPaletteLists(sources: PaletteSources) {
  const threads = shallowRef<readonly ThreadSummary[]>([]);
  const savedPrompts = shallowRef<readonly SavedPrompt[]>([]);
  const loading = ref(false);
  const failed = ref(false);
  let loads = 0;

  async function load(): Promise<void> {
    const current = ++loads;
    loading.value = true;
    failed.value = false;
    const [threadList, promptList] = await Promise.allSettled([sources.threads(), sources.savedPrompts()]);
    // A load that was overtaken stops here, whatever it brought, so it neither overwrites newer
    // lists nor ends the loading state of the newest load.
    if (current !== loads) return;
    if (threadList.status === "fulfilled") threads.value = threadList.value;
    else failed.value = true;
    if (promptList.status === "fulfilled") savedPrompts.value = promptList.value;
    loading.value = false;
  }

  return { threads, savedPrompts, loading, failed, load };
}
