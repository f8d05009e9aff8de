import { computed, type Ref, shallowRef, watch } from "vue";
import type { ThreadGoesOn } from "#ipc/threads.ts";
import type { BoardDerivation } from "#shared/product/board-state/derived.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { ThreadSummary } from "../../shell/base/thread-summary.ts";
import type { ThreadsService } from "../../shell/services/threads/threads-service.ts";

/** What the list of threads says of one. */
export type ThreadBoardView = BoardDerivation & {
  latestRunId: string | null;
  responseAttentionNeed: AttentionNeed | null;
  responseAttentionRunId: string | null;
  prUrl: string | null;
  goesOn: ThreadGoesOn | null;
  /** The latest run has ended, and what follows it works. */
  isFinishing: boolean;
};

/** What the thread's page knows of it, which may be newer. */
type LiveThread = { latestRunId: string | null; isWorking: boolean; hasChanges: boolean };

/** Whether what the list says of a thread still holds. */
export function stillHolds(view: ThreadBoardView, live: LiveThread): boolean {
  const { isFinishing, state, latestRunId, responseAttentionNeed } = view;
  // The list was read before the latest run, or before it ended.
  if (latestRunId !== live.latestRunId || ((state === "working") !== live.isWorking && !isFinishing)) return false;
  // No run is left that could wait for an answer or an approval.
  if (state === "waiting-on-you" && responseAttentionNeed === null) return false;
  // The list knows of no changes before they are committed.
  return state !== "conversation" || !live.hasChanges;
}

type BoardViewOptions = {
  threadId: string;
  directory: Pick<ThreadsService, "get">;
  sidebarThreads: Readonly<Ref<readonly ThreadSummary[]>>;
  sidebarThreadsSettled: Readonly<Ref<boolean>>;
  /** Changes whenever the thread has; null while it is not known. */
  version(): number | null;
};

/** How the list of threads sees this one: as the sidebar has it, or asked for where the sidebar leaves it out. */
export function useThreadBoardView({ threadId, directory, version, ...sidebar }: BoardViewOptions) {
  const listed = computed(() => sidebar.sidebarThreads.value.find(({ id }) => id === threadId) ?? null);
  const asked = shallowRef<ThreadSummary | null>(null);
  let newest = 0;

  watch(
    () => (sidebar.sidebarThreadsSettled.value && !listed.value ? version() : null),
    async (wanted) => {
      const current = ++newest;
      if (wanted === null) return;
      const thread = await directory.get(threadId).catch(() => null); // the page itself knows the most
      if (current === newest) asked.value = thread;
    },
    { immediate: true },
  );

  return computed((): ThreadBoardView | null => {
    const thread = listed.value ?? asked.value;
    if (!thread) return null;
    const { boardState: state, boardExplanation: explanation, attention, goesOn, latestRunId, latestStatus } = thread;
    const isResponse = attention?.kind === "response";
    return {
      state,
      explanation,
      latestRunId,
      responseAttentionNeed: isResponse ? (attention.need ?? "reply") : null,
      responseAttentionRunId: isResponse ? attention.runId : null,
      prUrl: thread.prUrl,
      goesOn,
      isFinishing: goesOn === "working" && hasEnded(latestStatus ?? ""),
    };
  });
}
