import { randomUUID } from "node:crypto";
import type { RunIntent } from "#ipc/runs.ts";
import { runIntentSchema } from "#ipc/runs.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import { Refusal } from "#shared/refusal.ts";
import { canonicalJson } from "../canonical-json.ts";
import type { Run } from "./run.ts";
import { IS_ABSORBED, IS_ENDED, IS_MAIN_RUN } from "./run-kinds.ts";
import type { AcceptedRun } from "./run-records.ts";
import { RunRecords } from "./run-records.ts";

/** How long a hold lasts after it was taken or renewed. */
export const QUEUE_HOLD_MS = 60_000;

/** Within how many events after a run took a prompt its delivery is expected. */
const DELIVERY_EVENTS = 500;

const IS_FREE = "(queue_hold_until IS NULL OR queue_hold_until < ?)";

const STARTED_OR_HELD = "This prompt has already started or is open somewhere else.";

/** Declines a change of a prompt that waits no longer or that somebody else holds. */
export class QueuedPromptRefused extends Refusal {}

/** What a pull request follow-up asks for, and the GitHub event behind it. */
export type GithubFollowUp = { prompt: string; githubContext: unknown };

/** A prompt, and the run that took it into its turn. */
type TakenPrompt = { promptId: string; takenAt: string; runId: string; threadId: string; lastSeq: number };

/**
 * The middle floor of `Runs`: the prompts that wait while another run of their thread works. They wait in two lanes,
 * `next_task` for a turn of their own and `current_work` for the working run, which takes them into its turn.
 */
export abstract class RunQueue extends RunRecords {
  /**
   * Called when a prompt that a run had taken waits again. It must not throw. Whoever saw the prompt's own run as ended
   * has to forget that, or the events of the turn that it now gets are refused.
   */
  onRequeued: (runId: string) => void = () => {};

  /** Keeps a waiting prompt, and with it the thread's queue, from starting while the person edits it. */
  holdQueuedPrompt(runId: string): { holdToken: string; prompt: string; queueIntent: QueueIntent } {
    const holdToken = randomUUID();
    const held = this.sqlite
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
    const { changes } = this.sqlite
      .prepare("UPDATE runs SET queue_hold_until = ? WHERE id = ? AND status = 'queued' AND queue_hold_token = ?")
      .run(newHoldEnd(), runId, holdToken);
    return { ok: changes === 1 };
  }

  /** Ends the hold and gives the thread whose queue may go on, or null when the token held nothing. */
  releaseQueuedPrompt(runId: string, holdToken: string): string | null {
    const released = this.sqlite
      .prepare(
        `UPDATE runs SET queue_hold_token = NULL, queue_hold_until = NULL
         WHERE id = ? AND status = 'queued' AND queue_hold_token = ? RETURNING thread_id`,
      )
      .get(runId, holdToken);
    return (released?.["thread_id"] as string | undefined) ?? null;
  }

  /** Ends whatever hold is on a waiting prompt: the person wants it applied at once. */
  clearQueuedPromptHold(runId: string): void {
    this.sqlite
      .prepare("UPDATE runs SET queue_hold_token = NULL, queue_hold_until = NULL WHERE id = ? AND status = 'queued'")
      .run(runId);
  }

  /** Saves an edited prompt, ends its hold and gives its thread. */
  updateQueuedPrompt(runId: string, holdToken: string, prompt: string): string {
    return this.database.transaction(() => {
      const threadId = this.releaseQueuedPrompt(runId, holdToken);
      if (!threadId) throw new QueuedPromptRefused("This prompt is no longer available to edit.");
      this.#changeIntent(runId, { prompt });
      return threadId;
    });
  }

  /** Moves a prompt that nobody holds to a lane, where it keeps its place by the time it was sent. Gives its thread. */
  moveQueuedPrompt(runId: string, queueIntent: QueueIntent): string {
    return this.database.transaction(() => {
      const moved = this.sqlite
        .prepare(
          `UPDATE runs SET queue_intent = ?
           WHERE id = ? AND status = 'queued' AND parent_run_id IS NULL AND bot_slug IS NULL AND ${IS_FREE}
           RETURNING thread_id`,
        )
        .get(queueIntent, runId, new Date().toISOString());
      if (!moved) throw new QueuedPromptRefused(STARTED_OR_HELD);
      this.#changeIntent(runId, { queueIntent });
      return moved["thread_id"] as string;
    });
  }

  /** Deletes a held prompt with the rows of its files. The files themselves are the caller's to remove afterwards. */
  deleteQueuedPrompt(runId: string, holdToken: string): { threadId: string; attachmentIds: string[] } {
    return this.database.transaction(() => {
      const files = this.sqlite.prepare("DELETE FROM run_attachments WHERE run_id = ? RETURNING id").all(runId);
      const deleted = this.sqlite
        .prepare("DELETE FROM runs WHERE id = ? AND status = 'queued' AND queue_hold_token = ? RETURNING thread_id")
        .get(runId, holdToken);
      if (!deleted) throw new QueuedPromptRefused("This prompt is no longer available to delete.");
      return { threadId: deleted["thread_id"] as string, attachmentIds: files.map(({ id }) => id as string) };
    });
  }

  /** When the last live hold on one of the thread's prompts lapses, or null when none is held. */
  activeHoldUntil(threadId: string): string | null {
    const latest = this.sqlite
      .prepare(
        `SELECT max(queue_hold_until) AS until FROM runs
         WHERE thread_id = ? AND status = 'queued' AND queue_hold_until >= ?`,
      )
      .get(threadId, new Date().toISOString());
    return latest!["until"] as string | null;
  }

  /**
   * The prompt that a working run may take into its turn. Only the oldest of the lane is ever offered; while that one
   * can't be taken, it waits for a turn of its own and the others behind it wait too.
   */
  currentWorkHead(
    absorbingRunId: string,
    supportsImages: boolean,
  ): { runId: string; prompt: string; hasAttachments: boolean } | null {
    const absorbing = this.find(absorbingRunId);
    if (absorbing?.status !== "running" || absorbing.parentRunId || absorbing.botSlug) return null;
    const [head] = this.select(
      "thread_id = ? AND status = 'queued' AND parent_run_id IS NULL AND queue_intent = 'current_work'",
      absorbing.threadId,
    );
    // Blank prompts say nothing to a run at work, and those from a live preview are bound to their own browser.
    if (!head?.intent.prompt.trim() || head.intent.previewContext) return null;
    if (!this.exists(`id = ? AND ${IS_FREE}`, head.id, new Date().toISOString())) return null;
    const mediaTypes = this.sqlite
      .prepare("SELECT media_type AS mediaType FROM run_attachments WHERE run_id = ?")
      .all(head.id)
      .map(({ mediaType }) => mediaType as string);
    if (!mediaTypes.every((type) => supportsImages && type.startsWith("image/"))) return null;
    return { runId: head.id, prompt: head.intent.prompt, hasAttachments: mediaTypes.length > 0 };
  }

  /** Gives the prompt to the working run, unless it is no longer the one to take. */
  claimCurrentWork(absorbingRunId: string, runId: string, supportsImages: boolean): boolean {
    return this.database.transaction(() => {
      if (this.currentWorkHead(absorbingRunId, supportsImages)?.runId !== runId) return false;
      const { changes } = this.sqlite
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
    const restored = this.sqlite
      .prepare(
        `UPDATE runs SET status = 'queued', parent_run_id = NULL, ended_at = NULL
         WHERE parent_run_id = :runId AND ${IS_ABSORBED} AND id NOT IN (
           SELECT json_extract(event_json, '$.data.runId') FROM run_events
           WHERE run_id = :runId AND json_extract(event_json, '$.kind') = 'prompt.injected'
         ) RETURNING id`,
      )
      .all({ runId: absorbingRunId })
      .map(({ id }) => id as string);
    for (const id of restored) this.onRequeued(id);
    return restored;
  }

  /** Does the same, when the controller starts, for every run that ended before it could. Gives the threads. */
  restoreStrandedPrompts(): string[] {
    const taken = this.sqlite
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

  /** `insert` for a prompt that the system wrote. The caller holds the transaction. */
  insertAutomation(runId: string, threadId: string, intent: RunIntent): AcceptedRun {
    const accepted = this.insert(runId, threadId, intent);
    if (accepted.replay) return accepted;
    this.sqlite.prepare("UPDATE runs SET prompt_origin = 'automation' WHERE id = ?").run(runId);
    return { run: this.get(runId), replay: false };
  }

  /** `insertAutomation` for an event of a pull request. The caller holds the transaction and gives a fresh id. */
  insertGithubFollowUp(runId: string, threadId: string, intent: RunIntent, githubContext: unknown): Run {
    this.insertAutomation(runId, threadId, intent);
    this.#saveGithubContext(runId, githubContext);
    return this.get(runId);
  }

  /**
   * Lets new pull request activity join the thread's newest follow-up that still waits, and gives that run. Null when
   * there is none or `fold` declines.
   */
  foldIntoQueuedGithubFollowUp(
    threadId: string,
    fold: (waiting: GithubFollowUp) => GithubFollowUp | null,
  ): string | null {
    return this.database.transaction(() => {
      const waiting = this.select(
        `thread_id = ? AND status = 'queued' AND ${IS_MAIN_RUN} AND prompt_origin = 'automation'
           AND github_context_json IS NOT NULL AND mode = 'implementing' AND ${IS_FREE}`,
        threadId,
        new Date().toISOString(),
      ).at(-1);
      const folded = waiting && fold({ prompt: waiting.intent.prompt, githubContext: waiting.githubContext });
      if (!folded) return null;
      this.#changeIntent(waiting.id, { prompt: folded.prompt });
      this.#saveGithubContext(waiting.id, folded.githubContext);
      return waiting.id;
    });
  }

  /**
   * Tells the few prompts that were not delivered soon after they were taken. Searching all events of every run that
   * ever took a prompt instead would make each start of the controller slower than the one before.
   */
  #notSoonDelivered(): (prompt: TakenPrompt) => boolean {
    const storedAt = this.sqlite.prepare("SELECT ts FROM run_events WHERE run_id = ? AND seq = ?");
    const delivery = this.sqlite.prepare(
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

  /** Changes what a waiting run asks for. Its request hash stays, so that a retry of its submission still finds it. */
  #changeIntent(runId: string, change: Partial<Pick<RunIntent, "prompt" | "queueIntent">>): void {
    const intent = runIntentSchema.parse({ ...this.get(runId).intent, ...change });
    this.sqlite
      .prepare("UPDATE runs SET prompt = ?, queue_intent = ?, intent_json = ? WHERE id = ?")
      .run(intent.prompt, intent.queueIntent ?? null, canonicalJson(intent), runId);
  }

  #saveGithubContext(runId: string, githubContext: unknown): void {
    this.sqlite
      .prepare("UPDATE runs SET github_context_json = ? WHERE id = ?")
      .run(JSON.stringify(githubContext), runId);
  }
}

function newHoldEnd(): string {
  return new Date(Date.now() + QUEUE_HOLD_MS).toISOString();
}
