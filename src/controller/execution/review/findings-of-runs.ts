import { fitFindingsToBudget } from "#lib/agent-runs/code-review-stage/fit-findings.ts";
import type { Database } from "../../storage/database.ts";
import { whereRule } from "../../storage/runs/run-kinds.ts";
import { REVIEW_ARTIFACTS } from "./live-review.ts";

/**
 * What reviews of these runs' work found, by the runs. Findings that went to the thread's agent as a whole are left out:
 * there they are a prompt.
 */
export function findingsOfRuns({ sqlite }: Database, runIds: readonly string[]): Map<string, string> {
  const rows = sqlite
    .prepare(
      `SELECT parent_run_id AS runId, result.payload_json ->> '$.text' AS text
       FROM runs JOIN run_artifacts result ON result.run_id = runs.id AND result.kind = '${REVIEW_ARTIFACTS.result}'
       WHERE parent_run_id IN (SELECT value FROM json_each(?)) AND status = 'done' AND ${whereRule("recalled", "result")}
         AND result.payload_json ->> '$.status' = 'findings'
         AND NOT EXISTS (
           SELECT 1 FROM run_artifacts fix WHERE fix.run_id = runs.id AND fix.kind = '${REVIEW_ARTIFACTS.fix}'
             AND fix.payload_json ->> '$.findings' IS NULL
         )
       ORDER BY submitted_at, runs.rowid`,
    )
    .all(JSON.stringify(runIds)) as { runId: string; text: string }[];
  // Of several reviews of the same work the latest counts.
  return new Map(rows.map(({ runId, text }) => [runId, fitFindingsToBudget(text)]));
}
