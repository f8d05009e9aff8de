import type { QuestionAsk } from "#shared/events/asks.ts";
import { questionAskSchema } from "#shared/events/asks.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";

/**
 * Marks a running run as waiting on the person when the event is a question or a permission request. Whoever stores the
 * event calls this in the same transaction.
 */
export function parkOnAsk(sqlite: Connection, runId: string, event: TarnEvent): void {
  if (event.kind !== "question.ask" && event.kind !== "permission.ask") return;
  sqlite
    .prepare("UPDATE runs SET pending_attention = ?, pending_attention_token = ? WHERE id = ? AND status = 'running'")
    .run(event.kind === "question.ask" ? "question" : "permission", event.data.token, runId);
}

/** What a working run asks the person. */
export class RunQuestions {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /** The question on which the run is parked, when the token names it. */
  pendingQuestion(runId: string, token: string): QuestionAsk | null {
    const asked = this.#sqlite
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

  /** All that the run asked the person, with the answers that it told of. */
  questions(runId: string): { ask: QuestionAsk; answer: string | null }[] {
    const events = this.#sqlite
      .prepare(
        `SELECT json_extract(event_json, '$.kind') AS kind, json_extract(event_json, '$.data') AS data FROM run_events
         WHERE run_id = ? AND json_extract(event_json, '$.kind') IN ('question.ask', 'question.answered') ORDER BY seq`,
      )
      .all(runId)
      .map(({ kind, data }) => ({ kind, data: JSON.parse(data as string) }));
    const answers = new Map(
      events.flatMap(({ kind, data }) => (kind === "question.answered" ? [[data.token, data.answer]] : [])),
    );
    return events.flatMap(({ kind, data }) => {
      const ask = kind === "question.ask" && questionAskSchema.safeParse(data).data;
      return ask ? [{ ask, answer: answers.get(ask.token) ?? null }] : [];
    });
  }

  /** Ends the wait for the ask that the token names. A late answer to an earlier ask leaves a newer one alone. */
  clearPendingAttention(runId: string, token: string | null): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE runs SET pending_attention = NULL, pending_attention_token = NULL
         WHERE id = ? AND pending_attention IS NOT NULL AND pending_attention_token IS ?`,
      )
      .run(runId, token);
    return changes === 1;
  }
}
