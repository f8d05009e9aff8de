/*
 * Keeps the state of one log view: whose lines are shown, the lines, whether a read is running and
 * why one failed. Opening a card aborts the read before it, as do closing the view and disposing
 * of the scope, so an answer that comes late doesn't replace newer state.
 */
import { onScopeDispose, ref, shallowRef, watch } from "vue";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { EnvironmentCard } from "../../shell/services/environment/environment-cards.ts";
import type { EnvironmentHost } from "./environment-source.ts";

/** Shows what an app, a service or a setup wrote last. */
export function useEnvironmentLog(host: () => Pick<EnvironmentHost, "logs" | "openLog">) {
  const card = shallowRef<EnvironmentCard | null>(null);
  const lines = shallowRef<readonly string[]>([]);
  const loading = ref(false);
  const error = ref("");
  let reading: AbortController | undefined;
  const stop = () => reading?.abort();
  onScopeDispose(stop);
  watch(card, (shown) => !shown && stop());

  return {
    /** Whose lines are shown; null closes them. */
    card,
    lines,
    loading,
    error,
    async openEnvironmentLog(wanted: EnvironmentCard): Promise<void> {
      const { logs, openLog } = host();
      if (openLog) return openLog(wanted.key);
      stop();
      reading = new AbortController();
      const { signal } = reading;
      card.value = wanted;
      lines.value = [];
      error.value = "";
      loading.value = true;
      try {
        const read = await logs(wanted, { signal });
        // The signal belongs to this call alone, so a read that was overtaken leaves the newer
        // lines untouched even when `logs` goes on after the abort.
        if (!signal.aborted) lines.value = read;
      } catch (reason) {
        if (!signal.aborted) error.value = failureMessage(reason, "Could not read logs");
      }
      if (!signal.aborted) loading.value = false;
    },
  };
}
