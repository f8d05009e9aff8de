import { computed, onScopeDispose, ref, watch, watchEffect } from "vue";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ProductConversation } from "#shared/product/conversation.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { createFinishedRuns } from "../conversation/live/finished-runs.ts";
import type { StaleSource } from "../conversation/live/stale-data-retry.ts";
import { staleThreadData } from "../conversation/live/stale-thread-data.ts";
import { useThreadConversation } from "../conversation/live/thread-conversation.ts";
import { useThreadLiveSync } from "../conversation/live/thread-live-sync.ts";
import { createThreadStream } from "../conversation/live/thread-stream.ts";
import { useThreadVisible } from "../conversation/live/thread-visible.ts";
import { useVisibilityGrace } from "../conversation/live/visibility-grace.ts";
import { useChat } from "../conversation/store/chat.ts";
import { onControllerBack } from "../shell/base/connection/controller-connection.ts";
import { useThreadPane } from "../shell/base/pane-context.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";
import { useSubmissionRecovery } from "../shell/services/prompt-storage/submission-recovery.ts";
import { useWindowPreviews } from "../workspace/preview/host/window-previews.ts";
import { useNewThreadHost } from "./new/new-thread-host.ts";
import { useThreadRuns } from "./thread-runs.ts";
import { useTimelineWindow } from "./timeline/timeline-window.ts";

export type OpenThread = ReturnType<typeof useOpenThread>;

/** A thread as its page holds it: loaded, followed while it is on screen, and given up with the page. */
export function useOpenThread(
  threadId: string,
  scrollRunToTopInstant: (runId: string) => void,
  onTransient: (runId: string, event: TarnEvent) => void,
) {
  const { conversations, identity } = useProductServices();
  const client = conversations.open(threadId);
  onScopeDispose(() => client.dispose());
  const chat = useChat();
  const visible = useThreadVisible();
  // What a person's new threads are to start with is found once it is known whose window this is.
  const identified = ref(identity.ready.value);
  if (!identified.value) {
    const settle = () => {
      identified.value = true;
    };
    identity.refresh().then(settle, settle);
  }
  const start = useSubmissionRecovery({
    threadId: () => threadId,
    scopeKey: () => identity.scopeKey.value,
    threads: useNewThreadHost().starts,
    load: () => thread.load(),
    showConversation: (conversation: ProductConversation) => thread.show(conversation),
  });
  onControllerBack(() => void start.findLostStart());
  const thread = useThreadConversation({
    threadId,
    feed: client.feed,
    isPendingNewThread: computed(() => start.pendingNewThread.value !== null),
    onRecovered: () => readRunsAgain(),
  });
  const { conversation, refresh } = thread;
  const runs = useThreadRuns(conversation, chat);
  const timeline = useTimelineWindow({ runsAsc: runs.runsAsc, scrollRunToTopInstant });

  const preview = useWindowPreviews().of(threadId);
  watchEffect(() => {
    preview.hasAgents.value = runs.streamingRunIds.value.size > 0 || runs.queuedRuns.value.length > 0;
  });
  useThreadPane()?.keepWhile(() => preview.isNeeded);
  /** Agents ask for the preview in the events of their runs. */
  const isFollowed = computed(() => visible.value || preview.isNeeded);

  const runIds = () => runs.runs.value.map(({ id }) => id);
  function retain(): void {
    if (visible.value) chat.retainThread(threadId, runIds(), () => visible.value);
  }
  const finished = createFinishedRuns({ feed: client.feed, chat, onLoad: retain });
  const stream = createThreadStream({
    feed: client.feed,
    chat,
    runIds: () => runIds().filter((runId) => !finished.isLoading(runId)),
    onOpen(runId) {
      // It began since the thread was loaded.
      if (!runs.streamingRunIds.value.has(runId)) void refresh();
    },
    onDone: retain,
    onTransient,
  });
  onScopeDispose(() => {
    stream.disconnect();
    finished.stop();
  });

  /** Follows what works, and loads what has ended and is drawn, the newest first. */
  function readRuns({ again = false } = {}): void {
    if (!conversation.value || !isFollowed.value) return;
    stream.connect();
    const drawn = new Set(timeline.renderedParentRunIds.value);
    const ended = runs.runs.value.filter((run) => drawn.has(run.id) && hasEnded(run.status) && !stream.follows(run.id));
    finished.load(ended.map(({ id }) => id).filter((runId) => again || !finished.failed.has(runId)));
    // Others were opened by the person, such as stages.
    if (again) finished.loadMissing();
    retain();
  }
  const readRunsAgain = () => readRuns({ again: true });
  /** For those who look at the whole thread, whatever is drawn of it. */
  function loadAllTranscripts({ again = true } = {}): void {
    const ended = runs.runs.value.filter((run) => hasEnded(run.status) && !stream.follows(run.id));
    finished.load(ended.map(({ id }) => id).filter((runId) => again || !finished.failed.has(runId)));
  }
  watch([conversation, timeline.renderedParentRunIds], () => readRuns());
  useVisibilityGrace({
    visible: isFollowed,
    reopen: readRunsAgain,
    release() {
      stream.disconnect();
      finished.stop();
    },
  });

  const { standstills } = useThreadLiveSync({
    conversation: client,
    runs: runs.runs,
    latestRunId: runs.latestRunId,
    streamingRunIds: runs.streamingRunIds,
    visible,
    hasThread: thread.readable,
    refreshThread: refresh,
    // What could not be loaded while the controller was away can be by now.
    refreshThreadData: () => refresh().then(readRunsAgain),
    reconnectChatStreams: readRunsAgain,
  });

  /** While a run works, nothing new of it shows once its stream has given up. */
  const liveSource: StaleSource = {
    staleError: computed(() => (runs.activeRunId.value === null ? null : stream.failure.value)),
    lastUpdatedAt: computed(() => null),
    retrying: computed(() => false),
    retryExhausted: computed(() => true),
    retryNow: async () => stream.connect(),
  };

  return {
    ...runs,
    ...timeline,
    client,
    chat,
    thread,
    start,
    /** A thread that is not there may still have to start. */
    mayBeNew: computed(() => !identified.value || start.isPendingNewThread.value),
    /** Why runs stand still that count as working. */
    standstills,
    restreamRun: stream.restreamRun,
    loadAllTranscripts,
    staleData: staleThreadData([thread.refreshState, liveSource]),
    finished,
  };
}
