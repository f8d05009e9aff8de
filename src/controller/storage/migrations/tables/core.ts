/*
 * Supplies the SQL for the tables the rest of the schema hangs on: projects, their folder grants,
 * threads and workspaces, beside single-row records and settings. Projects come first in the chain
 * of references, then threads, then workspaces. The CREATE statements have no IF NOT EXISTS, so
 * running one against a database that already has its table fails.
 */
import { columns } from "../columns.ts";

// As first released; columns added since stand in ../list.ts.

export const controllerOwner = `
  CREATE TABLE controller_owner (
    id INTEGER PRIMARY KEY CHECK(id=1),
    token TEXT NOT NULL,
    pid INTEGER NOT NULL
  ) STRICT;
`;

/**
 * The primary key together with CHECK(id=1) limits the table to a single row; a second insert
 * fails on one or the other.
 */
export const installation = `
  CREATE TABLE installation (
    id INTEGER PRIMARY KEY CHECK(id=1),
    installation_id TEXT NOT NULL UNIQUE
  ) STRICT;
`;

/**
 * The value must be JSON text: "dark" with its quotes passes, while the bare word dark is refused.
 */
export const settings = `
  CREATE TABLE settings (
    key TEXT PRIMARY KEY,
    json TEXT NOT NULL CHECK(json_valid(json)),
    updated_at TEXT NOT NULL
  ) STRICT;
`;

export const projects = `
  CREATE TABLE projects (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    slug TEXT NOT NULL UNIQUE,
    created_at TEXT NOT NULL
  ) STRICT;
`;

/** Two entries of the list add this column. */
export const projectRepoDirs = columns("projects", {
  repo_dirs_json: "TEXT CHECK(repo_dirs_json IS NULL OR json_valid(repo_dirs_json))",
});

/**
 * Both UNIQUE rules pair project and folder one to one: a project has one grant, and two projects
 * can't share a host_path. The revision starts no lower than 1.
 */
export const folderGrants = `
  CREATE TABLE folder_grants (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL UNIQUE REFERENCES projects(id),
    host_path TEXT NOT NULL UNIQUE,
    device TEXT NOT NULL,
    inode TEXT NOT NULL,
    kind TEXT NOT NULL CHECK(kind IN ('folder','git','git-remote')),
    remote_host TEXT,
    revision INTEGER NOT NULL CHECK(revision > 0),
    granted_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * Times are text, so the index gives newest first only if they are written in a format that sorts
 * as time does.
 */
export const threads = `
  CREATE TABLE threads (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    title TEXT NOT NULL,
    mode_setting TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    archived_at TEXT
  ) STRICT;
  CREATE INDEX threads_by_project ON threads(project_id, updated_at DESC);
`;

/**
 * The row points at both a thread and a run, and the run itself points at the thread. With foreign
 * keys enforced, the insert order is thread, run, then this row.
 */
export const threadStarts = `
  CREATE TABLE thread_starts (
    thread_id TEXT PRIMARY KEY REFERENCES threads(id),
    request_hash TEXT NOT NULL,
    first_run_id TEXT NOT NULL REFERENCES runs(id),
    created_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * UNIQUE on thread_id gives a thread at most one workspace, and no two workspaces share a
 * host_path. checkpoint_json may be null, but recovery_json starts as an empty array, so readers
 * can parse it without a null check.
 */
export const workspaces = `
  CREATE TABLE workspaces (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    thread_id TEXT NOT NULL UNIQUE REFERENCES threads(id),
    status TEXT NOT NULL CHECK(status IN ('preparing','prepared','error')),
    host_path TEXT NOT NULL UNIQUE,
    source_grant_json TEXT NOT NULL CHECK(json_valid(source_grant_json)),
    checkpoint_json TEXT CHECK(checkpoint_json IS NULL OR json_valid(checkpoint_json)),
    error TEXT,
    recovery_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(recovery_json)),
    created_at TEXT NOT NULL
  ) STRICT;
`;
