/*
 * Supplies the SQL for scopes, the turns and cycles run in them, and the workstreams they own,
 * plus a function that adds an origin to older turns. A scope belongs to one project, and turns,
 * workstreams, autonomy settings, events and cycles all point back to it by scope_key. Status
 * columns and partial unique indexes do the guarding: a writer that breaks a rule gets a failed
 * insert or update.
 */
import type { Connection } from "../../connection.ts";
import { hasColumn } from "../columns.ts";

/**
 * topic_id may be null, and SQLite lets nulls repeat under UNIQUE, so several scopes can be
 * without a topic while no two share one.
 */
export const tarnScopes = `
  CREATE TABLE IF NOT EXISTS tarn_scopes (
    scope_key TEXT PRIMARY KEY,
    project_id TEXT NOT NULL UNIQUE REFERENCES projects(id),
    topic_id TEXT UNIQUE REFERENCES forum_topics(id),
    enabled INTEGER NOT NULL DEFAULT 1 CHECK(enabled IN (0,1))
  ) STRICT;
`;

/**
 * Turns can queue up as 'pending', but the partial index allows one 'running' per scope; the next
 * can't start until that one is 'answered' or 'failed'. request_id is unique over all scopes, not
 * within one.
 */
export const tarnTurns = `
  CREATE TABLE IF NOT EXISTS tarn_turns (
    id TEXT PRIMARY KEY,
    scope_key TEXT NOT NULL REFERENCES tarn_scopes(scope_key),
    post_id TEXT NOT NULL REFERENCES forum_posts(id),
    human_post_id TEXT REFERENCES forum_posts(id),
    request_id TEXT UNIQUE,
    request_hash TEXT,
    status TEXT NOT NULL DEFAULT 'pending' CHECK(status IN ('pending','running','answered','failed')),
    thread_id TEXT REFERENCES threads(id),
    run_id TEXT UNIQUE REFERENCES runs(id),
    error TEXT,
    created_at TEXT NOT NULL,
    finished_at TEXT
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS tarn_scope_running ON tarn_turns(scope_key) WHERE status='running';
`;

/**
 * A request_key is used once per scope. The hash is not part of that rule, so the same key with a
 * different hash still conflicts.
 */
export const tarnWorkstreams = `
  CREATE TABLE IF NOT EXISTS tarn_workstreams (
    id TEXT PRIMARY KEY,
    scope_key TEXT NOT NULL REFERENCES tarn_scopes(scope_key),
    topic_id TEXT NOT NULL REFERENCES forum_topics(id),
    thread_id TEXT NOT NULL UNIQUE REFERENCES threads(id),
    request_key TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    user_stopped_at TEXT,
    stop_human_post_id TEXT,
    reported_run_id TEXT,
    stopped INTEGER NOT NULL DEFAULT 0 CHECK(stopped IN (0,1)),
    created_at TEXT NOT NULL,
    UNIQUE(scope_key, request_key)
  ) STRICT;
`;

/**
 * The row carries no result: its presence alone marks that a run's outcome was recorded for the
 * workstream, and it can be inserted once.
 */
export const tarnWorkerOutcomes = `
  CREATE TABLE IF NOT EXISTS tarn_worker_outcomes (
    workstream_id TEXT NOT NULL REFERENCES tarn_workstreams(id),
    run_id TEXT NOT NULL REFERENCES runs(id),
    PRIMARY KEY(workstream_id, run_id)
  ) STRICT;
`;

/**
 * One row per scope, with the revision starting at 1. Nothing in the table raises that number, so
 * a writer that changes the settings has to do it.
 */
export const tarnAutonomy = `
  CREATE TABLE IF NOT EXISTS tarn_autonomy (
    scope_key TEXT PRIMARY KEY REFERENCES tarn_scopes(scope_key),
    settings_json TEXT NOT NULL CHECK(json_valid(settings_json)),
    revision INTEGER NOT NULL DEFAULT 1,
    next_wake_at TEXT,
    last_snapshot TEXT,
    last_cycle_at TEXT,
    blocked_reason TEXT,
    last_run_outcome TEXT,
    last_run_reason TEXT
  ) STRICT;
`;

/**
 * A scope can have one unconsumed 'scheduled' event, so ticks that come while it waits don't pile
 * up. Setting consumed_at frees the place for the next. 'manual' events are not limited this way.
 */
export const tarnAutonomyEvents = `
  CREATE TABLE IF NOT EXISTS tarn_autonomy_events (
    id TEXT PRIMARY KEY,
    scope_key TEXT NOT NULL REFERENCES tarn_scopes(scope_key),
    origin TEXT NOT NULL CHECK(origin IN ('scheduled','manual')),
    reason TEXT NOT NULL,
    request_id TEXT UNIQUE,
    force INTEGER NOT NULL DEFAULT 0 CHECK(force IN (0,1)),
    created_at TEXT NOT NULL,
    consumed_at TEXT,
    turn_id TEXT
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS tarn_pending_cadence ON tarn_autonomy_events(scope_key)
    WHERE origin='scheduled' AND consumed_at IS NULL;
`;

/**
 * turn_id is nullable, so a cycle can be recorded as 'skipped' without a turn, while a turn
 * belongs to one cycle at most. settings_revision is a plain number and stays as written when the
 * settings change later.
 */
export const tarnCycles = `
  CREATE TABLE IF NOT EXISTS tarn_cycles (
    id TEXT PRIMARY KEY,
    scope_key TEXT NOT NULL REFERENCES tarn_scopes(scope_key),
    turn_id TEXT UNIQUE REFERENCES tarn_turns(id),
    event_id TEXT,
    origin TEXT NOT NULL CHECK(origin IN ('human','worker','scheduled','manual')),
    status TEXT NOT NULL CHECK(status IN ('pending','running','completed','skipped','failed')),
    reason TEXT NOT NULL,
    snapshot_hash TEXT,
    settings_revision INTEGER NOT NULL,
    started_at TEXT,
    finished_at TEXT,
    error TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * Neither column has a foreign key. The key only stops the same pair from repeating, so one cycle
 * can claim several turns.
 */
export const tarnTurnClaims = `
  CREATE TABLE IF NOT EXISTS tarn_turn_claims (
    cycle_id TEXT NOT NULL,
    turn_id TEXT NOT NULL,
    PRIMARY KEY(cycle_id, turn_id)
  ) STRICT;
`;

/**
 * The token is part of the key, so one run can have several questions, each with its own post or
 * none yet.
 */
export const tarnWorkerQuestions = `
  CREATE TABLE IF NOT EXISTS tarn_worker_questions (
    workstream_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    token TEXT NOT NULL,
    post_id TEXT,
    PRIMARY KEY(workstream_id, run_id, token)
  ) STRICT;
`;

/**
 * latest_run_id lies outside the key: a caller has one row per thread, and reading that thread
 * again after a newer run has to update it.
 */
export const tarnWorkerReads = `
  CREATE TABLE IF NOT EXISTS tarn_worker_reads (
    caller_run_id TEXT NOT NULL,
    thread_id TEXT NOT NULL,
    latest_run_id TEXT NOT NULL,
    PRIMARY KEY(caller_run_id, thread_id)
  ) STRICT;
`;

/** Records what started each turn. */
export function tarnTurnOrigins(sqlite: Connection): void {
  // The column itself marks the work as done. Without this return a second call would fail on the
  // duplicate column. It also means the UPDATE below never gets another chance, so it has to take
  // effect together with the ALTER. The default first makes all old turns 'human', and the UPDATE
  // then corrects those whose post has no author_user_id.
  if (hasColumn(sqlite, "tarn_turns", "origin")) return;
  // Turns from before that answer no person's post were started by a worker's report.
  sqlite.exec(`
    ALTER TABLE tarn_turns ADD COLUMN origin TEXT NOT NULL DEFAULT 'human'
      CHECK(origin IN ('human','worker','scheduled','manual'));
    UPDATE tarn_turns SET origin = 'worker'
      WHERE post_id IN (SELECT id FROM forum_posts WHERE author_user_id IS NULL);
  `);
}
