import type { SQLInputValue } from "node:sqlite";
import type { RunStatus } from "#ipc/runs.ts";
import type { DeliveredRepo, ThreadGoesOn } from "#ipc/threads.ts";
import { remainingResponseAttentionNeed } from "#lib/agent-runs/remaining-attention-need.ts";
import { responseAttentionNeed, responseAttentionSummary } from "#lib/agent-runs/response-attention-need.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { ThreadHolds } from "../../base/thread-holds.ts";
import type { Database } from "../database.ts";
import { hasLeft } from "../delivery/uncommitted-threads.ts";
import { decisionsReader } from "../response-decisions.ts";
import { RECAP } from "../run-artifacts.ts";
import { IS_ASIDE, IS_LIVE, IS_MAIN_RUN, LATEST_RUN, whereRule } from "../runs/run-kinds.ts";
import { IS_AWAITED } from "../thread-wakeups.ts";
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
  /** What still happens in the thread by itself; null when it is at rest. */
  goesOn: ThreadGoesOn | null;
  /** The copy held changes that no commit has, when somebody last looked. */
  isUncommitted: boolean;
  /** It held changes that the person's folder, which has no repository, did not have then. */
  isUnapplied: boolean;
  /** The repositories in which the thread has commits. */
  delivered: DeliveredRepo[];
};

/** A thread's main run that works or waits, else the one that ran last. */
export type LatestRun = {
  id: string;
  status: RunStatus;
  submittedAt: string;
  /** What the person last asked of the thread, which may be another run's. */
  prompt: string;
  error: string | null;
  /** The thread's work was merged after this run had failed. */
  isMergedSince: boolean;
  /** What the thread's oldest waiting run asks, which may be another run than this one. */
  pendingAsk: "question" | "permission" | null;
  pendingAskRunId: string | null;
  /** What the run's response still asks of the person. */
  attention: AttentionNeed | null;
  /** What that is, in a few words. */
  attentionSummary: string | null;
};

/** A run without what its response asks. */
type CalmRun = Omit<LatestRun, "attention" | "attentionSummary" | "isMergedSince">;

/** A prompt that was cancelled while another one worked, and so says nothing of the thread's work. */
const IS_WITHDRAWN = `status = 'cancelled' AND started_at IS NULL AND EXISTS (
  SELECT 1 FROM runs turn WHERE turn.thread_id = runs.thread_id AND ${IS_MAIN_RUN}
    AND (turn.submitted_at, turn.rowid) < (runs.submitted_at, runs.rowid) AND turn.status <> 'queued'
    AND (turn.ended_at IS NULL OR turn.ended_at > runs.ended_at))`;
// A plus keeps SQLite from the index of its column: there are few runs at work, but very many that are done.
const NEWEST_MAIN_RUN = `ifnull(
  (SELECT rowid FROM runs WHERE +thread_id = threads.id AND ${IS_MAIN_RUN} AND ${IS_LIVE} ${LATEST_RUN}),
  (SELECT rowid FROM runs WHERE thread_id = threads.id AND ${IS_MAIN_RUN} AND NOT (${IS_WITHDRAWN}) ${LATEST_RUN}))`;
const IS_OF_PERSON = whereRule("words", "person");
const PERSONS_PROMPT = `iif(latest.${IS_OF_PERSON}, latest.prompt, ifnull(
  (SELECT prompt FROM runs WHERE thread_id = threads.id AND ${IS_MAIN_RUN} AND ${IS_OF_PERSON} ${LATEST_RUN}),
  latest.prompt))`;
const HAS_RECAP = `
  EXISTS (SELECT 1 FROM runs JOIN run_artifacts ON run_id = runs.id
          WHERE thread_id = threads.id AND +runs.status = 'done' AND kind = '${RECAP}')`;

/** What the thread needs of the person although its answer does not say so, until they clear that from the lists. */
const UNSAID_NEED = `CASE
  WHEN json_extract(latest.response_classification_json, '$.dismissedAt') IS NOT NULL THEN NULL
  WHEN EXISTS (SELECT 1 FROM thread_goals WHERE thread_id = threads.id AND state = 'paused' AND dismissed_at IS NULL
               AND stop_reason = 'awaiting human acceptance') THEN 'acceptance'
  WHEN latest.status = 'done' AND (${hasLeft("refused")} OR latest.purpose = 'delivery' AND ${hasLeft("uncommitted")})
    THEN 'commit' END`;
const UNSAID_NEEDS: Readonly<Record<string, Pick<LatestRun, "attention" | "attentionSummary">>> = {
  /** Of its goal only such criteria are left as a person has to judge. */
  acceptance: { attention: "review", attentionSummary: "judge what is left of the goal" },
  /** Its last commit was refused and no repair follows, or a repair left its work uncommitted. */
  commit: { attention: "action", attentionSummary: "commit its changes, or see what refuses them" },
};

type LiveRun = {
  threadId: string;
  id: string;
  status: RunStatus;
  isAside: 0 | 1;
  ask: LatestRun["pendingAsk"];
};

export type ThreadSources = { database: Database; holds: Pick<ThreadHolds, "isHeld"> };

/** The threads that meet the condition, last changed first. */
export function selectThreadRows(
  { database, holds }: ThreadSources,
  condition: string,
  ...values: SQLInputValue[]
): ThreadRow[] {
  // In one pass, because lists of thousands of threads are read again at each change and few of them have live runs.
  const liveRuns = database.sqlite
    .prepare(
      `SELECT thread_id AS threadId, id, status, (${IS_ASIDE}) IS TRUE AS isAside,
         iif(status = 'running', pending_attention, NULL) AS ask FROM runs
       WHERE thread_id IN (SELECT id FROM threads WHERE ${condition}) AND ${IS_LIVE} ORDER BY submitted_at, rowid`,
    )
    .all(...values) as LiveRun[];
  const liveRunsOf = Map.groupBy(liveRuns, ({ threadId }) => threadId);
  const waking = new Set(
    database.sqlite
      .prepare(`SELECT thread_id AS id FROM thread_wakeups WHERE ${IS_AWAITED}`)
      .all()
      .map(({ id }) => id),
  );
  const whatGoesOn = (threadId: string, live: readonly LiveRun[]): ThreadGoesOn | null => {
    const work = live.filter(({ isAside }) => !isAside);
    if (holds.isHeld(threadId) || work.some(({ status }) => status !== "queued")) return "working";
    if (work.length > 0) return "queued";
    return waking.has(threadId) ? "later" : null;
  };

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

  const isMergedSince = (threadId: string, time: string) => {
    const { prDecisions, projectMergedAt = [] } = decisionsOf(threadId);
    return [...projectMergedAt, ...prDecisions.map(({ merged_at }) => merged_at)].some(
      (at) => at !== null && at >= time,
    );
  };

  return database.sqlite
    .prepare(
      `SELECT ${THREAD_COLUMNS}, latest.id AS runId, latest.status, latest.submitted_at AS submittedAt, ${PERSONS_PROMPT} AS prompt,
         latest.error_message AS error, latest.ended_at AS endedAt, latest.response_classification_json AS verdict, ${HAS_RECAP} AS hasRecap,
         ${UNSAID_NEED} AS unsaidNeed,
         ${hasLeft("uncommitted", "refused")} AS isUncommitted, ${hasLeft("unapplied")} AS isUnapplied
       FROM threads LEFT JOIN runs AS latest ON latest.rowid = ${NEWEST_MAIN_RUN}
       WHERE ${condition} ORDER BY threads.updated_at DESC, threads.id`,
    )
    .all(...values)
    .map((row) => {
      const { runId, status, submittedAt, prompt, error, verdict, hasRecap, isUncommitted, isUnapplied, ...rest } = row;
      const { endedAt, unsaidNeed, ...columns } = rest;
      const thread = toThread(columns);
      const live = liveRunsOf.get(thread.id) ?? [];
      const asking = live.find(({ ask }) => ask !== null);
      const pending = { pendingAsk: asking?.ask ?? null, pendingAskRunId: asking?.id ?? null };
      const latest = { id: runId, status, submittedAt, prompt, error, ...pending } as CalmRun;
      const classification: unknown = JSON.parse((verdict as string | null) ?? "null");
      const goesOn = whatGoesOn(thread.id, live);
      const need = attentionOf(thread.id, latest, classification);
      // Whether the result holds is seen once nothing follows it.
      const attention = need === "review" && goesOn ? null : need;
      const asked = { attention, attentionSummary: attention && responseAttentionSummary(classification) };
      const unsaid = attention || goesOn ? undefined : UNSAID_NEEDS[unsaidNeed as string];
      const isMerged = status === "error" && endedAt !== null && isMergedSince(thread.id, endedAt as string);
      return {
        ...thread,
        latestRun: runId === null ? null : { ...latest, isMergedSince: isMerged, ...asked, ...unsaid },
        hasRecap: hasRecap === 1,
        liveRunCount: live.length,
        goesOn,
        isUncommitted: isUncommitted === 1,
        isUnapplied: isUnapplied === 1,
        delivered: deliveredBy.get(thread.id) ?? [],
      };
    });
}
