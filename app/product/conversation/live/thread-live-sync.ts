import { computed, onScopeDispose, type Ref, shallowReactive, watch } from "vue";
import type { ActivityTick } from "#ipc/streams.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { isLive } from "#shared/product/run-status.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";
import { LiveReader } from "./live-reader.ts";
import { type SyncReason, startSyncTriggers } from "./sync-triggers.ts";

type ThreadLiveSyncOptions = {
  conversation: { threadId: string; feed: Pick<ConversationClient["feed"], "activity"> };
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  latestRunId: Readonly<Ref<string | null>>;
  /** The runs that work now. */
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  visible: Readonly<Ref<boolean>>;
  /** False while the page shows a thread that does not exist yet. */
  hasThread: Readonly<Ref<boolean>>;

  refreshThread(): Promise<unknown>;
  refreshPlans?(): Promise<unknown>;
  refreshRestoreHistory?(): Promise<unknown>;
  /** Reads everything again that may have changed while the page heard of nothing. */
  refreshThreadData(): Promise<unknown>;
  refreshAfterRun?(run: { parentRunId: string | null }): Promise<unknown>;
  reconnectChatStreams(options: { activeOnly: boolean }): void;
  onChangeTick?(threadId: string, tick: ActivityTick): void;
};

/** What a run leaves behind is finished in the seconds after its end. */
const AFTER_RUN_MS = [0, 2_000, 8_000];
const CHANGE_MS = 2_000;

/** Keeps an open thread's page current: after runs, when the person comes back, and when something else changed it. */
export function useThreadLiveSync(options: ThreadLiveSyncOptions) {
  const { conversation, runs, latestRunId, streamingRunIds, visible, hasThread, refreshThread } = options;
  const { threadId } = conversation;

  const afterRun = new Set<ReturnType<typeof setTimeout>>();
  onScopeDispose(() => {
    for (const timer of afterRun) clearTimeout(timer);
  });
  watch([latestRunId, streamingRunIds], ([latest, streaming], [, before]) => {
    const hasEnded = latest !== null && before.has(latest) && !streaming.has(latest);
    for (const delay of hasEnded ? AFTER_RUN_MS : []) {
      const timer = setTimeout(() => {
        afterRun.delete(timer);
        quietly(refreshThread());
      }, delay);
      afterRun.add(timer);
    }
  });
  watch(
    () => streamingRunIds.value.size > 0,
    (isStreaming) => {
      if (isStreaming) return;
      quietly(refreshThread());
      quietly(options.refreshRestoreHistory?.());
      quietly(options.refreshPlans?.());
      quietly(options.refreshAfterRun?.({ parentRunId: latestRunId.value }));
    },
  );

  /** What keeps runs from going on that count as working, or that wait, by their ids. */
  const standstills = shallowReactive(new Map<string, string>());
  function showStandstill({ holds, label, runId }: ActivityTick): void {
    if (!runId) return;
    if (holds && label) standstills.set(runId, label);
    else standstills.delete(runId);
  }

  let pendingChange: ReturnType<typeof setTimeout> | undefined;
  const activity = new LiveReader<ActivityTick>({
    open: (signal) => conversation.feed.activity(signal),
    onItem(tick) {
      if (tick.kind === "activity") return showStandstill(tick);
      options.onChangeTick?.(threadId, tick);
      pendingChange ??= setTimeout(() => {
        pendingChange = undefined;
        quietly(refreshThread());
        quietly(options.refreshPlans?.());
        quietly(options.refreshRestoreHistory?.());
      }, CHANGE_MS);
    },
    onReopen() {
      standstills.clear();
      quietly(options.refreshThreadData());
    },
  });
  const stopActivity = () => {
    activity.stop();
    standstills.clear();
    clearTimeout(pendingChange);
    pendingChange = undefined;
  };
  const isFollowed = computed(() => visible.value && hasThread.value);
  watch(isFollowed, (follow) => (follow ? activity.start() : stopActivity()), { immediate: true });
  onScopeDispose(stopActivity);

  async function sync(reason: SyncReason): Promise<void> {
    if (!hasThread.value || (reason === "interval" && !runs.value.some(({ status }) => isLive(status)))) return;
    await Promise.all([refreshThread(), options.refreshPlans?.()]);
    // The person may have gone elsewhere meanwhile.
    if (!isFollowed.value) return;
    options.reconnectChatStreams({ activeOnly: true });
    if (reason === "resume") activity.restart();
  }
  // A pane that comes back is to its page what a window that comes back is to the document.
  const page = new EventTarget();
  watch(visible, () => page.dispatchEvent(new Event("visibilitychange")));
  onScopeDispose(startSyncTriggers({ sync, isVisible: () => visible.value, document: page, window }));
  return { standstills };
}

/** The page goes on with what it has; whether that is out of date is told by what holds it. */
function quietly(refresh: Promise<unknown> | undefined): void {
  refresh?.catch(() => {});
}
