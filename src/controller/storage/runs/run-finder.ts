import { randomUUID } from "node:crypto";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Run } from "./run.ts";
import { RUN_COLUMNS, toRun } from "./run.ts";
import { IS_LIVE, IS_MAIN_RUN, IS_NO_ASIDE, RUN_ORDER } from "./run-kinds.ts";
import { rowsAsArrays, runExists, selectRunIds, selectRuns } from "./run-rows.ts";
import { latestRunFor } from "./succession.ts";

/** A run with what its record leaves out. */
export type ConversationRow = {
  run: Run;
  engineId: string | null;
  model: string | null;
  queueIntent: QueueIntent | null;
};

/** Finds runs by their id and by their thread. */
export class RunFinder {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  get(id: string): Run {
    const run = this.find(id);
    if (!run) throw new Error("Run not found.");
    return run;
  }

  find(id: string): Run | null {
    return selectRuns(this.#sqlite, "id = ?", id)[0] ?? null;
  }

  /** The run that does now what this one was for: the one that took its prompt in, or that was begun in its place. */
  latestFor(id: string): Run | null {
    return this.find(latestRunFor(this.#sqlite, id));
  }

  newId(): string {
    return randomUUID();
  }

  /** The thread's main runs in the order in which they ran. Those that wait come last. */
  listForThread(threadId: string): Run[] {
    const query = `SELECT ${RUN_COLUMNS} FROM runs WHERE thread_id = ? AND ${IS_MAIN_RUN}
      ORDER BY ${RUN_ORDER}, submitted_at, rowid`;
    return rowsAsArrays(this.#sqlite, query, threadId).map(toRun);
  }

  /** What was asked of the thread, oldest first: its main runs, and the prompts that they took in. */
  listPrompts(threadId: string): Run[] {
    return selectRuns(this.#sqlite, "thread_id = ? AND bot_slug IS NULL", threadId);
  }

  /** Every run of the thread, oldest first. */
  listAllForThread(threadId: string): Run[] {
    return selectRuns(this.#sqlite, "thread_id = ?", threadId);
  }

  /** Every run of the thread, newest first. */
  listForConversation(threadId: string): ConversationRow[] {
    return rowsAsArrays(
      this.#sqlite,
      `SELECT engine_id, model, queue_intent, ${RUN_COLUMNS} FROM runs
       WHERE thread_id = ? ORDER BY submitted_at DESC, rowid DESC`,
      threadId,
    ).map(
      ([engineId, model, queueIntent, ...run]) =>
        ({ run: toRun(run), engineId, model, queueIntent }) as ConversationRow,
    );
  }

  /** The thread's live runs of every kind, oldest first. */
  liveIds(threadId: string): string[] {
    return selectRunIds(this.#sqlite, `thread_id = ? AND ${IS_LIVE}`, threadId);
  }

  /** Whether anything but an aside is live in the thread, so that a new prompt has to queue. */
  hasActive(threadId: string): boolean {
    return runExists(this.#sqlite, `thread_id = ? AND ${IS_LIVE} AND ${IS_NO_ASIDE}`, threadId);
  }

  /** Whether a run besides the given one, asides left out, may be writing to the thread's files. */
  hasWorkingBesides(threadId: string, runId: string): boolean {
    const isWorking = "status IN ('preparing', 'running')";
    return runExists(this.#sqlite, `thread_id = ? AND id <> ? AND ${isWorking} AND ${IS_NO_ASIDE}`, threadId, runId);
  }
}
