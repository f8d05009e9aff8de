import type { WindowBridge } from "#ipc/window-bridge.ts";
import { isLive } from "#shared/product/run-status.ts";
import { callOperation } from "../../base/call-operation.ts";

type ArchiveOptions = {
  /** The person agreed that live runs are stopped. */
  confirmRunCancellation?: boolean | undefined;
};
type ArchiveManyOptions = ArchiveOptions & {
  /** Hears of each thread that went, also when a later one fails. */
  onArchived?: (threadId: string) => void;
};

const NO_PULL_REQUESTS = { openPullRequestCount: 0, closedPullRequestCount: 0 };

export type ArchiveService = ReturnType<typeof createArchiveService>;

/** Archives threads, and asks first when that would stop a run. */
export function createArchiveService(bridge: WindowBridge) {
  const get = (threadId: string) => callOperation(bridge, "threads.get", { threadId });
  const setArchived = (threadId: string, value: boolean) =>
    callOperation(bridge, "threads.setArchived", { threadId, value });

  async function countLiveRuns(threadIds: readonly string[]): Promise<number> {
    const threads = await Promise.all(threadIds.map(get));
    return threads.reduce((count, thread) => {
      const latest = thread?.latestRun;
      return count + (thread?.liveRunCount ?? (latest && isLive(latest.status) ? 1 : 0));
    }, 0);
  }

  return {
    async archive(threadId: string, { confirmRunCancellation = false }: ArchiveOptions = {}) {
      const liveRunCount = await countLiveRuns([threadId]);
      const counts = { liveRunCount, ...NO_PULL_REQUESTS };
      if (liveRunCount > 0 && !confirmRunCancellation) {
        return { archivedAt: null, requiresConfirmation: true, ...counts };
      }
      await setArchived(threadId, true);
      // The thread is archived now, whether or not it can be read again.
      const archivedAt = (await get(threadId).catch(() => null))?.archivedAt;
      return { archivedAt: archivedAt ? new Date(archivedAt) : new Date(), requiresConfirmation: false, ...counts };
    },
    async unarchive(threadId: string): Promise<void> {
      await setArchived(threadId, false);
    },

    /** Archives one thread after another. A failure ends it; what was archived before stays so. */
    async archiveMany(
      threadIds: readonly string[],
      { confirmRunCancellation = false, onArchived }: ArchiveManyOptions = {},
    ) {
      const liveRunCount = await countLiveRuns(threadIds);
      const counts = { liveRunCount, ...NO_PULL_REQUESTS };
      if (liveRunCount > 0 && !confirmRunCancellation) {
        return { archivedIds: [], requiresConfirmation: true, ...counts };
      }
      for (const threadId of threadIds) {
        await setArchived(threadId, true);
        onArchived?.(threadId);
      }
      return { archivedIds: [...threadIds], requiresConfirmation: false, ...counts };
    },
    async unarchiveMany(threadIds: readonly string[]): Promise<void> {
      for (const threadId of threadIds) await setArchived(threadId, false);
    },
  };
}
