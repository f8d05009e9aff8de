import { computed, readonly, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";

type DismissalOptions = {
  service: { dismiss(threadId: string, runId: string): Promise<void> } | undefined;
  threadId: string;
  /** The run whose answer asks for something. */
  runId(): string | null;
  hasAttention(): boolean;
  /** Reads again what shows the thread's status. */
  refresh(): Promise<unknown>;
};

/** Lets the person say that an answer asks nothing of them any more. */
export function useAttentionDismissal({ service, threadId, runId, hasAttention, refresh }: DismissalOptions) {
  const busy = ref(false);
  const dismissedRunId = ref<string | null>(null);
  const cleared = computed(() => dismissedRunId.value !== null && dismissedRunId.value === runId());
  const canClear = computed(() => service !== undefined && hasAttention() && !cleared.value);

  return {
    canClear,
    busy: readonly(busy),
    cleared,
    async clear(): Promise<void> {
      const id = runId();
      if (busy.value || !id || !canClear.value) return;
      busy.value = true;
      try {
        await service!.dismiss(threadId, id);
        dismissedRunId.value = id;
        await refresh();
      } catch (error) {
        toast.error(failureMessage(error, "Could not clear the status. Try again."));
      } finally {
        busy.value = false;
      }
    },
  };
}
