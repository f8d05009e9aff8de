import type { Database } from "../database.ts";
import { whereRule } from "./run-kinds.ts";

export type Asked = {
  runId: string;
  /** The run in whose turn it was said: itself, or the one at work that took it in. */
  turnId: string;
  prompt: string;
  at: string;
};

/**
 * What the person asked of a thread, oldest first: their prompts, and what they told a run at work. What the application
 * wrote is left out, and so is what still waits or was taken back before it began.
 */
export function askedByPerson({ sqlite }: Database, threadId: string): Asked[] {
  return sqlite
    .prepare(
      `SELECT id AS runId, ifnull(parent_run_id, id) AS turnId, prompt, submitted_at AS at FROM runs
       WHERE thread_id = ? AND bot_slug IS NULL AND ${whereRule("words", "person")} AND status <> 'queued'
         AND NOT (status = 'cancelled' AND started_at IS NULL) AND trim(prompt) <> ''
       ORDER BY submitted_at, rowid`,
    )
    .all(threadId) as Asked[];
}

/** What a run was to do: its prompt, whoever wrote that, and what the person told it meanwhile. */
export function askedOfRun(
  database: Database,
  run: { id: string; threadId: string; intent: { prompt: string } },
): string {
  const told = askedByPerson(database, run.threadId).filter(
    ({ runId, turnId }) => turnId === run.id && runId !== run.id,
  );
  return [run.intent.prompt, ...told.map(({ prompt }) => prompt)].join("\n\n");
}
