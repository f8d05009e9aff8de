import { mkdirSync } from "node:fs";
import { rm, rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Where an agent works and keeps the sessions of all runs, when no such place was named. */
export const TEMPORARY_SESSIONS = join(tmpdir(), "tarn-sessions");

type SessionFolderOptions = {
  root: string;
  /** The controller removes the folder of a run that it ends itself. */
  runId: string;
  /** The run's own, or a worker's. */
  turnId: string;
  /** Keeps the folder when it aborts for a pause. */
  signal?: AbortSignal;
};

/** An agent's folder for a turn. */
export class SessionFolder implements AsyncDisposable {
  readonly path: string;
  readonly #ofRun: string;
  readonly #signal: AbortSignal | undefined;

  private constructor({ root, runId, turnId, signal }: SessionFolderOptions) {
    this.#ofRun = join(root, runId);
    this.path = join(this.#ofRun, turnId);
    this.#signal = signal;
  }

  static make(options: SessionFolderOptions): SessionFolder {
    const folder = new SessionFolder(options);
    mkdirSync(folder.path, { recursive: true, mode: 0o700 });
    return folder;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    if (this.#signal?.reason === "paused") return;
    await rm(this.path, { recursive: true, force: true, maxRetries: 5 }).catch(() => {}); // The controller tries again.
    await rmdir(this.#ofRun).catch(() => {}); // Workers of the run still have theirs.
  }
}
