import { chmod } from "node:fs/promises";
import { join } from "node:path";
import { Connection } from "../storage/connection.ts";
import { isDamage, LOCAL_DATABASE_VERSION } from "../storage/database.ts";
import { isLiveOwner, recordedOwner } from "../storage/ownership.ts";
import { IS_LIVE } from "../storage/runs/run-kinds.ts";
import { AWAITS_FOLDER } from "../workspace/folders/folder-grants.ts";
import { ordinaryFile, syncFile } from "./files.ts";
import { DATABASE } from "./manifest.ts";

/** Bound to this Mac, to its keychain or to containers. Nobody else could use it, and nobody else should read it. */
const BOUND_TABLES = [
  "api_credentials",
  "mcp_connections",
  "project_onepassword",
  "sandbox_secrets",
  "installation_secrets",
  "project_env_files",
  "thread_mcp_tokens",
  "sandboxes",
  "sandbox_runtime",
  "sandbox_ports",
];
/** What the person decided for this Mac, or was asked there. On another one an API key that it finds would be charged. */
const BOUND_SETTINGS = [
  "mcp.project-servers:*",
  "goal.check:*",
  "git.push-programs:*",
  "folder.shell-access*",
  "provider.api-key-allowed.*",
  "app.notifications-asked*",
  "app.cli-command-offered",
];
const LIVE_RUN = `SELECT 1 FROM runs WHERE ${IS_LIVE} LIMIT 1`;
const OPEN = "Close the local controller before copying app data.";
const AT_WORK = "Finish or cancel active runs before backing up app data.";

/** Fails unless the database is whole and nobody works on it. Answers its schema's version. */
export function checkDatabase(database: Connection, expectedVersion?: number): number {
  const version = Number(database.prepare("PRAGMA user_version").get()!["user_version"]);
  if (version < 1 || version > LOCAL_DATABASE_VERSION || version !== (expectedVersion ?? version))
    throw new Error("This backup needs a compatible version of Tarn Local.");
  const problems = database.prepare("PRAGMA integrity_check").all();
  const isWhole = problems.every((row) => row["integrity_check"] === "ok");
  if (!isWhole || database.prepare("PRAGMA foreign_key_check").get())
    throw new Error("The backup database failed its integrity check.");
  if (database.prepare("SELECT 1 FROM controller_owner").get()) throw new Error(OPEN);
  if (database.prepare(LIVE_RUN).get()) throw new Error(AT_WORK);
  return version;
}

/**
 * Fails while somebody works on the data directory. It may be damaged, or from a controller that crashed at each start:
 * whoever has such data needs a backup most, and it is kept.
 */
export async function checkUnused(dataDir: string): Promise<void> {
  const path = join(dataDir, DATABASE);
  await ordinaryFile(path);
  try {
    using database = new Connection(path, { readOnly: true });
    const owner = recordedOwner(database);
    if (owner && (await isLiveOwner(owner, path))) throw new Error(OPEN);
    if (!owner && database.prepare(LIVE_RUN).get()) throw new Error(AT_WORK);
  } catch (error) {
    if (!isDamage(error)) throw error;
  }
}

const CUT_BY_BACKUP = "A backup was made while this run was at work. Retry to run it again.";

/** Writes a consistent copy, also of a database that is being written to. In the copy nobody is at work. */
export async function snapshotDatabase(dataDir: string, target: string, isInUse: boolean): Promise<number> {
  const source = join(dataDir, DATABASE);
  await ordinaryFile(source);
  {
    using database = new Connection(source, { readOnly: true, timeout: 5_000 });
    if (!isInUse) checkDatabase(database);
    database.prepare("VACUUM INTO ?").run(target);
  }
  if (isInUse) {
    using copy = new Connection(target);
    copy
      .prepare(
        `UPDATE runs SET status = 'error', end_cause = 'backup', error_message = ?, ended_at = ?, pending_attention = NULL,
           pending_attention_token = NULL
         WHERE ${IS_LIVE}`,
      )
      .run(CUT_BY_BACKUP, new Date().toISOString());
  }
  const version = makePortable(target);
  await chmod(target, 0o600);
  await syncFile(target);
  return version;
}

/** Takes out of a copy what belongs to the Mac on which it was made. Answers its schema's version. */
export function makePortable(path: string): number {
  using database = new Connection(path);
  database.exec("PRAGMA secure_delete = ON; PRAGMA foreign_keys = ON;");
  const exists = database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
  for (const table of BOUND_TABLES) if (exists.get(table)) database.exec(`DELETE FROM ${table}`);
  database.exec(`
    UPDATE folder_grants SET device = '${AWAITS_FOLDER}', inode = '${AWAITS_FOLDER}';
    DELETE FROM settings WHERE ${BOUND_SETTINGS.map((keys) => `key GLOB '${keys}'`).join(" OR ")};
    DELETE FROM controller_owner;
    VACUUM;
  `);
  return checkDatabase(database);
}
