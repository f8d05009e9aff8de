import type { Connection } from "../connection.ts";

/** A run's last event tells its end. Some may have come after it in old data, but never many. */
const LAST_EVENTS = 30;

/** What the run said last, or null when it ended without a word; undefined when it did not come to its end. */
export function finalMessageOf(sqlite: Connection, runId: string): string | null | undefined {
  const done = sqlite
    .prepare(
      `SELECT event_json ->> '$.data.result.finalMessage' AS text FROM (
         SELECT * FROM run_events WHERE run_id = ? ORDER BY seq DESC LIMIT ${LAST_EVENTS})
       WHERE event_json ->> '$.kind' = 'done' ORDER BY seq DESC LIMIT 1`,
    )
    .get(runId);
  return done?.["text"] as string | null | undefined;
}
