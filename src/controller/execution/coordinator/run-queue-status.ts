import type { RunQueueStatus } from "#ipc/run-queue.ts";
import type { Database } from "../../storage/database.ts";
import type { LocalWorkQueue, WorkItem } from "./work-queue.ts";

/** The work that runs and that waits for its turn on this machine. What waits for its own thread is shown there. */
export function runQueueStatus({ sqlite }: Database, workQueue: LocalWorkQueue): RunQueueStatus {
  const { active, waiting } = workQueue.status();
  const title = sqlite.prepare("SELECT title FROM threads WHERE id = ?");
  const titled = (item: WorkItem) => ({
    ...item,
    title: (title.get(item.threadId)?.["title"] as string | undefined) || "Thread",
  });
  return { active: active.map(titled), waiting: waiting.map(titled) };
}
