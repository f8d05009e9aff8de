import type { EndCause, RunKind } from "#shared/product/run-rules.ts";
import type { Connection } from "../connection.ts";
import { goalContinuationRunId, reviewFixRunId, wakeupRunId } from "../runs/derived-run-ids.ts";
import { IS_MAIN_RUN } from "../runs/run-kinds.ts";
import { columns, hasColumn } from "./columns.ts";

const KINDS_BY_BOT: Readonly<Record<string, RunKind>> = {
  implementer: "sub-agent",
  "contextual-ask": "side-question",
  "changes-walkthrough": "side-question",
  "comment-model-mention": "comment-answer",
  goal_verifier: "goal-check",
  commit: "commit-message",
  project_lead: "tarn",
};
const CAUSES_BY_MESSAGE: Readonly<Record<string, EndCause>> = {
  "A backup was made while this run was at work. Retry to run it again.": "backup",
  "Tarnwick quit before this run started.": "quit",
  "Tarnwick quit before this run finished.": "quit",
  "Tarnwick closed before this run started. Retry to run it.": "quit",
  "Tarnwick restarted and this run’s engine was no longer available. The prompt is kept; retry to run it again.":
    "lost",
};

/**
 * What runs are for, what they repeat, and why they ended, each with its run. Of earlier runs it is told once, by what
 * was known of them: their bots, the records of those who waited for them, and the sentences with which they ended.
 */
export function runPurposes(sqlite: Connection): void {
  if (hasColumn(sqlite, "runs", "purpose")) return;
  columns("runs", {
    purpose: "TEXT NOT NULL DEFAULT 'prompt'",
    replaces: "TEXT",
    end_cause: "TEXT",
    cut_starts: "INTEGER NOT NULL DEFAULT 0",
  })(sqlite);
  sqlite.exec("CREATE INDEX runs_by_replaced ON runs(replaces) WHERE replaces IS NOT NULL");

  const messages = Object.entries(CAUSES_BY_MESSAGE);
  const causes = messages.map(() => "WHEN ? THEN ?").join(" ");
  sqlite
    .prepare(
      `UPDATE runs SET end_cause = CASE status WHEN 'done' THEN 'done' WHEN 'cancelled' THEN 'stopped'
         ELSE CASE error_message ${causes} ELSE 'failed' END END
       WHERE status IN ('done', 'error', 'cancelled')`,
    )
    .run(...messages.flat());

  const bots = Object.entries(KINDS_BY_BOT);
  sqlite
    .prepare(
      `UPDATE runs SET purpose = CASE bot_slug ${bots.map(() => "WHEN ? THEN ?").join(" ")}
         ELSE iif(parent_run_id IS NULL, 'specialist', 'review') END
       WHERE bot_slug IS NOT NULL`,
    )
    .run(...bots.flat());
  sqlite.exec(`
    UPDATE runs SET purpose = 'tarn-work'
      WHERE id IN (SELECT first_run_id FROM thread_starts JOIN tarn_workstreams USING (thread_id));
    UPDATE runs SET purpose = CASE
        WHEN github_context_json IS NOT NULL THEN 'github-answer'
        WHEN id IN (SELECT run_id FROM web_artifact_feedback) THEN 'page-revision'
        ELSE 'delivery' END
      WHERE prompt_origin = 'automation' AND bot_slug IS NULL;
  `);
  tellByDerivedIds(sqlite);
  // Earlier versions began nothing anew that was cut off at work, and told the person. Else all of it would start at once,
  // however long ago that was.
  sqlite.exec(`
    UPDATE runs SET end_cause = 'backup'
      WHERE end_cause IN ('quit', 'lost') AND (started_at IS NOT NULL OR EXISTS (
        SELECT 1 FROM runs AS newer
        WHERE newer.thread_id = runs.thread_id AND +newer.rowid > runs.rowid AND ${IS_MAIN_RUN}));
  `);
}

/** The ids of some runs are made from what they serve. */
function tellByDerivedIds(sqlite: Connection): void {
  const runs = sqlite
    .prepare(
      `SELECT id, purpose AS kind FROM runs
       WHERE thread_id IN (SELECT thread_id FROM runs WHERE purpose = 'delivery') AND purpose NOT IN ('sub-agent', 'specialist')`,
    )
    .all() as { id: string; kind: RunKind }[];
  const setKind = sqlite.prepare("UPDATE runs SET purpose = ? WHERE id = ? AND purpose = 'delivery'");
  for (const { id, kind } of runs) {
    if (kind === "review") setKind.run("review-fix", reviewFixRunId(id));
    else setKind.run("goal-turn", goalContinuationRunId(id));
  }
  const wakeups = sqlite.prepare("SELECT id, occurrences FROM thread_wakeups").all();
  for (const { id, occurrences } of wakeups as { id: string; occurrences: number }[])
    for (let fire = 1; fire <= occurrences; fire++) setKind.run("wakeup", wakeupRunId(id, fire));
}
