import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_ENDED } from "../runs/run-kinds.ts";
import type { TarnClock } from "./clock.ts";
import { DAY_MS } from "./clock.ts";
import { IS_OPEN_SCOPE } from "./scopes.ts";

/** What asked for a turn: the person's message, a worker's news, the schedule, or "Run now". */
export type TurnOrigin = "human" | "worker" | "scheduled" | "manual";

/** One reply of Tarn in a scope's conversation, from the wish for it to its end. */
export type TarnTurn = {
  id: string;
  /** Grows with each turn that is queued. */
  row: number;
  scopeKey: string;
  projectId: string;
  topicId: string | null;
  /** The post that it answers. */
  postId: string;
  /** The person's newest post when it was queued: the direction that it works under. */
  humanPostId: string | null;
  status: "pending" | "running" | "answered" | "failed";
  origin: TurnOrigin;
  /** The hidden thread and the run that carry it. */
  threadId: string | null;
  runId: string | null;
  cycleId: string | null;
  /** Of the settings that it works under; null while nobody has looked at them. */
  autonomyRevision: number | null;
  /** How many tries there were before. */
  retryAttempt: number;
  /** Why it failed, or why the try before it did. */
  error: string | null;
  notBefore: string | null;
  createdAt: string;
};

export type NewTurn = Pick<TarnTurn, "scopeKey" | "postId" | "humanPostId" | "origin"> & {
  id?: string;
  request?: { id: string; hash: string };
  retryAttempt?: number;
  error?: string | null;
  notBefore?: string | null;
};

const MOST_CANDIDATES = 25;

const COLUMNS = `
  turn.id, turn.rowid AS row, turn.scope_key AS scopeKey, scope.project_id AS projectId, scope.topic_id AS topicId,
  turn.post_id AS postId, turn.human_post_id AS humanPostId, turn.status, turn.origin, turn.thread_id AS threadId,
  turn.run_id AS runId, turn.cycle_id AS cycleId, turn.autonomy_revision AS autonomyRevision,
  turn.retry_attempt AS retryAttempt, turn.error, turn.not_before AS notBefore, turn.created_at AS createdAt`;

/** A turn that may start now. None waits longer than a day, unless the clock was set back since. */
const isDue = (turn: string) =>
  `${turn}.status = 'pending'
   AND (${turn}.not_before IS NULL OR ${turn}.not_before <= :now OR ${turn}.not_before > :inTwoDays)`;

/** Lower first. */
const rank = (turn: string) =>
  `CASE ${turn}.origin WHEN 'manual' THEN 0 WHEN 'human' THEN 1 WHEN 'worker' THEN 2 ELSE 3 END`;

/** The turns of all scopes. Each scope has at most one that runs. */
export class TurnQueue {
  readonly #sqlite: Connection;
  readonly #clock: TarnClock;

  constructor({ database, clock }: { database: Database; clock: TarnClock }) {
    this.#sqlite = database.sqlite;
    this.#clock = clock;
  }

  add({ id = randomUUID(), request, ...turn }: NewTurn): string {
    this.#sqlite
      .prepare(
        `INSERT INTO tarn_turns (id, scope_key, post_id, human_post_id, request_id, request_hash, origin,
           retry_attempt, error, not_before, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        id,
        turn.scopeKey,
        turn.postId,
        turn.humanPostId,
        request?.id ?? null,
        request?.hash ?? null,
        turn.origin,
        turn.retryAttempt ?? 0,
        turn.error ?? null,
        turn.notBefore ?? null,
        this.#clock.instant(),
      );
    return id;
  }

  get(id: string): TarnTurn | null {
    return this.#select("WHERE turn.id = ?", id)[0] ?? null;
  }

  ofRun(runId: string): TarnTurn | null {
    return this.#select("WHERE turn.run_id = ?", runId)[0] ?? null;
  }

  newest(scopeKey: string): TarnTurn | null {
    return this.#select("WHERE turn.scope_key = ? ORDER BY turn.rowid DESC LIMIT 1", scopeKey)[0] ?? null;
  }

  /** Up to which turn a prompt that is written now has seen the scope's. */
  newestRow(scopeKey: string): number {
    const row = this.#sqlite.prepare("SELECT max(rowid) AS row FROM tarn_turns WHERE scope_key = ?").get(scopeKey);
    return (row?.["row"] as number | null) ?? 0;
  }

  /** What a request with this id posted before. */
  ofRequest(requestId: string): { hash: string; topicId: string; postId: string } | null {
    const row = this.#sqlite
      .prepare(
        `SELECT request_hash AS hash, topic_id AS topicId, post_id AS postId
         FROM tarn_turns JOIN forum_posts ON forum_posts.id = post_id WHERE request_id = ?`,
      )
      .get(requestId);
    return (row as { hash: string; topicId: string; postId: string } | undefined) ?? null;
  }

  answersPost(postId: string): boolean {
    return this.#sqlite.prepare("SELECT 1 FROM tarn_turns WHERE post_id = ? LIMIT 1").get(postId) !== undefined;
  }

  hasRunning(scopeKey: string): boolean {
    const running = this.#sqlite.prepare("SELECT 1 FROM tarn_turns WHERE scope_key = ? AND status = 'running'");
    return running.get(scopeKey) !== undefined;
  }

  /** Whether a turn may start now, or one of that origin. */
  hasDue(scopeKey: string, origin: TurnOrigin | null = null): boolean {
    const due = this.#sqlite.prepare(
      `SELECT 1 FROM tarn_turns AS turn
       WHERE scope_key = :scopeKey AND origin = ifnull(:origin, origin) AND ${isDue("turn")} LIMIT 1`,
    );
    return due.get({ scopeKey, origin, ...this.#times() }) !== undefined;
  }

  countPending(scopeKey: string): number {
    const pending = this.#sqlite.prepare(
      "SELECT count(*) AS count FROM tarn_turns WHERE scope_key = ? AND status = 'pending'",
    );
    return pending.get(scopeKey)!["count"] as number;
  }

  /**
   * What may start now, the longest waiting first: of each scope without a running turn the newest of its best origin.
   * Those of a removed project wait until its folder is opened again.
   */
  candidates(): TarnTurn[] {
    return this.#sqlite
      .prepare(
        `SELECT ${COLUMNS} FROM tarn_turns AS turn JOIN tarn_scopes AS scope USING (scope_key)
         WHERE ${IS_OPEN_SCOPE} AND ${isDue("turn")} AND NOT EXISTS (
           SELECT 1 FROM tarn_turns AS other WHERE other.scope_key = turn.scope_key AND (
             other.status = 'running' OR ${isDue("other")} AND
               (${rank("other")}, turn.created_at, turn.rowid) < (${rank("turn")}, other.created_at, other.rowid)))
         ORDER BY turn.created_at, turn.rowid LIMIT ${MOST_CANDIDATES}`,
      )
      .all(this.#times()) as TarnTurn[];
  }

  /** Notes where a turn runs. False when it is no longer pending: its start must be undone then. */
  bind(id: string, threadId: string, runId: string): boolean {
    const { changes } = this.#sqlite
      .prepare(
        "UPDATE tarn_turns SET status = 'running', thread_id = ?, run_id = ? WHERE id = ? AND status = 'pending'",
      )
      .run(threadId, runId, id);
    return changes === 1;
  }

  /** Notes the review that the turn carries out, and the settings under which. */
  setCycle(id: string, cycleId: string, autonomyRevision: number): void {
    this.#sqlite
      .prepare("UPDATE tarn_turns SET cycle_id = ?, autonomy_revision = ? WHERE id = ?")
      .run(cycleId, autonomyRevision, id);
  }

  /** Ends a turn that another one's prompt covers. */
  cover(id: string): void {
    this.#sqlite
      .prepare("UPDATE tarn_turns SET status = 'answered', finished_at = ? WHERE id = ? AND status = 'pending'")
      .run(this.#clock.instant(), id);
  }

  /** Ends a turn that could not start. False when it is no longer pending. */
  failPending(id: string, error: string): boolean {
    const { changes } = this.#sqlite
      .prepare(
        "UPDATE tarn_turns SET status = 'failed', error = ?, finished_at = ? WHERE id = ? AND status = 'pending'",
      )
      .run(error, this.#clock.instant(), id);
    return changes === 1;
  }

  /** Ends the turn of a run: answered, or failed for the reason that is given. */
  end(runId: string, error: string | null): void {
    this.#sqlite
      .prepare("UPDATE tarn_turns SET status = ?, error = ?, finished_at = ? WHERE run_id = ? AND status = 'running'")
      .run(error === null ? "answered" : "failed", error, this.#clock.instant(), runId);
  }

  /** The post in which the turn of a run answered, or null. */
  replyOf(runId: string): string | null {
    const reply = this.#sqlite.prepare("SELECT id FROM forum_posts WHERE source_run_id = ? LIMIT 1").get(runId);
    return (reply?.["id"] as string | undefined) ?? null;
  }

  /** The runs of turns that still count as running although their run is over. */
  endedRunIds(): string[] {
    return this.#sqlite
      .prepare(
        `SELECT run_id AS id FROM tarn_turns AS turn
         WHERE status = 'running' AND EXISTS (SELECT 1 FROM runs WHERE id = turn.run_id AND ${IS_ENDED})`,
      )
      .all()
      .map(({ id }) => id as string);
  }

  #select(which: string, value: SQLInputValue): TarnTurn[] {
    return this.#sqlite
      .prepare(`SELECT ${COLUMNS} FROM tarn_turns AS turn JOIN tarn_scopes AS scope USING (scope_key) ${which}`)
      .all(value) as TarnTurn[];
  }

  #times() {
    return { now: this.#clock.instant(), inTwoDays: this.#clock.instant(2 * DAY_MS) };
  }
}
