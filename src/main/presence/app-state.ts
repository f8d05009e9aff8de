import type { LocalThreadSummary } from "#ipc/threads.ts";

/** What the Dock tells of the person's threads. */
export type AppState = {
  /** Threads that wait for the person. */
  waitingCount: number;
  /** The three threads that moved last. */
  recentThreads: { id: string; title: string }[];
  /** Threads whose run stands still until the person answers. */
  parkedIds: string[];
};

/** Reads the threads in the order in which the controller lists them: the one that moved last comes first. */
export function deriveAppState(threads: readonly LocalThreadSummary[]): AppState {
  const shown = threads.filter(({ archivedAt }) => !archivedAt);
  const parked = shown.filter(({ latestRun }) => latestRun?.pendingAsk);
  const finished = shown.filter(
    ({ latestRun }) => latestRun && !latestRun.pendingAsk && latestRun.status === "done" && latestRun.attention,
  );
  return {
    waitingCount: parked.length + finished.length,
    recentThreads: shown.slice(0, 3).map(({ id, title }) => ({ id, title })),
    parkedIds: parked.map(({ id }) => id),
  };
}
