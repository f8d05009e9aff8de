import { randomUUID } from "node:crypto";
import type { SQLOutputValue } from "node:sqlite";
import { Refusal } from "#shared/refusal.ts";
import type { AttachmentCopy } from "../attachments.ts";
import type { Database } from "../database.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import { Notifications } from "../notifications.ts";
import { PROJECT_REMOVED, ProjectRefused, Projects } from "../projects.ts";
import { IS_ENDED, IS_MAIN_RUN } from "../runs/run-kinds.ts";
import { copyRows } from "./copy-rows.ts";
import { THREAD_ID_IN_USE } from "./thread-starts.ts";

/** Declines a fork of a thread that has nothing to fork or cannot be duplicated. */
export class ForkRefused extends Refusal {}

export const FORK_SANDBOX_THREAD =
  "Only a thread that works in the folder itself can be forked: a sandbox thread’s copy cannot be duplicated yet.";
export const FORK_NOTHING_FINISHED = "This thread has no finished turn to fork yet.";

/** What a fork takes over: the finished turns and their files, each with the id that its copy gets. */
export type ThreadForkPlan = {
  sourceThreadId: string;
  /** From each run to its copy, in the thread's order. */
  runIds: Map<string, string>;
  attachments: AttachmentCopy[];
};

/** What a turn consists of beside its run, by table, with the columns whose text may name runs. */
const TURN_TABLES = {
  run_transcripts: ["transcript_json"],
  run_artifacts: ["payload_json"],
  thread_context_windows: ["handoff_json"],
  thread_history_entries: ["entry_key", "body"],
  thread_history_indexed_runs: [],
};

/**
 * Most events are pieces of a text that its part tells again as a whole. A finished turn reads the same without them, and
 * its copy takes a tenth of the time, in which the controller does nothing else.
 */
const IS_NOT_REPEATED = `seq NOT IN (
  SELECT seq FROM run_events JOIN (
    SELECT event_json ->> '$.data.partId' AS partId, max(seq) AS wholeAt FROM run_events
    WHERE run_id = ?1 AND event_json ->> '$.kind' = 'message.part' GROUP BY partId
  ) ON partId = event_json ->> '$.data.partId' AND seq < wholeAt
  WHERE run_id = ?1 AND event_json ->> '$.kind' = 'message.part.delta'
) ORDER BY seq`;

const UUID = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/gi;

/** Chooses what a fork of the thread takes over. The files have to be copied before the fork is committed. */
export function planThreadFork({ sqlite }: Database, sourceThreadId: string): ThreadForkPlan {
  const source = sqlite.prepare("SELECT place FROM threads WHERE id = ?").get(sourceThreadId);
  if (!source) throw new Error("Thread not found.");
  if (source["place"] !== "directory") throw new ForkRefused(FORK_SANDBOX_THREAD);
  const finished = sqlite
    .prepare(`SELECT id FROM runs WHERE thread_id = ? AND ${IS_MAIN_RUN} AND ${IS_ENDED} ORDER BY submitted_at, rowid`)
    .all(sourceThreadId);
  if (finished.length === 0) throw new ForkRefused(FORK_NOTHING_FINISHED);

  const runIds = new Map(finished.map(({ id }) => [id as string, randomUUID() as string]));
  const attachmentsOf = sqlite.prepare("SELECT id FROM run_attachments WHERE run_id = ? ORDER BY ordinal");
  const attachments = [...runIds].flatMap(([fromRunId, toRunId]) =>
    attachmentsOf.all(fromRunId).map(({ id }) => ({ fromRunId, fromId: id as string, toRunId, toId: randomUUID() })),
  );
  return { sourceThreadId, runIds, attachments };
}

/** Writes the planned fork as a new thread. Its source stays as it is. */
export function commitThreadFork(database: Database, plan: ThreadForkPlan, threadId: string, title: string): void {
  const { sourceThreadId, runIds, attachments } = plan;
  const copyIds = new Map([...runIds].map(([from, to]) => [from.toLowerCase(), to]));
  const renamed = (text: SQLOutputValue) =>
    typeof text === "string" ? text.replace(UUID, (id) => copyIds.get(id.toLowerCase()) ?? id) : text;
  const renamedIn = (columns: string[]) =>
    Object.fromEntries(
      columns.map((column) => [column, (row: Record<string, SQLOutputValue>) => renamed(row[column]!)]),
    );

  database.transaction(() => {
    const projectOf = database.sqlite.prepare("SELECT project_id AS id FROM threads WHERE id = ?");
    if (projectOf.get(threadId)) throw new IdempotencyConflict(THREAD_ID_IN_USE);
    const project = projectOf.get(sourceThreadId);
    if (!project) throw new Error("Thread not found.");
    if (new Projects(database).get(project["id"] as string).removedAt) throw new ProjectRefused(PROJECT_REMOVED);

    const notifications = new Notifications(database);
    const now = new Date().toISOString();
    copyRows(database, "threads", "id = ?", [sourceThreadId], {
      id: threadId,
      title,
      title_source: "user",
      created_at: now,
      updated_at: now,
      archived_at: null,
      starred_at: null,
      pinned_at: null,
      starter_kind: null,
      agent_slug: null,
    });
    for (const [fromRunId, toRunId] of runIds) {
      copyRows(database, "runs", "id = ?", [fromRunId], {
        id: toRunId,
        thread_id: threadId,
        ...renamedIn(["intent_json"]),
        // The turn is over, and its engine, its delivery and its side conversation belong to the source.
        pending_attention: null,
        pending_attention_token: null,
        queue_hold_token: null,
        queue_hold_until: null,
        suspend_checkpoint_json: null,
        engine_dispatch_key: null,
        daemon_cursor: null,
        contextual_followup_of_run_id: null,
        delivery_checked: 1,
      });
      // The end of a copied turn is no news.
      notifications.settle(`run:${toRunId}`);
      let seq = 0;
      copyRows(database, "run_events", `run_id = ?1 AND ${IS_NOT_REPEATED}`, [fromRunId], {
        run_id: toRunId,
        seq: () => ++seq,
        ...renamedIn(["event_json", "source_key"]),
      });
      database.sqlite.prepare("UPDATE runs SET next_seq = ? WHERE id = ?").run(seq, toRunId);
      for (const [table, naming] of Object.entries(TURN_TABLES)) {
        copyRows(database, table, "run_id = ?", [fromRunId], {
          run_id: toRunId,
          // Not every one of the tables has these two.
          thread_id: threadId,
          id: () => randomUUID(),
          ...renamedIn(naming),
        });
      }
    }
    for (const { fromId, toId, toRunId } of attachments)
      copyRows(database, "run_attachments", "id = ?", [fromId], { id: toId, run_id: toRunId });
  });
}
