import { needsOwnTurn } from "#lib/agent-runs/own-turn-commands.ts";
import { isPicture } from "#shared/product/is-picture.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_FREE } from "./prompt-queue.ts";
import type { Run } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import { IS_ABSORBED, IS_ENDED } from "./run-kinds.ts";
import { runExists, selectRuns } from "./run-rows.ts";

/** Within how many events after a run took a prompt its delivery is expected. */
const DELIVERY_EVENTS = 500;

/** A prompt, and the run that took it into its turn. */
type TakenPrompt = { promptId: string; takenAt: string; runId: string; threadId: string; lastSeq: number };

/** Who is told when a prompt that a run had taken waits again. The function must not throw. */
export type RequeuedListener = { onRequeued(runId: string): void };

type CurrentWorkOptions = { database: Database; finder: RunFinder; listeners: RequeuedListener };

/** The waiting prompts that a working run takes into its turn, and their way back when its model never saw them. */
export class CurrentWork {
  readonly #options: CurrentWorkOptions;
  readonly #sqlite: Connection;

  constructor(options: CurrentWorkOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /**
   * The prompt that a working run may take into its turn. Only the oldest of the lane is ever offered; while that one
   * can't be taken, it waits for a turn of its own and the others behind it wait too. Commands always have such a turn,
   * so they hold nobody up.
   */
  currentWorkHead(
    absorbingRunId: string,
    supportsImages: boolean,
  ): { runId: string; prompt: string; hasAttachments: boolean } | null {
    const absorbing = this.#options.finder.find(absorbingRunId);
    if (absorbing?.status !== "running" || absorbing.parentRunId || absorbing.botSlug) return null;
    const [head] = this.#lane(absorbing.threadId);
    if (!head || !this.#isFree(head)) return null;
    const mediaTypes = this.#mediaTypesToTake(head, supportsImages);
    return mediaTypes && { runId: head.id, prompt: head.intent.prompt, hasAttachments: mediaTypes.length > 0 };
  }

  /**
   * Which of the waiting prompts keeps this one from being taken: one before it, or it itself; null when none does.
   * Whoever asks for a prompt that is held lets go of it.
   */
  obstacleToTaking({ id, threadId }: Run, supportsImages: boolean): string | null {
    const lane = this.#lane(threadId);
    const place = lane.findIndex((prompt) => prompt.id === id);
    if (place < 0) return id;
    const isTaken = (prompt: Run) =>
      (prompt.id === id || this.#isFree(prompt)) && this.#mediaTypesToTake(prompt, supportsImages) !== null;
    return lane.slice(0, place + 1).find((prompt) => !isTaken(prompt))?.id ?? null;
  }

  /** The prompts that runs at work may take, oldest first. */
  #lane(threadId: string): Run[] {
    return selectRuns(
      this.#sqlite,
      "thread_id = ? AND status = 'queued' AND parent_run_id IS NULL AND queue_intent = 'current_work'",
      threadId,
    ).filter(({ intent }) => !needsOwnTurn(intent.prompt));
  }

  #isFree({ id }: Run): boolean {
    return runExists(this.#sqlite, `id = ? AND ${IS_FREE}`, id, new Date().toISOString());
  }

  /** The kinds of the prompt's files; null when the prompt has to have a turn of its own. */
  #mediaTypesToTake({ id, intent }: Run, supportsImages: boolean): string[] | null {
    // Blank prompts say nothing to a run at work. One that may open a preview needs to say so itself; for all others the
    // run has a way to the page of its own.
    if (!intent.prompt.trim() || intent.previewContext?.openOnCommand) return null;
    const mediaTypes = this.#sqlite
      .prepare("SELECT media_type AS mediaType FROM run_attachments WHERE run_id = ?")
      .all(id)
      .map(({ mediaType }) => mediaType as string);
    return mediaTypes.every((type) => supportsImages && isPicture(type)) ? mediaTypes : null;
  }

  /** Gives the prompt to the working run, unless it is no longer the one to take. */
  claimCurrentWork(absorbingRunId: string, runId: string, supportsImages: boolean): boolean {
    return this.#options.database.transaction(() => {
      if (this.currentWorkHead(absorbingRunId, supportsImages)?.runId !== runId) return false;
      const { changes } = this.#sqlite
        .prepare(
          `UPDATE runs SET status = 'done', parent_run_id = ?, ended_at = ?, queue_hold_token = NULL,
             queue_hold_until = NULL WHERE id = ? AND status = 'queued'`,
        )
        .run(absorbingRunId, new Date().toISOString(), runId);
      return changes === 1;
    });
  }

  /** Puts the prompts that an ended run had taken, but that its model never saw, back into the queue. Gives their ids. */
  restoreUndeliveredPrompts(absorbingRunId: string): string[] {
    const restored = this.#sqlite
      .prepare(
        `UPDATE runs SET status = 'queued', parent_run_id = NULL, ended_at = NULL
         WHERE parent_run_id = :runId AND ${IS_ABSORBED} AND id NOT IN (
           SELECT json_extract(event_json, '$.data.runId') FROM run_events
           WHERE run_id = :runId AND json_extract(event_json, '$.kind') = 'prompt.injected'
         ) RETURNING id`,
      )
      .all({ runId: absorbingRunId })
      .map(({ id }) => id as string);
    for (const id of restored) this.#options.listeners.onRequeued(id);
    return restored;
  }

  /** Does the same, when the controller starts, for every run that ended before it could. Gives the threads. */
  restoreStrandedPrompts(): string[] {
    const taken = this.#sqlite
      .prepare(
        `SELECT promptId, takenAt, id AS runId, thread_id AS threadId, next_seq AS lastSeq
         FROM (SELECT id AS promptId, ended_at AS takenAt, parent_run_id AS takenBy FROM runs WHERE ${IS_ABSORBED})
         JOIN runs ON id = takenBy WHERE ${IS_ENDED}`,
      )
      .all() as TakenPrompt[];
    const changed = taken
      .filter(this.#notSoonDelivered())
      .filter(({ runId }) => this.restoreUndeliveredPrompts(runId).length > 0);
    return [...new Set(changed.map(({ threadId }) => threadId))];
  }

  /**
   * Tells the few prompts that were not delivered soon after they were taken. Searching all events of every run that
   * ever took a prompt instead would make each start of the controller slower than the one before.
   */
  #notSoonDelivered(): (prompt: TakenPrompt) => boolean {
    const storedAt = this.#sqlite.prepare("SELECT ts FROM run_events WHERE run_id = ? AND seq = ?");
    const delivery = this.#sqlite.prepare(
      `SELECT 1 FROM run_events WHERE run_id = ? AND seq BETWEEN ? AND ?
         AND json_extract(event_json, '$.kind') = 'prompt.injected' AND json_extract(event_json, '$.data.runId') = ?`,
    );
    return ({ promptId, takenAt, runId, lastSeq }) => {
      const since = Date.parse(takenAt);
      let first = 1;
      for (let last = lastSeq; first < last; ) {
        const middle = Math.floor((first + last) / 2);
        if (Number(storedAt.get(runId, middle)?.["ts"]) < since) first = middle + 1;
        else last = middle;
      }
      return delivery.get(runId, first, first + DELIVERY_EVENTS, promptId) === undefined;
    };
  }
}
