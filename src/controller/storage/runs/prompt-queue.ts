import { randomUUID } from "node:crypto";
import type { RunIntent } from "#ipc/runs.ts";
import { runIntentSchema } from "#ipc/runs.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import { Refusal } from "#shared/refusal.ts";
import { canonicalJson } from "../canonical-json.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Run } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";

/** How long a hold lasts after it was taken or renewed. */
export const QUEUE_HOLD_MS = 60_000;

/** Nobody holds the run now, the time that the condition's value names. */
export const IS_FREE = "(queue_hold_until IS NULL OR queue_hold_until < ?)";

export const NOT_THERE_TO_DELETE = "This prompt is no longer available to delete.";
const STARTED_OR_HELD = "This prompt has already started or is open somewhere else.";

/** Who is told, inside its transaction, that the person changed a waiting prompt or, with null, deleted it. */
export type PromptChangeListener = {
  /** By throwing it undoes the change. */
  onQueuedPromptChanged(before: Run, prompt: string | null): void;
};

type PromptQueueOptions = { database: Database; finder: RunFinder; listeners: PromptChangeListener };

/** Declines a change of a prompt that waits no longer or that somebody else holds. */
export class QueuedPromptRefused extends Refusal {}

/**
 * The prompts that wait while another run of their thread works, as the person edits, moves and deletes them. They wait
 * in two lanes, `next_task` for a turn of their own and `current_work` for the working run, which takes them into its
 * turn.
 */
export class PromptQueue {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #finder: RunFinder;
  readonly #listeners: PromptChangeListener;

  constructor({ database, finder, listeners }: PromptQueueOptions) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#finder = finder;
    this.#listeners = listeners;
  }

  /** Keeps a waiting prompt, and with it the thread's queue, from starting while the person edits it. */
  holdQueuedPrompt(runId: string): { holdToken: string; prompt: string; queueIntent: QueueIntent } {
    const holdToken = randomUUID();
    const held = this.#sqlite
      .prepare(
        `UPDATE runs SET queue_hold_token = ?, queue_hold_until = ? WHERE id = ? AND status = 'queued' AND ${IS_FREE}
         RETURNING prompt, ifnull(queue_intent, 'next_task') AS queueIntent`,
      )
      .get(holdToken, newHoldEnd(), runId, new Date().toISOString());
    if (!held) throw new QueuedPromptRefused(STARTED_OR_HELD);
    return { holdToken, ...(held as { prompt: string; queueIntent: QueueIntent }) };
  }

  /** Holds the prompt for another minute; not ok when the token no longer holds it. */
  renewQueuedPromptHold(runId: string, holdToken: string): { ok: boolean } {
    const { changes } = this.#sqlite
      .prepare("UPDATE runs SET queue_hold_until = ? WHERE id = ? AND status = 'queued' AND queue_hold_token = ?")
      .run(newHoldEnd(), runId, holdToken);
    return { ok: changes === 1 };
  }

  /** Ends the hold and gives the thread whose queue may go on, or null when the token held nothing. */
  releaseQueuedPrompt(runId: string, holdToken: string): string | null {
    const released = this.#sqlite
      .prepare(
        `UPDATE runs SET queue_hold_token = NULL, queue_hold_until = NULL
         WHERE id = ? AND status = 'queued' AND queue_hold_token = ? RETURNING thread_id`,
      )
      .get(runId, holdToken);
    return (released?.["thread_id"] as string | undefined) ?? null;
  }

  /** Ends whatever hold is on a waiting prompt: the person wants it applied at once. */
  clearQueuedPromptHold(runId: string): void {
    this.#sqlite
      .prepare("UPDATE runs SET queue_hold_token = NULL, queue_hold_until = NULL WHERE id = ? AND status = 'queued'")
      .run(runId);
  }

  /** Saves an edited prompt, ends its hold and gives its thread. */
  updateQueuedPrompt(runId: string, holdToken: string, prompt: string): string {
    return this.#database.transaction(() => {
      const threadId = this.releaseQueuedPrompt(runId, holdToken);
      if (!threadId) throw new QueuedPromptRefused("This prompt is no longer available to edit.");
      const run = this.#finder.get(runId);
      changeIntent(this.#sqlite, run, { prompt });
      this.#listeners.onQueuedPromptChanged(run, prompt);
      return threadId;
    });
  }

  /** Moves a prompt that nobody holds to a lane, where it keeps its place by the time it was sent. Gives its thread. */
  moveQueuedPrompt(runId: string, queueIntent: QueueIntent): string {
    return this.#database.transaction(() => {
      const moved = this.#sqlite
        .prepare(
          `UPDATE runs SET queue_intent = ?
           WHERE id = ? AND status = 'queued' AND parent_run_id IS NULL AND bot_slug IS NULL AND ${IS_FREE}
           RETURNING thread_id`,
        )
        .get(queueIntent, runId, new Date().toISOString());
      if (!moved) throw new QueuedPromptRefused(STARTED_OR_HELD);
      changeIntent(this.#sqlite, this.#finder.get(runId), { queueIntent });
      return moved["thread_id"] as string;
    });
  }

  /** Deletes a held prompt with all that is stored of it. The files themselves are the caller's to remove afterwards. */
  deleteQueuedPrompt(runId: string, holdToken: string): { threadId: string; attachmentIds: string[] } {
    return this.#database.transaction(() => {
      const run = this.#finder.find(runId);
      const files = this.#sqlite.prepare("DELETE FROM run_attachments WHERE run_id = ? RETURNING id").all(runId);
      this.#sqlite.prepare("DELETE FROM run_artifacts WHERE run_id = ?").run(runId);
      const deleted = this.#sqlite
        .prepare("DELETE FROM runs WHERE id = ? AND status = 'queued' AND queue_hold_token = ?")
        .run(runId, holdToken);
      if (!run || deleted.changes === 0) throw new QueuedPromptRefused(NOT_THERE_TO_DELETE);
      this.#listeners.onQueuedPromptChanged(run, null);
      return { threadId: run.threadId, attachmentIds: files.map(({ id }) => id as string) };
    });
  }

  /** When the last live hold on one of the thread's prompts lapses, or null when none is held. */
  activeHoldUntil(threadId: string): string | null {
    const latest = this.#sqlite
      .prepare(
        `SELECT max(queue_hold_until) AS until FROM runs
         WHERE thread_id = ? AND status = 'queued' AND queue_hold_until >= ?`,
      )
      .get(threadId, new Date().toISOString());
    return latest!["until"] as string | null;
  }
}

/** Changes what a waiting run asks for. Its request hash stays, so that a retry of its submission still finds it. */
export function changeIntent(
  sqlite: Connection,
  { id, intent: current }: Run,
  change: Partial<Pick<RunIntent, "prompt" | "queueIntent">>,
): void {
  const intent = runIntentSchema.parse({ ...current, ...change });
  sqlite
    .prepare("UPDATE runs SET prompt = ?, queue_intent = ?, intent_json = ? WHERE id = ?")
    .run(intent.prompt, intent.queueIntent ?? null, canonicalJson(intent), id);
}

function newHoldEnd(): string {
  return new Date(Date.now() + QUEUE_HOLD_MS).toISOString();
}
