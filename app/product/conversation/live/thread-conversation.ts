import { computed, type Ref, ref, shallowReadonly, shallowRef, watch } from "vue";
import type { ConversationLoadReply } from "#ipc/conversation.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { ProductConversation } from "#shared/product/conversation.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";
import { withKnownRuns } from "./known-runs.ts";
import { useStaleDataRetry } from "./stale-data-retry.ts";

type LoadErrorKind = Extract<ConversationLoadReply, { ok: false }>["error"]["kind"];

export class ThreadLoadError extends Error {
  override name = "ThreadLoadError";
  readonly kind: LoadErrorKind;

  constructor(kind: LoadErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

type ThreadConversationOptions = {
  threadId: string;
  feed: Pick<ConversationClient["feed"], "load">;
  /** The thread is shown before it exists. */
  isPendingNewThread?: Readonly<Ref<boolean>>;
  beforeOpen?(threadId: string): void;
  onRecovered?(): void;
};

/** The thread and its runs, as the page shows them: loaded at once, and kept while a later load fails. */
export function useThreadConversation(options: ThreadConversationOptions) {
  const { threadId, feed, isPendingNewThread = ref(false), beforeOpen, onRecovered } = options;
  const conversation = shallowRef<ProductConversation | null>(null);
  const error = shallowRef<ThreadLoadError | null>(null);
  const pending = ref(false);
  const malformed = !uuidSchema.safeParse(threadId).success;
  let loads = 0;
  /** The newest load whose answer is on screen. */
  let shown = 0;

  const refreshState = useStaleDataRetry<ProductConversation>({
    current: () => conversation.value,
    belongs: () => !isPendingNewThread.value,
    retry: () => refresh(),
    isTransient: (error) => error instanceof ThreadLoadError && error.kind === "network",
    ...(onRecovered && { onRecovered }),
  });

  async function load(): Promise<ProductConversation> {
    if (malformed) throw new ThreadLoadError("not-found", "This link does not contain a thread id.");
    const answer = await feed.load();
    if (!answer.ok) throw new ThreadLoadError(answer.error.kind, answer.error.message);
    return answer.snapshot;
  }

  function show(snapshot: ProductConversation): void {
    conversation.value = withKnownRuns(snapshot, conversation.value);
    error.value = null;
  }

  async function refresh(): Promise<void> {
    const current = ++loads;
    pending.value = !isPendingNewThread.value;
    if (isPendingNewThread.value) {
      error.value = null;
      shown = current;
      return;
    }
    try {
      const snapshot = await refreshState.run(threadId, load);
      // Whoever asked finds what they asked for, also when somebody asked again meanwhile.
      if (current < shown) return;
      shown = current;
      show(snapshot);
    } catch (reason) {
      if (current !== loads) return;
      conversation.value = null;
      error.value =
        reason instanceof ThreadLoadError
          ? reason
          : new ThreadLoadError("error", failureMessage(reason, "Could not load this thread."));
    } finally {
      if (current === loads) pending.value = false;
    }
  }

  watch(
    isPendingNewThread,
    (isPending) => {
      if (!isPending && !malformed) beforeOpen?.(threadId);
      void refresh();
    },
    { immediate: true },
  );

  return {
    conversation: shallowReadonly(conversation),
    error: shallowReadonly(error),
    pending,
    malformed,
    /** The controller can be asked for it. */
    readable: computed(() => !isPendingNewThread.value && !malformed),
    /** There is nothing at this link. */
    unavailable: computed(() => malformed || error.value?.kind === "not-found" || error.value?.kind === "forbidden"),
    refreshState,
    /** Loads the thread again. Its failure is told by `error`, or by `refreshState` while older data is shown. */
    refresh,
    load,
    show,
  };
}
