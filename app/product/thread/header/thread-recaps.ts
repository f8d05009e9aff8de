/*
 * Fetches a thread's recaps on demand through a host capability and shows the outcome as three
 * refs: the list, a loading flag and a failure flag. Each load takes the next number, and only the
 * holder of the newest may write its outcome, so an older answer that arrives late changes
 * nothing.
 */
import { ref, shallowRef } from "vue";
import type { ThreadRecap } from "#ipc/threads.ts";
import { dateTimeText } from "../../shell/base/moment-texts.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";

/** The checkpoints that the thread's main runs left, the newest first. Nothing is loaded until someone asks. */
export function useThreadRecaps(threadId: string) {
  const history = useProductServices().capabilities.use("thread.recapHistory", { kind: "thread", threadId });
  const recaps = shallowRef<readonly ThreadRecap[] | null>(null);
  const loading = ref(false);
  const failed = ref(false);
  let newest = 0;

  return {
    supported: history.supported,
    /** Null until they have been loaded. */
    recaps,
    loading,
    failed,
    async load(): Promise<void> {
      if (!history.supported) return;
      const current = ++newest;
      loading.value = true;
      failed.value = false;
      try {
        const loaded = await history.service.list(threadId);
        if (current === newest) recaps.value = loaded;
      } catch {
        // The list from an earlier load stays, so a failed reload can stand beside recaps that are
        // still shown.
        if (current === newest) failed.value = true;
      } finally {
        if (current === newest) loading.value = false;
      }
    },
  };
}

export const recapTime = ({ createdAt }: ThreadRecap): string => dateTimeText(createdAt);
