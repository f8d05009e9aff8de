import type { SQLInputValue } from "node:sqlite";
import type { Connection } from "../connection.ts";

/** A thread that Tarn commissioned, with what became of it. */
export type Workstream = {
  id: string;
  scopeKey: string;
  /** The conversation that hears of it. */
  topicId: string;
  threadId: string;
  /** Tells a repeated commission from a new one, together with the hash. */
  requestKey: string;
  requestHash: string;
  /** The person or Tarn has called it off. */
  stopped: boolean;
  createdAt: string;
  /** What it is to reach, and for how much. */
  goalId: string | null;
  reviewState: "open" | "resolved" | "dismissed";
  reviewedRunId: string | null;
};

/**
 * Of one of the `runs` in a worker's thread, with the `goal` of its contract: the person asked for it by themselves when the
 * work had ended. False as well where there is no goal.
 */
export const IS_AFTER_WORK = "ifnull(runs.purpose = 'prompt' AND runs.submitted_at > goal.ended_at, 0)";

/** The person has put away neither the worker's thread nor its project. What they have holds no place and no money. */
export const isKept = (worker: string) => `EXISTS (
  SELECT 1 FROM threads JOIN projects ON projects.id = project_id
  WHERE threads.id = ${worker}.thread_id AND archived_at IS NULL AND removed_at IS NULL)`;

/** The workstreams that meet the condition. */
export function selectWorkstreams(sqlite: Connection, condition: string, ...values: SQLInputValue[]): Workstream[] {
  return sqlite
    .prepare(
      `SELECT id, scope_key AS scopeKey, topic_id AS topicId, thread_id AS threadId, request_key AS requestKey,
         request_hash AS requestHash, stopped, created_at AS createdAt, goal_id AS goalId,
         review_state AS reviewState, reviewed_run_id AS reviewedRunId
       FROM tarn_workstreams WHERE ${condition}`,
    )
    .all(...values)
    .map((row) => ({ ...row, stopped: row["stopped"] === 1 }) as Workstream);
}
