import type { RunQueueStatus } from "#ipc/run-queue.ts";
import type { Database } from "../../storage/database.ts";
import { IS_MAIN_RUN } from "../../storage/runs/run-kinds.ts";
import type { LocalWorkQueue, WorkItem } from "./work-queue.ts";

/** The work that runs and that waits for its turn on this machine, and the prompts that still wait for their thread. */
export function runQueueStatus({ sqlite }: Database, workQueue: LocalWorkQueue): RunQueueStatus {
  const { active, waiting } = workQueue.status();
  const known = new Set([...active, ...waiting].map(({ id }) => id));
  const behindOthers = sqlite
    .prepare(
      `SELECT id, thread_id AS threadId, 'Waiting for this thread' AS label FROM runs
       WHERE ${IS_MAIN_RUN} AND status IN ('queued', 'preparing') AND engine_dispatch_key IS NULL
       ORDER BY submitted_at, rowid`,
    )
    .all() as WorkItem[];
  const title = sqlite.prepare("SELECT title FROM threads WHERE id = ?");
  const titled = (item: WorkItem) => ({
    ...item,
    title: (title.get(item.threadId)?.["title"] as string | undefined) || "Thread",
  });
  return {
    active: active.map(titled),
    waiting: [...waiting, ...behindOthers.filter(({ id }) => !known.has(id))].map(titled),
  };
}
