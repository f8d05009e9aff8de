import { randomUUID } from "node:crypto";
import type { DatabaseSync, SQLInputValue, SQLOutputValue } from "node:sqlite";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { ShellEnv } from "#shared/product/shell-env.ts";
import { shellEnvSchema } from "#shared/product/shell-env.ts";
import { canonicalJson, requestHash } from "../canonical-json.ts";
import type { Database } from "../database.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import type { Run } from "./run.ts";
import { RUN_COLUMNS, storedIntent, toRun } from "./run.ts";
import { IS_LIVE, IS_MAIN_RUN, IS_NO_ASIDE, WORKER_BOT_SLUG } from "./run-kinds.ts";
import type { InsertAttachmentRows, StagedAttachment } from "./staged-attachment.ts";

/** What each status may become; one that leads nowhere is an end. */
const NEXT: Record<RunStatus, readonly RunStatus[]> = {
  queued: ["preparing", "cancelled", "error"],
  preparing: ["running", "error", "cancelled"],
  running: ["done", "error", "cancelled"],
  done: [],
  error: [],
  cancelled: [],
};

const REMEMBERED_SHELL_ENVS = 200;

/** A run, and whether the request only repeated the one that had made it. */
export type AcceptedRun = { run: Run; replay: boolean };

/** A run with what its record leaves out. */
export type ConversationRow = {
  run: Run;
  engineId: string | null;
  model: string | null;
  queueIntent: QueueIntent | null;
};

type NewRun = {
  id: string;
  threadId: string;
  requestHash: string;
  intent: RunIntent;
  status: "queued" | "preparing" | "running";
  parentRunId?: string;
  botSlug?: string;
  contextualFollowupOfRunId?: string | null;
};

/** The ground floor of `Runs`: accepting a run, moving it along its statuses, and finding it again. */
export abstract class RunRecords {
  /** Called when a run's end is committed. It must not throw. */
  onEnded: (runId: string) => void = () => {};
  /** Called when a worker's end is committed. It must not throw. */
  onWorkerEnded: (runId: string) => void = () => {};

  protected readonly database: Database;
  protected readonly sqlite: DatabaseSync;
  readonly #insertAttachmentRows: InsertAttachmentRows;
  /** The whole environments of the latest prompts. They may hold secrets, so they are never stored. */
  readonly #shellEnvs = new Map<string, ShellEnv>();

  constructor(database: Database, insertAttachmentRows: InsertAttachmentRows) {
    this.database = database;
    this.sqlite = database.sqlite;
    this.#insertAttachmentRows = insertAttachmentRows;
  }

  /** Ends the workers that outlive their main run, each in a transaction of its own. Gives their ids. */
  abstract endWorkersOf(parentRunId: string, parentStatus: RunStatus): string[];

  get(id: string): Run {
    const run = this.find(id);
    if (!run) throw new Error("Run not found.");
    return run;
  }

  find(id: string): Run | null {
    return this.select("id = ?", id)[0] ?? null;
  }

  newId(): string {
    return randomUUID();
  }

  /** The thread's main runs, oldest first. */
  listForThread(threadId: string): Run[] {
    return this.select(`thread_id = ? AND ${IS_MAIN_RUN}`, threadId);
  }

  /** Every run of the thread, oldest first. */
  listAllForThread(threadId: string): Run[] {
    return this.select("thread_id = ?", threadId);
  }

  /** Every run of the thread, newest first. */
  listForConversation(threadId: string): ConversationRow[] {
    return this.#rows(
      `SELECT engine_id, model, queue_intent, ${RUN_COLUMNS} FROM runs
       WHERE thread_id = ? ORDER BY submitted_at DESC, rowid DESC`,
      threadId,
    ).map(
      ([engineId, model, queueIntent, ...run]) =>
        ({ run: toRun(run), engineId, model, queueIntent }) as ConversationRow,
    );
  }

  /** The thread's live runs of every kind, oldest first. */
  liveIds(threadId: string): string[] {
    return this.selectIds(`thread_id = ? AND ${IS_LIVE}`, threadId);
  }

  /** Whether anything but an aside is live in the thread, so that a new prompt has to queue. */
  hasActive(threadId: string): boolean {
    return this.exists(`thread_id = ? AND ${IS_LIVE} AND ${IS_NO_ASIDE}`, threadId);
  }

  /** Whether a run besides the given one, asides left out, may be writing to the thread's files. */
  hasWorkingBesides(threadId: string, runId: string): boolean {
    const isWorking = "status IN ('preparing', 'running')";
    return this.exists(`thread_id = ? AND id <> ? AND ${isWorking} AND ${IS_NO_ASIDE}`, threadId, runId);
  }

  /**
   * Accepts a main run, or finds the one that the same request made before. The caller holds the transaction
   * and has checked the intent.
   */
  insert(
    runId: string,
    threadId: string,
    intent: RunIntent,
    attachments: readonly StagedAttachment[] = [],
  ): AcceptedRun {
    const hash = hashWithFiles({ threadId, intent: storedIntent(intent) }, attachments);
    const earlier = this.findRepeated(runId, hash, intent);
    if (earlier) return { run: earlier, replay: true };
    this.assertThreadTakesPrompts(threadId);

    const status = this.hasActive(threadId) ? "queued" : "preparing";
    const run = this.add({ id: runId, threadId, requestHash: hash, intent, status }, attachments);
    this.sqlite.prepare("UPDATE threads SET updated_at = ? WHERE id = ?").run(run.submittedAt, threadId);
    return { run, replay: false };
  }

  /**
   * Moves a run along its statuses; a move to the status that it has changes nothing. The model is the one that the
   * engine names at the end. This opens a transaction of its own.
   */
  transition(runId: string, to: RunStatus, errorMessage?: string, model?: string): Run {
    const isEnd = NEXT[to].length === 0;
    const moved = this.database.transaction(() => {
      const run = this.get(runId);
      if (run.status === to) return null;
      if (!NEXT[run.status].includes(to)) throw new Error(`A ${run.status} run cannot become ${to}.`);
      const now = new Date().toISOString();
      this.sqlite
        .prepare(
          `UPDATE runs SET status = :to, started_at = coalesce(:startedAt, started_at),
             ended_at = coalesce(:endedAt, ended_at), error_message = coalesce(:errorMessage, error_message),
             model = coalesce(:model, model), pending_attention = iif(:endedAt IS NULL, pending_attention, NULL),
             pending_attention_token = iif(:endedAt IS NULL, pending_attention_token, NULL)
           WHERE id = :runId`,
        )
        .run({
          runId,
          to,
          startedAt: to === "running" ? now : null,
          endedAt: isEnd ? now : null,
          errorMessage: errorMessage ?? null,
          model: isEnd && model ? model : null,
        });
      return run;
    });
    if (moved && isEnd) {
      this.onEnded(runId);
      if (!moved.parentRunId) this.endWorkersOf(runId, to);
      else if (moved.botSlug === WORKER_BOT_SLUG) this.onWorkerEnded(runId);
    }
    return this.get(runId);
  }

  /** Ends, when the controller starts, what was accepted and never reached an engine. Gives how many runs that were. */
  failUnstarted(message: string): number {
    const { changes } = this.sqlite
      .prepare(
        `UPDATE runs SET status = 'error', error_message = ?, ended_at = ?
         WHERE parent_run_id IS NULL AND status IN ('queued', 'preparing') AND engine_dispatch_key IS NULL`,
      )
      .run(message, new Date().toISOString());
    return Number(changes);
  }

  /** Stores how far the engine's output has been read. */
  saveDaemonCursor(runId: string, cursor: number): void {
    this.sqlite.prepare("UPDATE runs SET daemon_cursor = ? WHERE id = ?").run(cursor, runId);
  }

  /** Keeps a prompt's whole shell environment until 200 later ones have come. */
  rememberShellEnv(runId: string, env: ShellEnv | undefined): void {
    if (!env) return;
    this.#shellEnvs.delete(runId);
    this.#shellEnvs.set(runId, env);
    const [oldest] = this.#shellEnvs.keys();
    if (this.#shellEnvs.size > REMEMBERED_SHELL_ENVS) this.#shellEnvs.delete(oldest!);
  }

  /** The shell environment that the run was sent with, or what is stored of it. */
  shellEnvOf(run: Run): ShellEnv | undefined {
    return this.#shellEnvs.get(run.id) ?? run.intent.shellEnv;
  }

  /** The shell environment for a run that was sent without one: that of the thread's newest prompt that had one. */
  latestShellEnv(threadId: string): ShellEnv | undefined {
    const latest = this.sqlite
      .prepare(
        `SELECT id, json_extract(intent_json, '$.shellEnv') AS env FROM runs
         WHERE thread_id = ? AND parent_run_id IS NULL AND env IS NOT NULL
         ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
      )
      .get(threadId) as { id: string; env: string } | undefined;
    if (!latest) return undefined;
    return this.#shellEnvs.get(latest.id) ?? shellEnvSchema.safeParse(JSON.parse(latest.env)).data;
  }

  /** The runs that meet the condition, oldest first. */
  protected select(condition: string, ...values: SQLInputValue[]): Run[] {
    return this.#rows(`SELECT ${RUN_COLUMNS} FROM runs WHERE ${condition} ORDER BY submitted_at, rowid`, ...values).map(
      toRun,
    );
  }

  #rows(query: string, ...values: SQLInputValue[]): SQLOutputValue[][] {
    const statement = this.sqlite.prepare(query);
    statement.setReturnArrays(true);
    return statement.all(...values) as unknown as SQLOutputValue[][];
  }

  /** The ids of the runs that meet the condition, oldest first. */
  protected selectIds(condition: string, ...values: SQLInputValue[]): string[] {
    return this.sqlite
      .prepare(`SELECT id FROM runs WHERE ${condition} ORDER BY submitted_at, rowid`)
      .all(...values)
      .map(({ id }) => id as string);
  }

  protected exists(condition: string, ...values: SQLInputValue[]): boolean {
    return this.sqlite.prepare(`SELECT 1 FROM runs WHERE ${condition} LIMIT 1`).get(...values) !== undefined;
  }

  /** The run that this very request made before, or null when its id is new. */
  protected findRepeated(runId: string, hash: string, intent: RunIntent): Run | null {
    const stored = this.sqlite.prepare("SELECT request_hash AS hash FROM runs WHERE id = ?").get(runId);
    if (!stored) return null;
    if (stored["hash"] !== hash) throw new IdempotencyConflict("This run id already belongs to a different request.");
    this.rememberShellEnv(runId, intent.shellEnv);
    return this.get(runId);
  }

  protected assertThread(threadId: string): { archivedAt: string | null } {
    const thread = this.sqlite.prepare("SELECT archived_at AS archivedAt FROM threads WHERE id = ?").get(threadId);
    if (!thread) throw new Error("Thread not found.");
    return thread as { archivedAt: string | null };
  }

  protected assertThreadTakesPrompts(threadId: string): void {
    if (this.assertThread(threadId).archivedAt) throw new Error("This thread is archived. Restore it to continue.");
  }

  /** Writes a new run with its files, submitted now. */
  protected add(run: NewRun, attachments: readonly StagedAttachment[] = []): Run {
    const { id, intent, status } = run;
    const now = new Date().toISOString();
    const row = {
      id,
      thread_id: run.threadId,
      request_hash: run.requestHash,
      intent_json: canonicalJson(storedIntent(intent)),
      status,
      engine_id: intent.engineId ?? null,
      model: intent.model ?? null,
      mode: intent.mode ?? null,
      // A bot's mode is part of its task, and nothing classifies it.
      mode_source: run.botSlug ? "user_picked" : (intent.modeSource ?? null),
      prompt: intent.prompt,
      queue_intent: intent.queueIntent ?? null,
      submitted_at: now,
      started_at: status === "running" ? now : null,
      parent_run_id: run.parentRunId ?? null,
      bot_slug: run.botSlug ?? null,
      contextual_followup_of_run_id: run.contextualFollowupOfRunId ?? null,
    };
    const columns = Object.keys(row);
    const values = columns.map((column) => `:${column}`);
    this.sqlite.prepare(`INSERT INTO runs (${columns.join(", ")}) VALUES (${values.join(", ")})`).run(row);
    this.#insertAttachmentRows(this.database, id, attachments);
    this.rememberShellEnv(id, intent.shellEnv);
    return this.get(id);
  }
}

/** The request's hash, which covers the files as they were sent. */
export function hashWithFiles(request: object, attachments: readonly StagedAttachment[]): string {
  const digests = attachments.map(({ digest }) => digest);
  return requestHash(digests.length > 0 ? { ...request, attachments: digests } : request);
}
