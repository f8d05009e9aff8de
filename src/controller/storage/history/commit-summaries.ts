import type { Database } from "../database.ts";

export type CommitRow = {
  /** The thread's own run: what a stage of it committed counts for it. */
  rootRunId: string;
  message: string;
  filesChanged: number;
  additions: number;
  deletions: number;
};

/** What runs committed, in a sentence for each, for those that left no answer. */
export function commitSummaries(
  { sqlite }: Database,
  threadId: string,
  runIds: readonly string[],
): Map<string, string> {
  if (runIds.length === 0) return new Map();
  const rows = sqlite
    .prepare(
      `SELECT ifnull(run.parent_run_id, run.id) AS rootRunId, message, files_changed AS filesChanged, additions, deletions
       FROM thread_commits entry JOIN runs run ON run.id = run_id
       WHERE entry.thread_id = ? AND ifnull(run.parent_run_id, run.id) IN (SELECT value FROM json_each(?))
       ORDER BY created_at, entry.rowid`,
    )
    .all(threadId, JSON.stringify(runIds)) as CommitRow[];
  return commitSummaryTexts(rows);
}

export function commitSummaryTexts(rows: readonly CommitRow[]): Map<string, string> {
  const texts = new Map<string, string>();
  for (const [runId, commits] of Map.groupBy(rows, ({ rootRunId }) => rootRunId)) {
    const subjects = new Set(commits.map(({ message }) => message.split("\n")[0]!.trim()).filter(Boolean));
    const sum = (field: "filesChanged" | "additions" | "deletions") =>
      commits.reduce((total, commit) => total + commit[field], 0);
    texts.set(
      runId,
      "(No written summary was produced for this turn, but it committed real work: " +
        `${sum("filesChanged")} file(s), +${sum("additions")}/-${sum("deletions")} — ` +
        `${[...subjects].join("; ") || "changes"}. Treat these changes as intentional prior work.)`,
    );
  }
  return texts;
}
