import type { Database } from "../database.ts";
import { IS_MAIN_RUN } from "./run-kinds.ts";

/** On which engine the thread's newest main run works or worked, and in which mode; null before the first. */
export function latestEngine(
  { sqlite }: Database,
  threadId: string,
): { engineId: string | null; model: string | null; mode: string | null } | null {
  const row = sqlite
    .prepare(
      `SELECT ifnull(engine_id, intent_json ->> '$.engineId') AS engineId, model, mode FROM runs
       WHERE thread_id = ? AND ${IS_MAIN_RUN} ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
    )
    .get(threadId);
  return (row as ReturnType<typeof latestEngine>) ?? null;
}
