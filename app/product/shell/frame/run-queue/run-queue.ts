import { useTimeoutFn } from "@vueuse/core";
import { type InjectionKey, onScopeDispose, ref, shallowRef } from "vue";
import type { RunQueueStatus } from "#ipc/run-queue.ts";
import type { ActivityTick } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";

export type RunQueueService = {
  status(): Promise<RunQueueStatus>;
  /** Cancels the waiting run, or fails with a sentence for the person. */
  cancel(runId: string): Promise<void>;
};

export const runQueueKey: InjectionKey<RunQueueService> = Symbol("tarn-local.run-queue");

export function createRunQueue(bridge: Pick<WindowBridge, "invoke">): RunQueueService {
  return {
    status: () => callOperation(bridge, "runQueue.status"),
    async cancel(runId) {
      const { ok } = await callOperation(bridge, "runs.cancel", { runId });
      if (!ok) throw new Error("Could not cancel this run.");
    },
  };
}

/** A run gives its place back just after the news of its end, and one change seldom comes alone. */
const SETTLE_MS = 250;
const RETRY_MS = 1_000;

/** Follows the queue until the calling scope ends. It changes with the threads of its runs. */
export function useRunQueue(
  queue: RunQueueService,
  { changes }: { changes(listener: (tick: ActivityTick) => void): () => void },
) {
  const status = shallowRef<RunQueueStatus | null>(null);
  /** The runs that are being cancelled. */
  const cancelling = ref(new Set<string>());
  const cancelError = ref("");
  let asked = 0;
  let answered = 0;
  let ended = false;
  onScopeDispose(() => {
    ended = true;
  });
  const { start: retryLater, stop: forgetRetry } = useTimeoutFn(read, RETRY_MS, { immediate: false });

  /** A question without an answer leaves the last answer standing, and so does one that was overtaken. */
  async function read(): Promise<void> {
    if (ended) return;
    forgetRetry();
    const question = ++asked;
    const answer = await queue.status().catch(() => null);
    if (ended || question < answered) return;
    if (!answer) return retryLater();
    answered = question;
    status.value = answer;
  }
  void read();
  const { start: readSoon, isPending } = useTimeoutFn(read, SETTLE_MS, { immediate: false });
  onScopeDispose(changes(({ kind }) => kind === "change" && !isPending.value && readSoon()));

  async function cancel(runId: string): Promise<void> {
    cancelling.value.add(runId);
    cancelError.value = "";
    try {
      await queue.cancel(runId);
      await read();
    } catch (error) {
      cancelError.value = failureMessage(error, "Could not cancel this run.");
    } finally {
      cancelling.value.delete(runId);
    }
  }

  return { status, cancelling, cancelError, cancel };
}
