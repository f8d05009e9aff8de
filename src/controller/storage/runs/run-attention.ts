import type { DatabaseSync } from "node:sqlite";
import type { QuestionAsk } from "#shared/events/asks.ts";
import { questionAskSchema } from "#shared/events/asks.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { RunQueue } from "./run-queue.ts";

/** What an engine sent when it paused on a question, and needs again to go on. The store reads no more of it than this. */
export type SuspendCheckpoint = {
  ask: { token: string };
  /** The person's answer, once there is one. */
  answer?: string;
  [member: string]: unknown;
};

/**
 * Marks a running run as waiting on the person when the event is a question or a permission request. Whoever stores the
 * event calls this in the same transaction.
 */
export function parkOnAsk(sqlite: DatabaseSync, runId: string, event: TarnEvent): void {
  if (event.kind !== "question.ask" && event.kind !== "permission.ask") return;
  sqlite
    .prepare("UPDATE runs SET pending_attention = ?, pending_attention_token = ? WHERE id = ? AND status = 'running'")
    .run(event.kind === "question.ask" ? "question" : "permission", event.data.token, runId);
}

/**
 * The upper floor of `Runs`: what a run needs of the person. While it works that is an answer, perhaps with the engine
 * stopped meanwhile, and afterwards whatever the response still asks for.
 */
export abstract class RunAttention extends RunQueue {
  /** The question on which the run is parked, when the token names it. */
  pendingQuestion(runId: string, token: string): QuestionAsk | null {
    const asked = this.sqlite
      .prepare(
        `SELECT json_extract(event_json, '$.data') AS ask FROM run_events JOIN runs ON runs.id = run_id
         WHERE run_id = :runId AND status = 'running' AND pending_attention = 'question'
           AND pending_attention_token = :token
           AND json_extract(event_json, '$.kind') = 'question.ask' AND json_extract(event_json, '$.data.token') = :token
         ORDER BY seq DESC LIMIT 1`,
      )
      .get({ runId, token });
    return asked ? (questionAskSchema.safeParse(JSON.parse(asked["ask"] as string)).data ?? null) : null;
  }

  /** Ends the wait for the ask that the token names. A late answer to an earlier ask leaves a newer one alone. */
  clearPendingAttention(runId: string, token: string | null): boolean {
    const { changes } = this.sqlite
      .prepare(
        `UPDATE runs SET pending_attention = NULL, pending_attention_token = NULL
         WHERE id = ? AND pending_attention IS NOT NULL AND pending_attention_token IS ?`,
      )
      .run(runId, token);
    return changes === 1;
  }

  /** Keeps what a run needs to go on after a question. False when the run has ended, so that nothing will resume it. */
  saveSuspendCheckpoint(runId: string, checkpoint: SuspendCheckpoint): boolean {
    const { changes } = this.sqlite
      .prepare("UPDATE runs SET suspend_checkpoint_json = ? WHERE id = ? AND status = 'running'")
      .run(JSON.stringify(checkpoint), runId);
    return changes === 1;
  }

  /** The checkpoint of a paused run, or null for any other run. */
  suspendCheckpoint(runId: string): SuspendCheckpoint | null {
    const paused = this.sqlite
      .prepare("SELECT suspend_checkpoint_json AS checkpoint FROM runs WHERE id = ? AND status = 'running'")
      .get(runId);
    return JSON.parse((paused?.["checkpoint"] as string | null | undefined) ?? "null");
  }

  /** Adds the person's answer to a pause. False when the run waits for no answer to this question. */
  answerSuspended(runId: string, token: string, answer: string): boolean {
    return this.database.transaction(() => {
      const checkpoint = this.suspendCheckpoint(runId);
      if (checkpoint?.ask.token !== token || checkpoint.answer !== undefined) return false;
      return this.saveSuspendCheckpoint(runId, { ...checkpoint, answer });
    });
  }

  /**
   * Takes an answered pause for the engine that is to go on with it, as the run's next generation. The checkpoint is
   * used up: a crash from here on leaves an ordinary interrupted run.
   */
  claimResume(runId: string, dispatchKey: string): { checkpoint: SuspendCheckpoint; generation: number } | null {
    return this.database.transaction(() => {
      const checkpoint = this.suspendCheckpoint(runId);
      if (checkpoint?.answer === undefined) return null;
      const claimed = this.sqlite
        .prepare(
          `UPDATE runs SET suspend_checkpoint_json = NULL, engine_generation = engine_generation + 1,
             engine_dispatch_key = ?, daemon_cursor = NULL WHERE id = ? RETURNING engine_generation`,
        )
        .get(dispatchKey, runId);
      return { checkpoint, generation: claimed!["engine_generation"] as number };
    });
  }

  /** Stores what the prompt was classified as, once. */
  recordClassification(runId: string, classification: { mode: string }): boolean {
    const { changes } = this.sqlite
      .prepare(
        "UPDATE runs SET classification_json = ?, classified_mode = ? WHERE id = ? AND classification_json IS NULL",
      )
      .run(JSON.stringify(classification), classification.mode, runId);
    return changes === 1;
  }

  /** Stores what the response of a done run was classified as, once. */
  recordResponseClassification(runId: string, classification: object): boolean {
    const { changes } = this.sqlite
      .prepare(
        `UPDATE runs SET response_classification_json = ?
         WHERE id = ? AND status = 'done' AND response_classification_json IS NULL`,
      )
      .run(JSON.stringify(classification), runId);
    return changes === 1;
  }

  /** The person needs no more reminding of what a response asks for. */
  dismissResponseAttention(threadId: string, runId: string): void {
    const { changes } = this.sqlite
      .prepare(
        `UPDATE runs SET response_classification_json = json_insert(response_classification_json, '$.dismissedAt', ?)
         WHERE id = ? AND thread_id = ? AND parent_run_id IS NULL AND status = 'done'
           AND json_type(response_classification_json) = 'object'`,
      )
      .run(new Date().toISOString(), runId, threadId);
    if (changes !== 1) throw new Error("Completed response not found. Refresh the thread and try again.");
  }
}
