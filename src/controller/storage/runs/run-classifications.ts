import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";

/** What prompts and responses were classified as, and which responses the person has dealt with. */
export class RunClassifications {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /** Stores what the prompt was classified as, once. */
  recordClassification(runId: string, classification: { mode: string }): boolean {
    const { changes } = this.#sqlite
      .prepare(
        "UPDATE runs SET classification_json = ?, classified_mode = ? WHERE id = ? AND classification_json IS NULL",
      )
      .run(JSON.stringify(classification), classification.mode, runId);
    return changes === 1;
  }

  /** Stores what the response of a done run was classified as, once. */
  recordResponseClassification(runId: string, classification: object): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE runs SET response_classification_json = ?
         WHERE id = ? AND status = 'done' AND response_classification_json IS NULL`,
      )
      .run(JSON.stringify(classification), runId);
    return changes === 1;
  }

  /** The person needs no more reminding of what a response asks for. */
  dismissResponseAttention(threadId: string, runId: string): void {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE runs SET response_classification_json = json_insert(response_classification_json, '$.dismissedAt', ?)
         WHERE id = ? AND thread_id = ? AND parent_run_id IS NULL AND status = 'done'
           AND json_type(response_classification_json) = 'object'`,
      )
      .run(new Date().toISOString(), runId, threadId);
    if (changes !== 1) throw new Error("Completed response not found. Refresh the thread and try again.");
  }
}
