import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { normalizeArtifactDir } from "#lib/web-artifacts/references.ts";
import { uuidSchema } from "#shared/ids.ts";
import { Connection } from "../storage/connection.ts";
import { migrations } from "../storage/migrations/list.ts";

const COLUMNS = `SELECT tables.name || '.' || columns.name AS name
  FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`;
const ACTIONS = "SELECT type, name, sql FROM sqlite_master WHERE type IN ('trigger', 'view') ORDER BY name";

const ENDED = "The data was restored from a backup, and nothing starts by itself in your own folder then.";

/** Makes restored data, which is of the current version, that of this data directory. */
export function settleIn(path: string, dataDir: string): void {
  using database = new Connection(path);
  checkSchema(database);
  database.exec("PRAGMA foreign_keys = ON; BEGIN IMMEDIATE;");
  // The containers of the installation that made the backup stay its own: this one would remove them as left over.
  database
    .prepare(
      `INSERT INTO settings (key, json, updated_at) VALUES ('runtime-ownership-id', ?, ?)
       ON CONFLICT (key) DO UPDATE SET json = excluded.json, updated_at = excluded.updated_at`,
    )
    .run(JSON.stringify(randomUUID()), new Date().toISOString());

  // Tarn looks around at its next time, not at once for one that passed since: the person has yet to reconnect things.
  database.exec("UPDATE tarn_autonomy SET next_wake_at = '9999-12-31T00:00:00.000Z' WHERE next_wake_at IS NOT NULL");

  endWorkInFolders(database);

  const move = database.prepare("UPDATE workspaces SET host_path = ? WHERE id = ?");
  for (const { id } of database.prepare("SELECT id FROM workspaces").all()) {
    const workspaceId = uuidSchema.safeParse(id).data;
    if (!workspaceId) throw new Error("The backup has an invalid workspace identity.");
    move.run(join(dataDir, "workspaces", workspaceId, "files"), workspaceId);
  }

  const forget = database.prepare("UPDATE web_artifacts SET source_dir = NULL, source_thread_id = NULL WHERE id = ?");
  for (const { id, folder } of database
    .prepare("SELECT id, source_dir AS folder FROM web_artifacts WHERE source_dir IS NOT NULL")
    .all())
    if (normalizeArtifactDir(folder as string) !== folder) forget.run(id!);
  // Copying a database may number its rows anew, by which the index of texts finds them.
  database.exec("COMMIT; INSERT INTO thread_history_fts (thread_history_fts) VALUES ('rebuild');");
}

/**
 * Ends what would start by itself in the person's own folders: anybody may have written the backup. Other threads go on,
 * in their containers.
 */
function endWorkInFolders(database: Connection): void {
  const inFolder = "thread_id IN (SELECT id FROM threads WHERE place = 'directory')";
  database
    .prepare(
      `UPDATE thread_wakeups SET state = 'cancelled', ended_reason = ?, next_fire_at = NULL
       WHERE state = 'pending' AND ${inFolder}`,
    )
    .run(ENDED);
  database
    .prepare(
      `UPDATE web_artifact_feedback SET status = 'failed', error = ?
       WHERE status = 'pending' AND artifact_id IN (SELECT id FROM web_artifacts WHERE ${inFolder})`,
    )
    .run(ENDED);
  // Those that were cut off would begin anew.
  database.exec(`UPDATE runs SET end_cause = 'backup' WHERE end_cause IN ('quit', 'lost') AND ${inFolder}`);
}

/** Refuses a database that lacks something, or does something by itself, unlike those that this application makes. */
function checkSchema(database: Connection): void {
  using own = new Connection(":memory:");
  for (const { up } of migrations) up(own);
  const columns = new Set(
    database
      .prepare(COLUMNS)
      .all()
      .map(({ name }) => name),
  );
  const [found, expected] = [database, own].map((one) => JSON.stringify(one.prepare(ACTIONS).all()));
  const isWhole = own
    .prepare(COLUMNS)
    .all()
    .every(({ name }) => columns.has(name));
  if (!isWhole || found !== expected) throw new Error("The backup database failed its integrity check.");
}
