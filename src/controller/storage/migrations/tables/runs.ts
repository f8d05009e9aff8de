// As first released; columns added since stand in ../list.ts.

export const runs = `
  CREATE TABLE runs (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    request_hash TEXT NOT NULL,
    intent_json TEXT NOT NULL CHECK(json_valid(intent_json)),
    status TEXT NOT NULL CHECK(status IN ('queued','preparing','running','done','error','cancelled')),
    engine_id TEXT,
    model TEXT,
    mode TEXT,
    mode_source TEXT,
    prompt TEXT NOT NULL,
    queue_intent TEXT,
    submitted_at TEXT NOT NULL,
    started_at TEXT,
    ended_at TEXT,
    error_message TEXT,
    next_seq INTEGER NOT NULL DEFAULT 0 CHECK(next_seq >= 0),
    engine_generation INTEGER NOT NULL DEFAULT 0,
    engine_dispatch_key TEXT,
    daemon_cursor INTEGER
  ) STRICT;
  CREATE INDEX runs_by_thread ON runs(thread_id, submitted_at, id);
`;

/**
 * The key refuses a second event with the same seq in a run, and it also serves reading a run's
 * events in order.
 */
export const runEvents = `
  CREATE TABLE run_events (
    run_id TEXT NOT NULL REFERENCES runs(id),
    seq INTEGER NOT NULL,
    event_json TEXT NOT NULL CHECK(json_valid(event_json)),
    PRIMARY KEY(run_id, seq)
  ) STRICT;
`;

/**
 * A run has at most one transcript, held as a single JSON value, so a change rewrites the whole of
 * it.
 */
export const runTranscripts = `
  CREATE TABLE run_transcripts (
    run_id TEXT PRIMARY KEY REFERENCES runs(id),
    transcript_json TEXT NOT NULL CHECK(json_valid(transcript_json))
  ) STRICT;
`;

/**
 * Only the description of a file is kept here, not its bytes. An empty file is allowed, and no two
 * files of a run share an ordinal.
 */
export const runAttachments = `
  CREATE TABLE run_attachments (
    id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES runs(id),
    ordinal INTEGER NOT NULL CHECK(ordinal >= 0),
    filename TEXT NOT NULL,
    media_type TEXT NOT NULL,
    byte_size INTEGER NOT NULL CHECK(byte_size >= 0),
    sha256 TEXT NOT NULL CHECK(length(sha256) = 64),
    created_at TEXT NOT NULL,
    UNIQUE(run_id, ordinal)
  ) STRICT;
`;

/**
 * Each kind has one current payload per run; a newer one has to overwrite the old. The kind itself
 * is not limited to a fixed list.
 */
export const runArtifacts = `
  CREATE TABLE run_artifacts (
    run_id TEXT NOT NULL REFERENCES runs(id),
    kind TEXT NOT NULL,
    payload_json TEXT NOT NULL CHECK(json_valid(payload_json)),
    updated_at TEXT NOT NULL,
    PRIMARY KEY(run_id, kind)
  ) STRICT;
`;

/**
 * Stores a hash in place of the token, so a lookup must hash what it was given first. UNIQUE makes
 * a hash lead to one run at most. expires_at is an integer, so it can't be compared directly with
 * the text times of other tables.
 */
export const threadMcpTokens = `
  CREATE TABLE thread_mcp_tokens (
    run_id TEXT PRIMARY KEY REFERENCES runs(id),
    token_hash TEXT NOT NULL UNIQUE,
    expires_at INTEGER NOT NULL
  ) STRICT;
`;

/**
 * A null receipt_json means the control is still waiting, and the partial index holds just those
 * rows in order of creation. Writing a receipt drops the row from it. The JSON text null is valid
 * and is not an SQL NULL, so it counts as a receipt. Deleting a run removes its controls where
 * foreign keys are enforced.
 */
export const workerControls = `
  CREATE TABLE IF NOT EXISTS worker_controls (
    id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES runs(id) ON DELETE CASCADE,
    worker_id TEXT NOT NULL,
    payload_json TEXT NOT NULL CHECK(json_valid(payload_json)),
    receipt_json TEXT CHECK(receipt_json IS NULL OR json_valid(receipt_json)),
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS worker_controls_pending ON worker_controls(run_id, created_at)
    WHERE receipt_json IS NULL;
`;
