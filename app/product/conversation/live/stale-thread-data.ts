import { computed } from "vue";
import type { StaleSource } from "./stale-data-retry.ts";

/** What a thread's page says of all its data that is out of date. */
export function staleThreadData(sources: readonly StaleSource[]) {
  const isStale = ({ staleError }: StaleSource) => staleError.value !== null;
  const stale = computed(() => sources.filter(isStale));
  return {
    staleThreadError: computed(() => stale.value.length > 0),
    threadRetrying: computed(() => sources.some(({ retrying }) => retrying.value)),
    threadRetryGaveUp: computed(() => stale.value.every(({ retryExhausted }) => retryExhausted.value)),
    /** The age of the oldest data. */
    threadUpdatedAt: computed(() => {
      const times = stale.value.map(({ lastUpdatedAt }) => lastUpdatedAt.value).filter((time) => time !== null);
      return times.length > 0 ? Math.min(...times) : null;
    }),
    async retryStaleThreadData(): Promise<void> {
      await Promise.allSettled(stale.value.map((source) => source.retryNow()));
    },
  };
}
