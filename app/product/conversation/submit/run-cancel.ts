import { useEventListener } from "@vueuse/core";
import { computed, type Ref, ref, shallowReactive, watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";
import type { ChatStore } from "../store/chat.ts";

type RunCancelOptions = {
  conversation: { runs: Pick<ConversationClient["runs"], "cancel" | "availability"> };
  chat: ChatStore;
  latestRun: Readonly<Ref<ConversationRun | null>>;
  /** The runs that work now. */
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  error: Ref<Error | null>;
  /** Keys are for this page. */
  paneActive: Readonly<Ref<boolean>>;
  /** The page's own element. */
  page: Readonly<Ref<HTMLElement | null>>;
  refreshThread(): Promise<unknown>;
};

/** What has the focus and takes Escape for itself. */
const OWN_ESCAPE = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";
/** What the key closes wherever the focus is, such as a card beside selected words. */
const OPEN_LAYER = "[data-dismissable-layer]";

/** Stops runs: at once, or with Escape after a question. */
export function useRunCancel(options: RunCancelOptions) {
  const { conversation, chat, latestRun, streamingRunIds, error, paneActive, page } = options;
  const requested = shallowReactive(new Set<string>());
  const cancellingQueuedRunIds = shallowReactive(new Set<string>());

  const latestRunId = computed(() => latestRun.value?.id ?? null);
  const cancellable = computed(() => latestRunId.value !== null && streamingRunIds.value.has(latestRunId.value));
  const cancelling = computed(() => {
    const runId = latestRunId.value;
    if (!runId || !cancellable.value) return false;
    return requested.has(runId) || conversation.runs.availability.cancel(runId).value.state !== "ready";
  });
  watch(streamingRunIds, (streaming) => {
    for (const runId of requested) if (!streaming.has(runId)) requested.delete(runId);
  });

  async function cancelRun(runId = latestRunId.value): Promise<void> {
    if (!runId || !streamingRunIds.value.has(runId) || requested.has(runId)) return;
    if (conversation.runs.availability.cancel(runId).value.state !== "ready") return;
    requested.add(runId);
    error.value = null;
    try {
      const { ok } = await conversation.runs.cancel(runId);
      if (!ok) throw new Error("Could not cancel the run. It may have finished already.");
      if (chat.runs.get(runId)?.status === "awaiting-question") closeQuestion(runId);
    } catch (reason) {
      requested.delete(runId);
      error.value = reason instanceof Error ? reason : new Error("Could not cancel the run. Please try again.");
    }
  }

  /** The question goes away at once; how the run really ended follows. */
  function closeQuestion(runId: string): void {
    const usage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };
    const model = latestRun.value?.id === runId ? latestRun.value.model : "";
    chat.apply(runId, {
      kind: "done",
      data: { result: { outcome: "cancelled", usage, elapsedMs: 0, model, cost: 0 } },
    });
  }

  async function cancelQueuedRun(runId: string): Promise<void> {
    if (cancellingQueuedRunIds.has(runId)) return;
    cancellingQueuedRunIds.add(runId);
    // Whether the prompt is gone shows in the thread.
    await conversation.runs.cancel(runId).catch(() => {});
    await options.refreshThread().catch(() => {});
    cancellingQueuedRunIds.delete(runId);
  }

  const asked = ref<string | null>(null);
  /** The question about the latest run. It goes with what it asks about. */
  const confirmOpen = computed({
    get: () => paneActive.value && asked.value !== null && asked.value === latestRunId.value && cancellable.value,
    set(open) {
      asked.value = open ? latestRunId.value : null;
    },
  });
  useEventListener("keydown", (event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.repeat || event.isComposing || event.defaultPrevented) return;
    if (!paneActive.value || !cancellable.value || cancelling.value || confirmOpen.value) return;
    const target = event.target as Element;
    const isHere = target === document.body || page.value?.contains(target);
    if (isHere && !target.closest(OWN_ESCAPE) && !document.querySelector(OPEN_LAYER)) confirmOpen.value = true;
  });

  return {
    cancelRun,
    cancelling,
    cancelQueuedRun,
    cancellingQueuedRunIds: cancellingQueuedRunIds as ReadonlySet<string>,
    confirmOpen,
    async confirmCancel(): Promise<void> {
      if (!confirmOpen.value) return;
      await cancelRun();
      // The run may take a while to stop, and what hindered it stands at the composer.
      confirmOpen.value = false;
    },
  };
}
