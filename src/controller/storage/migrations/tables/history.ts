/**
 * Supplies the SQL for a thread's stored context windows and for the searchable text of its runs.
 * Text enters through thread_history_entries, and triggers pass each body on to the full-text
 * index, which finds its source by rowid. The entries table must therefore exist before the search
 * script runs and must keep its rowid. The script ends with a rebuild, which takes in entries
 * written before the triggers existed.
 */
export const threadContextWindows = `
  CREATE TABLE thread_context_windows (
    id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES runs(id),
    thread_id TEXT NOT NULL REFERENCES threads(id),
    tool_call_id TEXT NOT NULL,
    batch_tool_call_ids_json TEXT NOT NULL CHECK(json_valid(batch_tool_call_ids_json)),
    handoff_json TEXT NOT NULL CHECK(json_valid(handoff_json)),
    from_tokens INTEGER NOT NULL,
    to_tokens INTEGER NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * An entry_key is unique within its run, so writing the same entry again conflicts instead of
 * giving a second search hit.
 */
export const threadHistoryEntries = `
  CREATE TABLE thread_history_entries (
    run_id TEXT NOT NULL REFERENCES runs(id),
    thread_id TEXT NOT NULL REFERENCES threads(id),
    entry_key TEXT NOT NULL,
    role TEXT NOT NULL,
    body TEXT NOT NULL,
    occurred_at TEXT NOT NULL,
    PRIMARY KEY(run_id, entry_key)
  ) STRICT;
`;

/**
 * A mark kept apart from the entries can tell a run that was indexed and had no text from one not
 * indexed yet.
 */
export const threadHistoryIndexedRuns = `
  CREATE TABLE IF NOT EXISTS thread_history_indexed_runs (
    run_id TEXT PRIMARY KEY REFERENCES runs(id),
    indexed_at TEXT NOT NULL
  ) STRICT;
`;

/** The full-text index over the entries' bodies. Triggers keep it in step, so no store writes to it. */
export const threadHistorySearch = `
  CREATE INDEX IF NOT EXISTS thread_history_by_thread ON thread_history_entries(thread_id, run_id);
  CREATE VIRTUAL TABLE IF NOT EXISTS thread_history_fts USING fts5(
    body, content='thread_history_entries', content_rowid='rowid', tokenize='unicode61 remove_diacritics 0'
  );
  CREATE TRIGGER IF NOT EXISTS thread_history_fts_insert AFTER INSERT ON thread_history_entries BEGIN
    INSERT INTO thread_history_fts(rowid, body) VALUES (new.rowid, new.body);
  END;
  CREATE TRIGGER IF NOT EXISTS thread_history_fts_delete AFTER DELETE ON thread_history_entries BEGIN
    INSERT INTO thread_history_fts(thread_history_fts, rowid, body) VALUES ('delete', old.rowid, old.body);
  END;
  CREATE TRIGGER IF NOT EXISTS thread_history_fts_update AFTER UPDATE ON thread_history_entries BEGIN
    INSERT INTO thread_history_fts(thread_history_fts, rowid, body) VALUES ('delete', old.rowid, old.body);
    INSERT INTO thread_history_fts(rowid, body) VALUES (new.rowid, new.body);
  END;
  INSERT INTO thread_history_fts(thread_history_fts) VALUES ('rebuild');
`;
