import type { SQLInputValue } from "node:sqlite";
import type { RunStatus } from "#ipc/runs.ts";
import type { DeliveredRepo } from "#ipc/threads.ts";
import { remainingResponseAttentionNeed } from "#lib/agent-runs/remaining-attention-need.ts";
import { responseAttentionNeed, responseAttentionSummary } from "#lib/agent-runs/response-attention-need.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { Database } from "../database.ts";
import { hasLeft } from "../delivery/uncommitted-threads.ts";
import { decisionsReader } from "../response-decisions.ts";
import { RECAP } from "../run-artifacts.ts";
import { IS_ENDED, IS_LIVE, IS_MAIN_RUN } from "../runs/run-kinds.ts";
import { selectDeliveredWork } from "./delivered-work.ts";
import type { Thread } from "./thread.ts";
import { THREAD_COLUMNS, toThread } from "./thread.ts";

/** A thread as lists show it, with where its work stands. */
export type ThreadRow = Thread & {
  latestRun: LatestRun | null;
  /** A finished run told about the work so far. */
  hasRecap: boolean;
  /** Runs of every kind that have not ended. */
  liveRunCount: number;
  /** The copy held changes that no commit has, when somebody last looked. */
  isUncommitted: boolean;
  /** It held changes that the person's folder, which has no repository, did not have then. */
  isUnapplied: boolean;
  /** The repositories in which the thread has commits. */
  delivered: DeliveredRepo[];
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
  /** What that is, in a few words. */
  attentionSummary: string | null;
};

/** A run without what its response asks. */
type CalmRun = Omit<LatestRun, "attention" | "attentionSummary">;

/** A prompt that was cancelled while another one worked, and so says nothing of the thread's work. */
const IS_WITHDRAWN = `status = 'cancelled' AND started_at IS NULL AND EXISTS (
  SELECT 1 FROM runs turn WHERE turn.thread_id = runs.thread_id AND ${IS_MAIN_RUN}
    AND (turn.submitted_at, turn.rowid) < (runs.submitted_at, runs.rowid) AND turn.status <> 'queued'
    AND (turn.ended_at IS NULL OR turn.ended_at > runs.ended_at))`;
// A plus keeps SQLite from the index of its column: there are few runs at work, but very many that are done.

/** Whatever became of a later prompt, the thread works as long as an earlier run does. */
const IS_OVER_BESIDE_WORK = `${IS_ENDED} AND EXISTS (
  SELECT 1 FROM runs turn WHERE +turn.thread_id = runs.thread_id AND ${IS_MAIN_RUN}
    AND (turn.submitted_at, turn.rowid) < (runs.submitted_at, runs.rowid) AND turn.status IN ('preparing', 'running'))`;
const NEWEST_MAIN_RUN = `
  SELECT rowid FROM runs WHERE thread_id = threads.id AND ${IS_MAIN_RUN}
    AND NOT (${IS_WITHDRAWN}) AND NOT (${IS_OVER_BESIDE_WORK})
  ORDER BY submitted_at DESC, rowid DESC LIMIT 1`;
const HAS_RECAP = `
  EXISTS (SELECT 1 FROM runs JOIN run_artifacts ON run_id = runs.id
          WHERE thread_id = threads.id AND +runs.status = 'done' AND kind = '${RECAP}')`;

type LiveRun = { threadId: string; id: string; ask: LatestRun["pendingAsk"] };

/** The threads that meet the condition, last changed first. */
export function selectThreadRows(database: Database, condition: string, ...values: SQLInputValue[]): ThreadRow[] {
  // In one pass, because lists of thousands of threads are read again at each change and few of them have live runs.
  const liveRuns = database.sqlite
    .prepare(
      `SELECT thread_id AS threadId, id, iif(status = 'running', pending_attention, NULL) AS ask FROM runs
       WHERE thread_id IN (SELECT id FROM threads WHERE ${condition}) AND ${IS_LIVE} ORDER BY submitted_at, rowid`,
    )
    .all(...values) as LiveRun[];
  const liveRunsOf = Map.groupBy(liveRuns, ({ threadId }) => threadId);

  const deliveredBy = selectDeliveredWork(database, condition, ...values);

  const decisionsOf = decisionsReader(database);
  const attentionOf = (threadId: string, { status, submittedAt }: CalmRun, verdict: unknown) =>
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
         latest.error_message AS error, latest.response_classification_json AS verdict, ${HAS_RECAP} AS hasRecap,
         ${hasLeft("uncommitted")} AS isUncommitted, ${hasLeft("unapplied")} AS isUnapplied
       FROM threads LEFT JOIN runs AS latest ON latest.rowid = (${NEWEST_MAIN_RUN})
       WHERE ${condition} ORDER BY threads.updated_at DESC, threads.id`,
    )
    .all(...values)
    .map(({ runId, status, submittedAt, prompt, error, verdict, hasRecap, isUncommitted, isUnapplied, ...columns }) => {
      const thread = toThread(columns);
      const live = liveRunsOf.get(thread.id) ?? [];
      const asking = live.find(({ ask }) => ask !== null);
      const pending = { pendingAsk: asking?.ask ?? null, pendingAskRunId: asking?.id ?? null };
      const latest = { id: runId, status, submittedAt, prompt, error, ...pending } as CalmRun;
      const classification: unknown = JSON.parse((verdict as string | null) ?? "null");
      const attention = attentionOf(thread.id, latest, classification);
      const attentionSummary = attention && responseAttentionSummary(classification);
      return {
        ...thread,
        latestRun: runId === null ? null : { ...latest, attention, attentionSummary },
        hasRecap: hasRecap === 1,
        liveRunCount: live.length,
        isUncommitted: isUncommitted === 1,
        isUnapplied: isUnapplied === 1,
        delivered: deliveredBy.get(thread.id) ?? [],
      };
    });
}
