import type { Database } from "../database.ts";
import type { Thread } from "./thread.ts";
import { findThread } from "./thread.ts";
import type { ThreadRow, ThreadSources } from "./thread-rows.ts";
import { selectThreadRows } from "./thread-rows.ts";

/** Finds threads, as they are and as lists show them. */
export class ThreadFinder {
  readonly #database: Database;
  readonly #sources: ThreadSources;

  constructor(sources: ThreadSources) {
    this.#database = sources.database;
    this.#sources = sources;
  }

  get(id: string): Thread {
    const thread = findThread(this.#database.sqlite, id);
    if (!thread) throw new Error("Thread not found.");
    return thread;
  }

  /** The thread as lists show it, also one in which a bot takes its turn. */
  row(id: string): ThreadRow {
    const [row] = selectThreadRows(this.#sources, "threads.id = ?", id);
    if (!row) throw new Error("Thread not found.");
    return row;
  }

  /** Whether nothing goes on in the thread by itself, neither now nor when its agent wakes up. */
  isAtRest(id: string): boolean {
    return this.row(id).goesOn === null;
  }

  /** The person's threads, in one project or in all, last changed first. */
  list(projectId?: string): ThreadRow[] {
    if (!projectId) return selectThreadRows(this.#sources, "agent_slug IS NULL");
    return selectThreadRows(this.#sources, "agent_slug IS NULL AND project_id = ?", projectId);
  }

  /** What started the thread, or null when it began without a run. */
  findStart(threadId: string): { requestHash: string; firstRunId: string } | null {
    const start = this.#database.sqlite
      .prepare("SELECT request_hash AS requestHash, first_run_id AS firstRunId FROM thread_starts WHERE thread_id = ?")
      .get(threadId);
    return (start as { requestHash: string; firstRunId: string } | undefined) ?? null;
  }
}
