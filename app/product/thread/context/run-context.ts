import { ref, shallowReadonly, shallowRef } from "vue";
import type { RunContextView } from "#shared/product/run-context.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";

type RunContextService = { load(threadId: string): Promise<RunContextView> };

/** What was shown last of each thread, for the life of the window. */
const seen = new Map<string, RunContextView>();

/** What the thread's latest run was handed: first as it was seen last, then as it is. */
export function useRunContext(threadId: string, service: RunContextService | undefined) {
  const view = shallowRef(seen.get(threadId) ?? null);
  const loading = ref(false);
  const error = ref<string | null>(null);
  let newest = 0;

  async function load(): Promise<void> {
    if (!service) return;
    const current = ++newest;
    loading.value = true;
    error.value = null;
    try {
      const loaded = await service.load(threadId);
      if (current !== newest) return;
      seen.set(threadId, loaded);
      view.value = loaded;
    } catch (reason) {
      if (current === newest) error.value = failureMessage(reason, "Could not load the context.");
    } finally {
      if (current === newest) loading.value = false;
    }
  }
  void load();

  return { view: shallowReadonly(view), loading, error, load };
}
