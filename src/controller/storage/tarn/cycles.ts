import { randomUUID } from "node:crypto";
import type { TarnAutonomyView, TarnCycle } from "#ipc/tarn-autonomy.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { cutText } from "#shared/cut-text.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { TarnClock } from "./clock.ts";
import { finalMessageOf } from "./final-message.ts";
import type { TurnOrigin } from "./turn-queue.ts";

const AUTOMATIC_LIMIT = 20;
const HUMAN_LIMIT = 50;

const MOST_SHOWN = 20;
const SUMMARY_LENGTH = 500;

export type CycleCounts = TarnAutonomyView["status"]["cycles24h"];

/** The review that a run carries out. */
export type RunningCycle = {
  id: string;
  scopeKey: string;
  turnId: string;
  eventId: string | null;
  origin: TurnOrigin;
  status: TarnCycle["status"];
  settingsRevision: number;
  /** Null again when its run was not let in. */
  startedAt: string | null;
  error: string | null;
};

/** When a review began, and the state of the work that it began with. */
export type CycleStart = { startedAt: string; snapshotHash: string | null };

const START = "started_at AS startedAt, snapshot_hash AS snapshotHash";

type NewCycle = {
  scopeKey: string;
  turnId?: string;
  eventId?: string;
  origin: TurnOrigin;
  status: TarnCycle["status"];
  reason: string;
  snapshotHash?: string;
  settingsRevision: number;
  error?: string;
};

/** Each pass of Tarn over a scope's work: what asked for it, and what became of it. */
export class TarnCycles {
  readonly #sqlite: Connection;
  readonly #clock: TarnClock;

  constructor({ database, clock }: { database: Database; clock: TarnClock }) {
    this.#sqlite = database.sqlite;
    this.#clock = clock;
  }

  add(cycle: NewCycle): string {
    const id = randomUUID();
    const now = this.#clock.instant();
    this.#sqlite
      .prepare(
        `INSERT INTO tarn_cycles (id, scope_key, turn_id, event_id, origin, status, reason, snapshot_hash,
           settings_revision, finished_at, error, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        id,
        cycle.scopeKey,
        cycle.turnId ?? null,
        cycle.eventId ?? null,
        cycle.origin,
        cycle.status,
        cycle.reason,
        cycle.snapshotHash ?? null,
        cycle.settingsRevision,
        cycle.status === "pending" ? null : now,
        cycle.error ?? null,
        now,
      );
    return id;
  }

  start(id: string): CycleStart {
    return this.#sqlite
      .prepare(`UPDATE tarn_cycles SET status = 'running', started_at = ? WHERE id = ? RETURNING ${START}`)
      .get(this.#clock.instant(), id) as CycleStart;
  }

  /** Takes a start back: the cycle counts for no allowance, and its run is about to end. */
  hold(id: string, reason: string): void {
    this.#sqlite.prepare("UPDATE tarn_cycles SET started_at = NULL, error = ? WHERE id = ?").run(reason, id);
  }

  /** Notes why a running cycle is being stopped. */
  note(id: string, problem: string): void {
    this.#sqlite.prepare("UPDATE tarn_cycles SET error = ? WHERE id = ?").run(problem, id);
  }

  end(id: string, status: "completed" | "skipped" | "failed", error: string | null): void {
    this.#sqlite
      .prepare("UPDATE tarn_cycles SET status = ?, error = ?, finished_at = ? WHERE id = ?")
      .run(status, error, this.#clock.instant(), id);
  }

  cycleForRun(runId: string): RunningCycle | null {
    const cycle = this.#sqlite
      .prepare(
        `SELECT cycle.id, cycle.scope_key AS scopeKey, cycle.turn_id AS turnId, event_id AS eventId, cycle.origin,
           cycle.status, settings_revision AS settingsRevision, started_at AS startedAt, cycle.error
         FROM tarn_turns AS turn JOIN tarn_cycles AS cycle ON cycle.turn_id = turn.id WHERE run_id = ?`,
      )
      .get(runId);
    return (cycle as RunningCycle | undefined) ?? null;
  }

  /** How many reviews of each kind started within 24 hours. "Run now" counts for none. */
  counts(scopeKey: string): CycleCounts {
    const row = this.#sqlite
      .prepare(
        `SELECT count(*) FILTER (WHERE origin IN ('scheduled', 'worker')) AS automatic,
           count(*) FILTER (WHERE origin = 'human') AS human
         FROM tarn_cycles WHERE scope_key = ? AND started_at BETWEEN ? AND ? AND status <> 'skipped'`,
      )
      .get(scopeKey, ...this.#clock.lastDay()) as { automatic: number; human: number };
    return { ...row, automaticLimit: AUTOMATIC_LIMIT, humanLimit: HUMAN_LIMIT };
  }

  /** How many of the scope's reviews failed within 24 hours, or of those that one event asked for. */
  countFailed(scopeKey: string, eventId: string | null = null): number {
    const row = this.#sqlite
      .prepare(
        `SELECT count(*) AS count FROM tarn_cycles
         WHERE scope_key = ? AND event_id IS ifnull(?, event_id) AND status = 'failed' AND created_at BETWEEN ? AND ?`,
      )
      .get(scopeKey, eventId, ...this.#clock.lastDay());
    return row!["count"] as number;
  }

  hasNewestFailed(scopeKey: string): boolean {
    const newest = this.#sqlite
      .prepare(
        `SELECT status FROM tarn_cycles WHERE scope_key = ? AND status IN ('completed', 'failed')
         ORDER BY rowid DESC LIMIT 1`,
      )
      .get(scopeKey);
    return newest?.["status"] === "failed";
  }

  /** The scope's last start that was not taken back. */
  lastStarted(scopeKey: string): CycleStart | null {
    const last = this.#sqlite
      .prepare(
        `SELECT ${START} FROM tarn_cycles
         WHERE scope_key = ? AND started_at IS NOT NULL ORDER BY started_at DESC, rowid DESC LIMIT 1`,
      )
      .get(scopeKey);
    return (last as CycleStart | undefined) ?? null;
  }

  /** The scope's last cycles, newest first, each with the run that carried it. */
  recent(scopeKey: string): (Omit<TarnCycle, "summary" | "spendUsd"> & { runId: string | null })[] {
    return this.#sqlite
      .prepare(
        `SELECT cycle.id, cycle.origin, cycle.status, reason, started_at AS startedAt, cycle.finished_at AS finishedAt,
           cycle.error, run_id AS runId
         FROM tarn_cycles AS cycle LEFT JOIN tarn_turns AS turn ON turn.id = cycle.turn_id
         WHERE cycle.scope_key = ? ORDER BY cycle.rowid DESC LIMIT ${MOST_SHOWN}`,
      )
      .all(scopeKey) as ReturnType<TarnCycles["recent"]>;
  }

  /** How the run's answer begins, or null when it gave none. */
  cycleSummary(runId: string | null): string | null {
    if (!runId) return null;
    const message = finalMessageOf(this.#sqlite, runId);
    const text = message === undefined ? this.#replyOf(runId) : message;
    return text && cutText(text, SUMMARY_LENGTH);
  }

  #replyOf(runId: string): string | null {
    const reply = this.#sqlite
      .prepare(
        `SELECT body FROM forum_posts WHERE source_run_id = ? AND author_bot_slug = ?
         ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      )
      .get(runId, COORDINATOR_BOT);
    return (reply?.["body"] as string | undefined) ?? null;
  }
}
