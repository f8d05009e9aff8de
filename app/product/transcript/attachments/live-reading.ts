import { watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { isAtWork } from "#shared/product/run-status.ts";
import { sleep } from "#shared/waiting.ts";

type RunStatus = ConversationRun["status"];

const PERIOD_MS = 5_000;
/** After a run's end, its last captures may still be on their way to the store. */
export const SETTLE_MS = 2_000;

/** Reads again and again for as long as one of the runs is at work. */
export function useLiveReading(
  statuses: () => readonly RunStatus[],
  read: (signal: AbortSignal) => Promise<unknown>,
): void {
  watch(
    () => statuses().join(),
    async (_statuses, _before, onCleanup) => {
      const life = new AbortController();
      onCleanup(() => life.abort());
      while (statuses().some(isAtWork)) {
        await sleep(PERIOD_MS, life.signal);
        if (life.signal.aborted) return;
        await read(life.signal);
      }
    },
    { immediate: true },
  );
}
