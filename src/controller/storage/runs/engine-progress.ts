import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";

/** What an engine sent when it paused on a question, and needs again to go on. The store reads no more of it than this. */
export type SuspendCheckpoint = {
  ask: { token: string };
  /** The person's answer, once there is one. */
  answer?: string;
  [member: string]: unknown;
};

/** How far a run's engine came, so that another process or another engine can go on from there. */
export class EngineProgress {
  readonly #database: Database;
  readonly #sqlite: Connection;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
  }

  /** Stores how far the engine's output has been read. */
  saveDaemonCursor(runId: string, cursor: number): void {
    this.#sqlite.prepare("UPDATE runs SET daemon_cursor = ? WHERE id = ?").run(cursor, runId);
  }

  /** Keeps what a run needs to go on after a question. False when the run has ended, so that nothing will resume it. */
  saveSuspendCheckpoint(runId: string, checkpoint: SuspendCheckpoint): boolean {
    const { changes } = this.#sqlite
      .prepare("UPDATE runs SET suspend_checkpoint_json = ? WHERE id = ? AND status = 'running'")
      .run(JSON.stringify(checkpoint), runId);
    return changes === 1;
  }

  /** The checkpoint of a paused run, or null for any other run. */
  suspendCheckpoint(runId: string): SuspendCheckpoint | null {
    const paused = this.#sqlite
      .prepare("SELECT suspend_checkpoint_json AS checkpoint FROM runs WHERE id = ? AND status = 'running'")
      .get(runId);
    return JSON.parse((paused?.["checkpoint"] as string | null | undefined) ?? "null");
  }

  /** Adds the person's answer to a pause. False when the run waits for no answer to this question. */
  answerSuspended(runId: string, token: string, answer: string): boolean {
    return this.#database.transaction(() => {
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
    return this.#database.transaction(() => {
      const checkpoint = this.suspendCheckpoint(runId);
      if (checkpoint?.answer === undefined) return null;
      const claimed = this.#sqlite
        .prepare(
          `UPDATE runs SET suspend_checkpoint_json = NULL, engine_generation = engine_generation + 1,
             engine_dispatch_key = ?, daemon_cursor = NULL WHERE id = ? RETURNING engine_generation`,
        )
        .get(dispatchKey, runId);
      return { checkpoint, generation: claimed!["engine_generation"] as number };
    });
  }
}
