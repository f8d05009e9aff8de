/*
 * Combines a thread's loaded runs, its live transcript state and the board view into one reactive
 * answer to what the thread is doing now. Loaded data can lag, so the board fills in an attention
 * need and the transcript corrects a run's status once no turn is active. Those derived values
 * meet in the header status, while error, pull request link, dismissal and announcements are
 * returned beside it. Everything hangs on the latest run's id, so a new turn shifts them together.
 */
import { computed } from "vue";
import { isAtWork } from "#shared/product/run-status.ts";
import { keepSame } from "../shell/base/keep-same.ts";
import { useShellLayout } from "../shell/base/shell-layout.ts";
import { useAppService } from "../shell/services/host/app-service.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";
import { wasCancelled } from "../transcript/was-cancelled.ts";
import { awaitedBackgroundWorkers } from "../transcript/workers/background-wait.ts";
import type { WorkersDock } from "../workers/workers-dock.ts";
import type { OpenThread } from "./open-thread.ts";
import { useAttentionDismissal } from "./status/attention-dismissal.ts";
import { type HeaderFacts, type HeaderStatus, headerStatus } from "./status/header-status.ts";
import { useRunAnnouncements } from "./status/run-announcements.ts";
import { stillHolds, useThreadBoardView } from "./status/thread-board-view.ts";
import type { ThreadWork } from "./thread-work.ts";

type StandingOptions = {
  threadId: string;
  open: OpenThread;
  work: ThreadWork;
  workers: WorkersDock;
  /** The thread has changed or committed files. */
  hasChanges(): boolean;
};

/** What the thread is doing, for its header and for those who listen. */
export function useThreadStanding({ threadId, open, work, workers, hasChanges }: StandingOptions) {
  const { latestRun, latestRunId, streamingRunIds, activeRunId, stateFor, thread, queuedRuns } = open;
  const layout = useShellLayout();
  const latestState = computed(() => (latestRunId.value === null ? undefined : stateFor(latestRunId.value)));
  // Counts runs under a turn too, not just turns. When a turn has ended but one run below it still
  // works, the size is 1 while activeRunId is null, and the status gets finishing as true.
  const isWorking = computed(() => streamingRunIds.value.size > 0);
  const isQueued = computed(() => queuedRuns.value.length > 0);

  const board = useThreadBoardView({
    threadId,
    directory: useProductServices().threads,
    sidebarThreads: layout.sidebarThreads,
    sidebarThreadsSettled: layout.sidebarThreadsSettled,
    version: () => thread.conversation.value?.thread.updatedAt.getTime() ?? null,
  });
  // Reads dismissal, which is declared further down. That works because a computed getter runs
  // only when first read, so nothing may read this or need before dismissal exists.
  const currentBoard = computed(() => {
    const view = board.value;
    if (!view || dismissal.cleared.value) return null;
    const live = { latestRunId: latestRunId.value, isWorking: isWorking.value, hasChanges: hasChanges() };
    return stillHolds(view, live) ? view : null;
  });

  /** What the latest answer asks of the person. The list of threads may know before the thread is loaded again. */
  const need = computed(() => {
    if (latestRun.value?.status !== "done" || dismissal.cleared.value) return null;
    const known = latestRun.value.responseAttentionNeed;
    // Whether the result holds is seen once nothing follows it.
    const isEarly = known === "review" && currentBoard.value?.goesOn;
    // An early "review" is dropped in favour of the board's own need, or null if it has none. Any
    // other known need wins over the board.
    return (isEarly ? null : known) ?? currentBoard.value?.responseAttentionNeed ?? null;
  });
  const dismissal = useAttentionDismissal({
    service: useAppService("threads.dismissAttention"),
    threadId,
    runId: () => latestRunId.value,
    hasAttention: () => need.value !== null,
    // With allSettled, one refresh that rejects neither rejects the whole nor hides the other's
    // result.
    refresh: () => Promise.allSettled([thread.refresh(), layout.refreshSidebarThreads()]),
  });

  const runStatus = computed((): HeaderFacts["runStatus"] => {
    // A pending question outranks a pending permission, and both outrank the run's own status.
    if (work.latestPendingQuestion.value) return "awaiting-question";
    if (work.latestPendingPermission.value) return "awaiting-permission";
    const status = latestRun.value?.status;
    if (!status || status === "merged") return null;
    if (!isAtWork(status) || activeRunId.value !== null) return status;
    // The transcript knows of a run's end before the thread is loaded again.
    return wasCancelled(latestState.value) ? "cancelled" : (latestState.value?.status ?? status);
  });
  const waitingOnAgents = computed(() => {
    const latest = workers.latest.value;
    // Workers of a run other than the active turn count as 0, so an ended turn leaves no stale
    // wait in the header.
    if (!latest || latest.runId !== activeRunId.value) return 0;
    return awaitedBackgroundWorkers(latest.state, latest.workers).length;
  });

  return {
    status: computed((before?: HeaderStatus | null) => {
      const now = headerStatus({
        runStatus: runStatus.value,
        board: currentBoard.value,
        cancelling: work.cancelling.value,
        waitingOnAgents: waitingOnAgents.value,
        finishing: isWorking.value && activeRunId.value === null,
        leadReadsNow: true,
        working: isWorking.value,
        responseAttentionNeed: need.value,
        queued: isQueued.value,
      });
      // Vue passes in the previous value as before, letting keepSame compare the two; a null
      // status skips it.
      return now && keepSame(before, now);
    }),
    /** What went wrong. That a person stopped the run did not. */
    error: computed(() => {
      const { status, errorMessage } = latestRun.value ?? {};
      if (status === "cancelled" || latestState.value?.status === "cancelled") return null;
      // A failed run without a message still yields an object with an empty message, so readers
      // can tell it from no error.
      return latestState.value?.error ?? (status === "error" ? { message: errorMessage ?? "" } : null);
    }),
    /** The thread's pull request. */
    prUrl: computed(() => board.value?.prUrl ?? null),
    dismissal,
    announcements: useRunAnnouncements(latestState, {
      preparing: open.start.startingNewThread,
      queued: isQueued,
    }),
  };
}
