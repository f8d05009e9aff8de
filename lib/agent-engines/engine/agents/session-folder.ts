import { mkdir, rm, rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Where an agent works and keeps the sessions of all runs, when no such place was named. */
export const TEMPORARY_SESSIONS = join(tmpdir(), "tarn-sessions");

export type SessionFolder = {
  root: string;
  /** The controller removes the folder of a run that it ends itself. */
  runId: string;
  /** The run's own, or a worker's. */
  turnId: string;
  /** Keeps the folder when it aborts for a pause. */
  signal?: AbortSignal;
};

/** Gives an agent a folder for a turn. */
export async function inSessionFolder<Result>(
  { root, runId, turnId, signal }: SessionFolder,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const ofRun = join(root, runId);
  const folder = join(ofRun, turnId);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  try {
    return await work(folder);
  } finally {
    if (signal?.reason !== "paused") {
      await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {}); // The controller tries again.
      await rmdir(ofRun).catch(() => {}); // Workers of the run still have theirs.
    }
  }
}
