import type { SQLInputValue } from "node:sqlite";
import type { RunStatus } from "#ipc/runs.ts";
import { remainingResponseAttentionNeed } from "#lib/agent-runs/remaining-attention-need.ts";
import { responseAttentionNeed } from "#lib/agent-runs/response-attention-need.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { Database } from "../database.ts";
import { decisionsReader } from "../response-decisions.ts";
import { RECAP } from "../run-artifacts.ts";
import { IS_LIVE, IS_MAIN_RUN } from "../runs/run-kinds.ts";
import type { Thread } from "./thread.ts";
import { THREAD_COLUMNS, toThread } from "./thread.ts";

/** A thread as lists show it, with where its work stands. */
export type ThreadRow = Thread & {
  latestRun: LatestRun | null;
  /** A finished run told about the work so far. */
  hasRecap: boolean;
  /** Runs of every kind that have not ended. */
  liveRunCount: number;
};

/** A thread's newest main run. */
export type LatestRun = {
  id: string;
  status: RunStatus;
  submittedAt: string;
  prompt: string;
  error: string | null;
  /** What the thread's oldest waiting run asks, which may be another run than this one. */
  pendingAsk: "question" | "permission" | null;
  pendingAskRunId: string | null;
  /** What the run's response still asks of the person. */
  attention: AttentionNeed | null;
};

const NEWEST_MAIN_RUN = `
  SELECT rowid FROM runs WHERE thread_id = threads.id AND ${IS_MAIN_RUN} ORDER BY submitted_at DESC, rowid DESC LIMIT 1`;
const HAS_RECAP = `
  status = 'done' AND EXISTS (SELECT 1 FROM run_artifacts WHERE run_id = runs.id AND kind = '${RECAP}')`;

type NotableRun = { threadId: string; id: string; isLive: 0 | 1; ask: LatestRun["pendingAsk"] };

/** The threads that meet the condition, last changed first. */
export function selectThreadRows(database: Database, condition: string, ...values: SQLInputValue[]): ThreadRow[] {
  // Every live run and every recap in one pass: lists of thousands of threads are read again at each change.
  const notableRuns = database.sqlite
    .prepare(
      `SELECT thread_id AS threadId, id, ${IS_LIVE} AS isLive, iif(status = 'running', pending_attention, NULL) AS ask
       FROM runs WHERE thread_id IN (SELECT id FROM threads WHERE ${condition}) AND (${IS_LIVE} OR ${HAS_RECAP})
       ORDER BY submitted_at, rowid`,
    )
    .all(...values) as NotableRun[];
  const notableRunsOf = Map.groupBy(notableRuns, ({ threadId }) => threadId);

  const decisionsOf = decisionsReader(database);
  const attentionOf = (threadId: string, { status, submittedAt }: Omit<LatestRun, "attention">, verdict: unknown) =>
    // Most responses ask for nothing, which spares their threads the look at what was decided since.
    responseAttentionNeed(verdict) &&
    remainingResponseAttentionNeed({
      latestStatus: status,
      classification: verdict,
      responsePromptedAt: submittedAt,
      ...decisionsOf(threadId),
    });

  return database.sqlite
    .prepare(
      `SELECT ${THREAD_COLUMNS}, latest.id AS runId, latest.status, latest.submitted_at AS submittedAt, latest.prompt,
         latest.error_message AS error, latest.response_classification_json AS verdict
       FROM threads LEFT JOIN runs AS latest ON latest.rowid = (${NEWEST_MAIN_RUN})
       WHERE ${condition} ORDER BY threads.updated_at DESC, threads.id`,
    )
    .all(...values)
    .map(({ runId, status, submittedAt, prompt, error, verdict, ...columns }) => {
      const thread = toThread(columns);
      const notable = notableRunsOf.get(thread.id) ?? [];
      const asking = notable.find(({ ask }) => ask !== null);
      const pending = { pendingAsk: asking?.ask ?? null, pendingAskRunId: asking?.id ?? null };
      const latest = { id: runId, status, submittedAt, prompt, error, ...pending } as Omit<LatestRun, "attention">;
      const attention = attentionOf(thread.id, latest, JSON.parse((verdict as string | null) ?? "null"));
      return {
        ...thread,
        latestRun: runId === null ? null : { ...latest, attention },
        hasRecap: notable.some(({ isLive }) => !isLive),
        liveRunCount: notable.filter(({ isLive }) => isLive).length,
      };
    });
}
