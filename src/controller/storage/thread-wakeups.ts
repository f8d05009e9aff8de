import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import { WakeupRefused } from "#lib/thread-wakeups/refused.ts";
import type { Wakeup, WakeupPlan, WakeupState } from "#lib/thread-wakeups/wakeup.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";
import { PROJECTS_WITHOUT_FOLDER } from "./projects.ts";
import type { Run } from "./runs/run.ts";
import { IS_MAIN_RUN } from "./runs/run-kinds.ts";

const THREAD_SCHEDULE_LIMIT = 5;
const OWNER_ACTIVE_LIMIT = 100;

const COLUMNS = `
  id, thread_id AS threadId, kind, reason, prompt, created_by_run_id AS createdByRunId, next_fire_at AS nextFireAt,
  recurrence_json AS recurrence, max_occurrences AS maxOccurrences, occurrences, expires_at AS expiresAt, state,
  ended_reason AS endedReason, last_fired_at AS lastFiredAt, last_run_id AS lastRunId, created_at AS createdAt`;

/** One that was taken back before it began changes nothing. */
const IS_PROMPT_OF_PERSON = `${IS_MAIN_RUN} AND prompt_origin = 'manual'
  AND NOT (status = 'cancelled' AND started_at IS NULL)`;

const CAN_FIRE = `state = 'pending'
  AND thread_id NOT IN (SELECT id FROM threads WHERE project_id IN (${PROJECTS_WITHOUT_FOLDER}))`;

/** The thread waits for it. After a prompt of the person it waits no longer, and the wake-up does not come. */
export const IS_AWAITED = `state = 'pending' AND kind = 'wakeup' AND NOT EXISTS (
  SELECT 1 FROM runs WHERE thread_id = thread_wakeups.thread_id AND ${IS_PROMPT_OF_PERSON}
    AND submitted_at > thread_wakeups.created_at)`;

type FireClaim = {
  runId: string;
  firedAt: Date;
  /** Null when this fire is the last. */
  nextFireAt: string | null;
  endedReason: string;
};

/**
 * The wake-ups and schedules of every thread; those that have ended stay on record. A change names the time that it
 * acts on, so that whoever acts on an older one changes nothing.
 */
export class LocalThreadWakeups {
  readonly #database: Database;
  readonly #sqlite: Connection;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
  }

  get(id: string): Wakeup | null {
    return this.#select("id = ?", id)[0] ?? null;
  }

  /** What is still to come on the thread, or on all of them, the soonest first. */
  pending(threadId: string | null = null): Wakeup[] {
    return this.#select(
      `(${IS_AWAITED} OR state = 'pending' AND kind = 'schedule') AND thread_id = ifnull(?, thread_id)
       ORDER BY next_fire_at, created_at, rowid`,
      threadId,
    );
  }

  /** The wake-up for which the thread waits. */
  awaited(threadId: string): Wakeup | null {
    return this.#select(`${IS_AWAITED} AND thread_id = ?`, threadId)[0] ?? null;
  }

  /** The wake-up that does not come because this prompt of the person came first. */
  endedBy({ id, threadId }: Pick<Run, "id" | "threadId">): Wakeup | null {
    const first = `SELECT id FROM runs WHERE thread_id = thread_wakeups.thread_id AND ${IS_PROMPT_OF_PERSON}
      AND submitted_at > thread_wakeups.created_at ORDER BY submitted_at, rowid LIMIT 1`;
    const ended = `state = 'pending' AND kind = 'wakeup' AND thread_id = ? AND (${first}) = ?`;
    return this.#select(ended, threadId, id)[0] ?? null;
  }

  /** What should have fired by now, the soonest first. */
  due(now: Date): Wakeup[] {
    return this.#select(`${CAN_FIRE} AND next_fire_at <= ? ORDER BY next_fire_at`, now.toISOString());
  }

  /** When the next one after that time is due. */
  nextDueAt(after: Date): string | null {
    const next = `SELECT min(next_fire_at) AS at FROM thread_wakeups WHERE ${CAN_FIRE} AND next_fire_at > ?`;
    return this.#sqlite.prepare(next).get(after.toISOString())!["at"] as string | null;
  }

  /** Sets the one wake-up of the thread, in place of the one that it had. */
  setWakeup(threadId: string, runId: string, plan: WakeupPlan): { wakeup: Wakeup; replaced: Wakeup | null } {
    if (plan.kind !== "wakeup") throw new Error("setWakeup takes a wake-up plan.");
    return this.#database.atomically(() => {
      const replaced = this.cancelWakeup(threadId, "replaced by a newer wake-up");
      return { wakeup: this.#insert(threadId, runId, plan), replaced };
    });
  }

  createSchedule(threadId: string, runId: string, plan: WakeupPlan): Wakeup {
    if (plan.kind !== "schedule") throw new Error("createSchedule takes a schedule plan.");
    return this.#database.atomically(() => {
      const count = this.#count("kind = 'schedule' AND thread_id = ?", threadId);
      if (count >= THREAD_SCHEDULE_LIMIT)
        throw new WakeupRefused(
          `This thread already has ${count} schedules, the most it may have. Cancel one first (thread_schedule action=list shows them).`,
          409,
        );
      return this.#insert(threadId, runId, plan);
    });
  }

  /** Null when there was nothing to end, also when it belongs to another thread than the one given. */
  cancel(id: string, { threadId = null, reason = "cancelled" }: { threadId?: string | null; reason?: string } = {}) {
    return this.#end("id = :id AND thread_id = ifnull(:threadId, thread_id)", { id, threadId, reason });
  }

  cancelWakeup(threadId: string, reason: string): Wakeup | null {
    return this.#end("thread_id = :threadId AND kind = 'wakeup'", { threadId, reason });
  }

  /** Ends all that is still to come on the thread. */
  cancelAll(threadId: string, reason: string): void {
    this.#end("thread_id = :threadId", { threadId, reason });
  }

  /** Whether the thread got a prompt from the person after that time. */
  personPromptedSince(threadId: string, since: string): boolean {
    const prompt = `SELECT 1 FROM runs
      WHERE thread_id = ? AND ${IS_PROMPT_OF_PERSON} AND submitted_at > ? LIMIT 1`;
    return this.#sqlite.prepare(prompt).get(threadId, since) !== undefined;
  }

  /** Counts the fire as the run's. The caller inserts that run in the same transaction. */
  claimFire(wakeup: Wakeup, { runId, firedAt, nextFireAt, endedReason }: FireClaim): boolean {
    return this.#move(
      wakeup,
      `occurrences = occurrences + 1, last_fired_at = :firedAt, last_run_id = :runId, next_fire_at = :nextFireAt,
       state = iif(:nextFireAt IS NULL, 'done', state), ended_reason = iif(:nextFireAt IS NULL, :endedReason, NULL)`,
      { runId, firedAt: firedAt.toISOString(), nextFireAt, endedReason },
    );
  }

  /** Ends what is due without a run. */
  drop(wakeup: Wakeup, state: Exclude<WakeupState, "pending" | "done">, reason: string): boolean {
    const assignments = "state = :state, ended_reason = :reason, next_fire_at = NULL";
    return this.#move(wakeup, assignments, { state, reason });
  }

  /** Leaves out what is due. */
  skip(wakeup: Wakeup, nextFireAt: string): boolean {
    return this.#move(wakeup, "next_fire_at = :nextFireAt", { nextFireAt });
  }

  #insert(threadId: string, runId: string, plan: WakeupPlan): Wakeup {
    const count = this.#count("1");
    if (count >= OWNER_ACTIVE_LIMIT)
      throw new WakeupRefused(
        `This device already has ${count} pending wake-ups and schedules, the most it may have. Cancel some first.`,
        409,
      );
    const id = randomUUID();
    const { kind, reason, prompt, nextFireAt, recurrence, maxOccurrences, expiresAt } = plan;
    this.#sqlite
      .prepare(
        `INSERT INTO thread_wakeups (id, thread_id, kind, reason, prompt, created_by_run_id, next_fire_at,
           recurrence_json, max_occurrences, expires_at, created_at, updated_at)
         VALUES (:id, :threadId, :kind, :reason, :prompt, :runId, :nextFireAt,
           :recurrence, :maxOccurrences, :expiresAt, :now, :now)`,
      )
      .run({
        id,
        threadId,
        kind,
        reason,
        prompt,
        runId,
        nextFireAt,
        recurrence: recurrence && JSON.stringify(recurrence),
        maxOccurrences,
        expiresAt,
        now: new Date().toISOString(),
      });
    return this.get(id)!;
  }

  #end(condition: string, params: Record<string, SQLInputValue>): Wakeup | null {
    const row = this.#sqlite
      .prepare(
        `UPDATE thread_wakeups SET state = 'cancelled', ended_reason = :reason, next_fire_at = NULL, updated_at = :now
         WHERE state = 'pending' AND ${condition} RETURNING ${COLUMNS}`,
      )
      .get({ ...params, now: new Date().toISOString() });
    return row ? toWakeup(row) : null;
  }

  #move({ id, nextFireAt: due }: Wakeup, assignments: string, params: Record<string, SQLInputValue>): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE thread_wakeups SET ${assignments}, updated_at = :now
         WHERE id = :id AND state = 'pending' AND next_fire_at = :due`,
      )
      .run({ ...params, id, due, now: new Date().toISOString() });
    return changes === 1;
  }

  #count(condition: string, ...params: SQLInputValue[]): number {
    const count = `SELECT count(*) AS count FROM thread_wakeups WHERE state = 'pending' AND ${condition}`;
    return this.#sqlite.prepare(count).get(...params)!["count"] as number;
  }

  #select(condition: string, ...params: SQLInputValue[]): Wakeup[] {
    return this.#sqlite
      .prepare(`SELECT ${COLUMNS} FROM thread_wakeups WHERE ${condition}`)
      .all(...params)
      .map(toWakeup);
  }
}

function toWakeup(row: Record<string, unknown>): Wakeup {
  return { ...row, recurrence: JSON.parse((row["recurrence"] as string | null) ?? "null") } as Wakeup;
}
