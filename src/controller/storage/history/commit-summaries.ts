/*
 * Reads the commits of the given runs and of their direct child runs, oldest first, and hands the
 * rows to commitSummaryTexts, each under its root run's id.
 */
import { type CommitOfRun, commitSummaryTexts } from "#lib/agent-runs/history/commit-summary-texts.ts";
import type { Database } from "../database.ts";

/** What runs committed, in a sentence for each, for those that left no answer. */
export function commitSummaries(
  { sqlite }: Database,
  threadId: string,
  runIds: readonly string[],
): Map<string, string> {
  if (runIds.length === 0) return new Map();
  // The ids travel as one JSON array, so the statement stays the same for any number of runs.
  const rows = sqlite
    .prepare(
      `SELECT ifnull(run.parent_run_id, run.id) AS rootRunId, message, files_changed AS filesChanged, additions, deletions
       FROM thread_commits entry JOIN runs run ON run.id = run_id
       WHERE entry.thread_id = ? AND ifnull(run.parent_run_id, run.id) IN (SELECT value FROM json_each(?))
       ORDER BY created_at, entry.rowid`,
    )
    .all(threadId, JSON.stringify(runIds)) as CommitOfRun[];
  return commitSummaryTexts(rows);
}
