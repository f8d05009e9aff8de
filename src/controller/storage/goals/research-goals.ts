import type { Database } from "../database.ts";

/** Whether the own agent set the goal for a thread that it asked to find something out. */
export function isResearchGoal({ sqlite }: Pick<Database, "sqlite">, threadId: string, goalId: string): boolean {
  const commissioned = sqlite.prepare(
    `SELECT 1 FROM tarn_workstreams JOIN thread_starts USING (thread_id) JOIN runs ON runs.id = first_run_id
     WHERE tarn_workstreams.thread_id = ? AND goal_id = ? AND intent_json ->> '$.mode' = 'asking'`,
  );
  return commissioned.get(threadId, goalId) !== undefined;
}
