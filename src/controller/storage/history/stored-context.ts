import { contextHandoffSchema } from "#lib/agent-engines/history/context-handoff.ts";
import type { StoredBoundary, StoredSeed } from "#lib/agent-runs/history/select-runs.ts";
import type { Database } from "../database.ts";
import { IS_ENDED, IS_MAIN_RUN, IS_NO_ASIDE } from "../runs/run-kinds.ts";

const OF_FINISHED_RUNS = `run.thread_id = ? AND run.id <> ? AND run.parent_run_id IS NULL AND run.${IS_ENDED}`;
const STARTED_AT = "ifnull(run.started_at, run.submitted_at)";

/** Where the thread's own work last began a fresh context window, apart from those of one run. */
export function latestContextWindow(
  { sqlite }: Database,
  threadId: string,
  excludeRunId = "",
): StoredBoundary | undefined {
  const row = sqlite
    .prepare(
      `SELECT entry.id, run_id AS runId, handoff_json AS handoff, batch_tool_call_ids_json AS batch,
         created_at AS createdAt, ${STARTED_AT} AS startedAt
       FROM thread_context_windows entry JOIN runs run ON run.id = run_id
       WHERE ${OF_FINISHED_RUNS} AND ${IS_NO_ASIDE} ORDER BY created_at DESC, entry.id DESC LIMIT 1`,
    )
    .get(threadId, excludeRunId) as
    | { id: string; runId: string; handoff: string; batch: string; createdAt: string; startedAt: string }
    | undefined;
  if (!row) return undefined;
  const { handoff, batch, ...boundary } = row;
  const checked = contextHandoffSchema.safeParse(JSON.parse(handoff)).data;
  const batchToolCallIds: unknown = JSON.parse(batch);
  if (!checked || !Array.isArray(batchToolCallIds)) return undefined;
  return { ...boundary, handoff: checked, batchToolCallIds: batchToolCallIds.filter((id) => typeof id === "string") };
}

/**
 * The latest summary of the thread's older runs, apart from those that one run made. Workers and side questions also
 * summarize what they did themselves: such a summary ends at no run of the thread.
 */
export function latestCompactionSummary(
  { sqlite }: Database,
  threadId: string,
  excludeRunId = "",
): StoredSeed | undefined {
  const receipt = sqlite
    .prepare(
      `SELECT write_json ->> '$.payload.payload.text' AS text, created_at AS createdAt,
         tail.id AS tailStartRunId, tail.startedAt AS anchorStartedAt
       FROM runs run CROSS JOIN usage_receipts receipt ON receipt.run_id = run.id
         CROSS JOIN (SELECT id, thread_id, ${STARTED_AT} AS startedAt FROM runs run WHERE ${IS_MAIN_RUN}) tail
           ON tail.id = write_json ->> '$.payload.payload.tailStartRunId' AND tail.thread_id = run.thread_id
       WHERE ${OF_FINISHED_RUNS} AND write_json ->> '$.kind' = 'direct'
         AND write_json ->> '$.payload.kind' = 'compactionSummary'
       ORDER BY ${STARTED_AT} DESC, receipt.rowid DESC LIMIT 1`,
    )
    .get(threadId, excludeRunId) as (Omit<StoredSeed, "text"> & { text: unknown }) | undefined;
  if (typeof receipt?.text !== "string") return undefined;
  return { ...receipt, text: receipt.text };
}

/** The latest finished run of every thread that has so many runs, the latest first. */
export function latestFinishedRuns({ sqlite }: Database, leastRuns = 1): { threadId: string; runId: string }[] {
  // Threads are counted in the index alone, for most have too few runs to be looked at.
  return sqlite
    .prepare(
      `SELECT thread_id AS threadId, id AS runId FROM runs WHERE rowid IN (
         SELECT (SELECT rowid FROM runs WHERE thread_id = thread.thread_id AND parent_run_id IS NULL AND ${IS_ENDED}
                 ORDER BY submitted_at DESC, rowid DESC LIMIT 1)
         FROM runs thread GROUP BY thread_id HAVING count(*) >= ?
       ) ORDER BY submitted_at DESC, rowid DESC`,
    )
    .all(leastRuns)
    .map(({ threadId, runId }) => ({ threadId: threadId as string, runId: runId as string }));
}
