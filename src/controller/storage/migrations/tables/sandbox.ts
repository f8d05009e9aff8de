/*
 * Supplies the SQL for sandboxes, their ports and sleep state, and for secrets and environment
 * settings of projects and workspaces. Most of it is strings for a caller to execute;
 * sandboxSecretsTable instead works on an open connection, because it has to bring an existing
 * table to the current shape as well as create a new one. Sandbox rows hang on a workspace,
 * secrets and stored settings mostly on a project.
 */
import type { Connection } from "../../connection.ts";
import { addColumnIfMissing } from "../columns.ts";

/**
 * The workspace is the key, so a sandbox made anew reuses the row, even after 'removed'.
 */
export const sandboxes = `
  CREATE TABLE sandboxes (
    workspace_id TEXT PRIMARY KEY REFERENCES workspaces(id),
    phase TEXT NOT NULL CHECK(phase IN ('prepared','creating','created','running','removed')),
    receipt_json TEXT NOT NULL CHECK(json_valid(receipt_json)),
    updated_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * host_port is unique across all workspaces, container_port only within one. Two workspaces can
 * both expose 3000, but one might get 40001 and the other must then get another number.
 */
export const sandboxPorts = `
  CREATE TABLE IF NOT EXISTS sandbox_ports (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id),
    container_port INTEGER NOT NULL CHECK(container_port BETWEEN 1 AND 65535),
    host_port INTEGER NOT NULL UNIQUE CHECK(host_port BETWEEN 1024 AND 65535),
    created_at TEXT NOT NULL,
    PRIMARY KEY(workspace_id, container_port)
  ) STRICT;
`;

/**
 * No check ties asleep_at to asleep_reason, so a writer has to set and clear them together.
 */
export const sandboxRuntime = `
  CREATE TABLE IF NOT EXISTS sandbox_runtime (
    workspace_id TEXT PRIMARY KEY REFERENCES workspaces(id) ON DELETE CASCADE,
    mode TEXT NOT NULL CHECK(mode IN ('workspace','full')),
    asleep_at TEXT,
    asleep_reason TEXT CHECK(asleep_reason IS NULL OR asleep_reason IN ('idle','archived')),
    updated_at TEXT NOT NULL
  ) STRICT;
`;

const sandboxSecrets = `
  CREATE TABLE IF NOT EXISTS sandbox_secrets (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    repo TEXT NOT NULL DEFAULT '.',
    thread_id TEXT REFERENCES threads(id),
    app TEXT,
    name TEXT NOT NULL,
    ciphertext TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
`;

/** Two entries of the list create this table, so it must come out the same from either. */
export function sandboxSecretsTable(sqlite: Connection): void {
  // Does nothing when the table already exists, even if that table has no repo column.
  sqlite.exec(sandboxSecrets);
  // Covers that existing table: its rows get '.' as their repo. This must come before the index
  // below, which names the column. The index is dropped and made again so that an earlier
  // definition under the same name doesn't stay in force.
  addColumnIfMissing(sqlite, "sandbox_secrets", "repo", "TEXT NOT NULL DEFAULT '.'");
  // Without a thread or an app a secret counts for all of them: two such nulls are one place.
  sqlite.exec(`
    DROP INDEX IF EXISTS sandbox_secrets_key;
    CREATE UNIQUE INDEX sandbox_secrets_key
      ON sandbox_secrets(project_id, repo, ifnull(thread_id, ''), ifnull(app, ''), name);
  `);
}

/**
 * The check allows a single name and the name is the key, so the table holds one row at most.
 */
export const installationSecrets = `
  CREATE TABLE IF NOT EXISTS installation_secrets (
    name TEXT PRIMARY KEY CHECK(name IN ('supabase')),
    sealed TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
`;

export const projectOnepassword = `
  CREATE TABLE IF NOT EXISTS project_onepassword (
    project_id TEXT PRIMARY KEY REFERENCES projects(id),
    token_ciphertext TEXT,
    vault_id TEXT,
    updated_at TEXT NOT NULL
  ) STRICT;
`;

export const projectEnvironmentConfigs = `
  CREATE TABLE IF NOT EXISTS project_environment_configs (
    project_id TEXT NOT NULL REFERENCES projects(id),
    repo_dir TEXT NOT NULL,
    apps_yml TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY(project_id, repo_dir)
  ) STRICT;
`;

/**
 * Has the same shape as the project's settings but is keyed by workspace, and its rows go when the
 * workspace is deleted.
 */
export const workspaceRepoEnvironmentOverrides = `
  CREATE TABLE IF NOT EXISTS workspace_repo_environment_overrides (
    workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    repo_dir TEXT NOT NULL,
    apps_yml TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY(workspace_id, repo_dir)
  ) STRICT;
`;

/** Environment files that were stored once; they are read from the granted folder now. */
export const projectEnvFiles = `
  CREATE TABLE project_env_files (
    project_id TEXT NOT NULL REFERENCES projects(id),
    path TEXT NOT NULL,
    sealed BLOB NOT NULL,
    key_names_json TEXT NOT NULL CHECK(json_valid(key_names_json)),
    byte_length INTEGER NOT NULL CHECK(byte_length >= 0),
    PRIMARY KEY(project_id, path)
  ) STRICT;
`;
