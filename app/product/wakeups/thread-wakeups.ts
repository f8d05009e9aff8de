import { useIntervalFn, useNow } from "@vueuse/core";
import { computed, type InjectionKey, onScopeDispose, ref, shallowRef, watch } from "vue";
import type { WakeupView } from "#ipc/wakeups.ts";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import { wakeupIndicator, wakeupRows } from "./wakeup-texts.ts";

type WakeupsService = {
  history: boolean;
  list(threadId: string, options: { signal: AbortSignal }): Promise<WakeupView[]>;
  cancel(id: string): Promise<boolean>;
};

type ThreadWakeupsOptions = {
  service: WakeupsService | undefined;
  threadId: string;
  /** Each change of it asks for the list again. */
  version(): unknown;
  /** False while there is no thread that could have wake-ups. */
  enabled(): boolean;
};

const MIN_WAIT = 5_000;
/** A browser's timer of more than 24 days ends at once. */
const MAX_WAIT = 24 * 60 * 60_000;
/** What is due is gone soon after its time. */
const GRACE = 2_000;
const TICK = 5_000;

export type ThreadWakeups = ReturnType<typeof useThreadWakeups>;
export const wakeupsDockKey: InjectionKey<ThreadWakeups> = Symbol("tarn.thread-wakeups");

/** When the agents of a thread go on by themselves, and the person's way to stop that. */
export function useThreadWakeups({ service, threadId, version, enabled }: ThreadWakeupsOptions) {
  const pending = shallowRef<readonly WakeupView[]>([]);
  const historyOpen = ref(false);
  const loadingHistory = ref(false);
  const cancelling = ref<string | null>(null);
  const now = useNow({ scheduler: (tick) => useIntervalFn(tick, TICK) });
  let asking = new AbortController();
  let again: ReturnType<typeof setTimeout> | undefined;

  async function refresh(): Promise<void> {
    if (!service || !enabled()) return;
    asking.abort();
    const current = new AbortController();
    asking = current;
    try {
      const wakeups = await service.list(threadId, { signal: current.signal });
      if (current.signal.aborted) return;
      pending.value = wakeups;
      lookAgainWhenDue(wakeups);
    } catch {
      // What was due must not stay because of one failure.
      if (!current.signal.aborted) lookAgainWhenDue(pending.value);
    }
  }

  function lookAgainWhenDue(wakeups: readonly WakeupView[]): void {
    clearTimeout(again);
    const times = wakeups.flatMap(({ nextRunAt }) => (nextRunAt ? [Date.parse(nextRunAt)] : []));
    if (times.length === 0) return;
    const wait = Math.min(...times) - Date.now() + GRACE;
    again = setTimeout(refresh, Math.min(MAX_WAIT, Math.max(MIN_WAIT, wait)));
  }

  watch([version, enabled], refresh, { immediate: true });
  onScopeDispose(() => {
    asking.abort();
    clearTimeout(again);
  });

  return {
    supported: service !== undefined,
    /** Whether those that are over are listed as well. */
    historySupported: service?.history ?? false,
    pending,
    indicator: computed(() => wakeupIndicator(pending.value, now.value.getTime())),
    rows: computed(() => wakeupRows(pending.value, now.value.getTime())),
    historyOpen,
    loadingHistory,
    cancelling,
    refresh,
    async openHistory(): Promise<void> {
      historyOpen.value = true;
      loadingHistory.value = true;
      await refresh();
      loadingHistory.value = false;
    },
    async cancel(id: string): Promise<void> {
      if (!service || cancelling.value !== null) return;
      cancelling.value = id;
      try {
        if (!(await service.cancel(id))) toast.info("It already ran or ended.");
        await refresh();
      } catch (error) {
        toast.error(failureMessage(error, "Could not cancel it."));
      } finally {
        cancelling.value = null;
      }
    },
  };
}
