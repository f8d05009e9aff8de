export const threadGoals = `
  CREATE TABLE IF NOT EXISTS thread_goals (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    objective TEXT NOT NULL,
    state TEXT NOT NULL DEFAULT 'pursuing' CHECK(state IN ('pursuing','achieved','unmet','paused','budget_limited')),
    stop_reason TEXT,
    budget_usd REAL CHECK(budget_usd IS NULL OR budget_usd > 0),
    max_turns INTEGER NOT NULL DEFAULT 25 CHECK(max_turns > 0),
    turns_used INTEGER NOT NULL DEFAULT 0 CHECK(turns_used >= 0),
    no_progress_turns INTEGER NOT NULL DEFAULT 0,
    last_diff_fingerprint TEXT,
    started_at TEXT NOT NULL,
    ended_at TEXT,
    dismissed_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS thread_goals_live_uniq ON thread_goals(thread_id)
    WHERE state IN ('pursuing','paused','budget_limited');
  CREATE INDEX IF NOT EXISTS thread_goals_thread ON thread_goals(thread_id, created_at);
`;

/**
 * Ordinals start at 1 and can't repeat within a goal, so swapping two criteria needs a free number
 * in between. agent_done and status are separate columns: a criterion can be marked done by one
 * and still be 'unknown' by the other.
 */
export const threadGoalCriteria = `
  CREATE TABLE IF NOT EXISTS thread_goal_criteria (
    id TEXT PRIMARY KEY,
    goal_id TEXT NOT NULL REFERENCES thread_goals(id) ON DELETE CASCADE,
    ordinal INTEGER NOT NULL CHECK(ordinal > 0),
    text TEXT NOT NULL,
    check_kind TEXT NOT NULL CHECK(check_kind IN ('test','command','http','browser','data','artifact','human')),
    status TEXT NOT NULL DEFAULT 'unknown' CHECK(status IN ('unknown','proven','not_proven','not_checkable')),
    agent_done INTEGER NOT NULL DEFAULT 0 CHECK(agent_done IN (0,1)),
    evidence_json TEXT CHECK(evidence_json IS NULL OR json_valid(evidence_json)),
    last_checked_run_id TEXT,
    updated_at TEXT NOT NULL,
    UNIQUE(goal_id, ordinal)
  ) STRICT;
`;

/**
 * The pair is the whole record. A second insert for the same goal and run conflicts, which lets a
 * writer count a run's turn once even if it handles the run twice.
 */
export const goalTurnAccounting = `
  CREATE TABLE IF NOT EXISTS goal_turn_accounting (
    goal_id TEXT NOT NULL REFERENCES thread_goals(id) ON DELETE CASCADE,
    run_id TEXT NOT NULL,
    PRIMARY KEY(goal_id, run_id)
  ) STRICT;
`;

/**
 * A thread can have one pending 'wakeup' but any number of pending 'schedule' rows. To replace a
 * wakeup, move the old row out of 'pending' first, for example to 'superseded', or the insert
 * fails. A row allows one occurrence unless max_occurrences says otherwise, and the index on
 * next_fire_at holds pending rows alone, which keeps the search for due ones small.
 */
export const threadWakeups = `
  CREATE TABLE IF NOT EXISTS thread_wakeups (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    kind TEXT NOT NULL CHECK(kind IN ('wakeup','schedule')),
    reason TEXT NOT NULL,
    prompt TEXT,
    created_by_run_id TEXT,
    next_fire_at TEXT,
    recurrence_json TEXT CHECK(recurrence_json IS NULL OR json_valid(recurrence_json)),
    max_occurrences INTEGER NOT NULL DEFAULT 1 CHECK(max_occurrences > 0),
    occurrences INTEGER NOT NULL DEFAULT 0 CHECK(occurrences >= 0),
    expires_at TEXT,
    state TEXT NOT NULL DEFAULT 'pending' CHECK(state IN ('pending','done','cancelled','superseded','failed')),
    ended_reason TEXT,
    last_fired_at TEXT,
    last_run_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS thread_wakeups_one_pending ON thread_wakeups(thread_id)
    WHERE kind='wakeup' AND state='pending';
  CREATE INDEX IF NOT EXISTS thread_wakeups_due ON thread_wakeups(next_fire_at) WHERE state='pending';
  CREATE INDEX IF NOT EXISTS thread_wakeups_by_thread ON thread_wakeups(thread_id, created_at);
`;

export const projectTodos = `
  CREATE TABLE IF NOT EXISTS project_todos (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    source_thread_id TEXT,
    text TEXT NOT NULL,
    done_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS project_todos_by_project ON project_todos(project_id, created_at);
`;

export const projectTodoAttachments = `
  CREATE TABLE IF NOT EXISTS project_todo_attachments (
    id TEXT PRIMARY KEY,
    todo_id TEXT NOT NULL REFERENCES project_todos(id),
    ordinal INTEGER NOT NULL CHECK(ordinal >= 0),
    filename TEXT NOT NULL,
    media_type TEXT NOT NULL,
    byte_size INTEGER NOT NULL CHECK(byte_size >= 0),
    content BLOB NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE(todo_id, ordinal)
  ) STRICT;
`;
