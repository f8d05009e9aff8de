import type { Database } from "../../storage/database.ts";

/**
 * What the person said to pages and no run was begun for, as it stands in the thread: by the latest of these runs that
 * had begun by then. The run after that is the first to know of it.
 */
export function feedbackOfRuns({ sqlite }: Database, runIds: readonly string[]): Map<string, string> {
  const rows = sqlite
    .prepare(
      `WITH told AS (
         SELECT id, thread_id, rowid AS place, ifnull(started_at, submitted_at) AS began FROM runs
         WHERE id IN (SELECT value FROM json_each(?))
       )
       SELECT comment.body, (
         SELECT id FROM told WHERE began <= feedback.created_at ORDER BY began DESC, place DESC LIMIT 1
       ) AS runId
       FROM web_artifact_feedback AS feedback JOIN thread_comments AS comment USING (id)
       WHERE comment.thread_id IN (SELECT thread_id FROM told) AND (intent = 'comment' OR feedback.status = 'failed')
         AND runId IS NOT NULL
       ORDER BY feedback.created_at, feedback.rowid`,
    )
    .all(JSON.stringify(runIds)) as { runId: string; body: string }[];
  const said = Map.groupBy(rows, ({ runId }) => runId);
  return new Map(Array.from(said, ([runId, texts]) => [runId, texts.map(({ body }) => body).join("\n\n")]));
}
