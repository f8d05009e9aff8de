import { randomUUID } from "node:crypto";
import { chmod, realpath } from "node:fs/promises";
import { basename, dirname, join, relative, resolve } from "node:path";
import { ensureOwnedDirectory, lstatIfPresent, syncDirectory } from "../base/paths.ts";
import { Connection } from "./connection.ts";
import { backUpBeforeMigration, migrationBackups } from "./migration-backup.ts";
import { migrations } from "./migrations/list.ts";
import { settleEndedRuns } from "./migrations/tables/notifications.ts";
import { isLiveOwner, newOwnerToken, recordedOwner } from "./ownership.ts";
import { recoverInterruptedRestore } from "./restore-journal.ts";

export const LOCAL_DATABASE_VERSION = migrations.at(-1)!.version;

const BUSY_TIMEOUT_MS = 5000;
/**
 * Each start looks for the runs that the last controller left, among all that there ever were, each deleted run for what
 * still refers to it, each ended run for what it posted, Tarn for what is due in a scope, and each opened wiki page for
 * those that link to it. An index only speeds that up: it is no part of a version's layout, and every build can go on
 * with a file that has it.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS runs_by_status ON runs(status, parent_run_id, ended_at);
  CREATE INDEX IF NOT EXISTS usage_receipts_by_run ON usage_receipts(run_id);
  CREATE INDEX IF NOT EXISTS thread_starts_by_first_run ON thread_starts(first_run_id);
  CREATE INDEX IF NOT EXISTS forum_posts_by_source_run ON forum_posts(source_run_id) WHERE source_run_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS tarn_turns_by_scope ON tarn_turns(scope_key, status);
  CREATE INDEX IF NOT EXISTS tarn_cycles_by_scope ON tarn_cycles(scope_key, created_at);
  CREATE INDEX IF NOT EXISTS wiki_pages_links ON wiki_pages(space_id, outgoing_links_json, updated_at, path, title);
`;

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/** Whether SQLite found the database's file damaged. */
export function isDamage(error: unknown): boolean {
  const { errcode = 0 } = error as { errcode?: number };
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff);
}

/** No start of this version can open such data. */
export class NewerData extends Error {
  constructor() {
    super(
      "A newer version of Tarnwick wrote your data, and this one cannot open it. Install the newest Tarnwick to go on. Your data was left as it is.",
    );
  }
}

/** The controller's database. Every store works on this one connection; one live process owns a data directory. */
export class Database {
  readonly dataDir: string;
  readonly sqlite: Connection;
  /** What this handle wrote into the owner row, or null before that. */
  #ownerToken: string | null = null;
  #closed = false;

  private constructor(dataDir: string, sqlite: Connection) {
    this.dataDir = dataDir;
    this.sqlite = sqlite;
  }

  /**
   * Opens the data directory's database, creates or migrates it, and takes ownership. `onMigration` is called before an
   * older database is copied and migrated, which can take a while.
   */
  static async open(dataDir: string, { onMigration }: { onMigration?: () => void } = {}): Promise<Database> {
    const directory = resolve(dataDir);
    await recoverInterruptedRestore(directory);
    await ensureDataDirectory(directory);

    const path = join(directory, "local.sqlite");
    const file = await lstatIfPresent(path);
    if (file && (!file.isFile() || file.nlink !== 1)) throw new Error("The local database must be an ordinary file.");

    const sqlite = new Connection(path, { timeout: BUSY_TIMEOUT_MS });
    const database = new Database(directory, sqlite);
    try {
      // A Mac leaves written data in the drive's cache. Unless a checkpoint empties that, a power cut can damage the file.
      sqlite.exec(`
        PRAGMA foreign_keys = ON;
        PRAGMA journal_mode = WAL;
        PRAGMA synchronous = FULL;
        PRAGMA checkpoint_fullfsync = ON;
        PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS};
      `);
      const last = recordedOwner(sqlite);
      const gone = last && !(await isLiveOwner(last, path)) ? last.token : null;
      const token = await newOwnerToken();
      const backups = file ? await ensureBackupsFolder(directory) : null;
      database.transaction(() => {
        const version = sqlite.prepare("PRAGMA user_version").get()!["user_version"] as number;
        if (version > LOCAL_DATABASE_VERSION) throw new NewerData();
        if (version < 0) throw new Error("Unsupported local database version. Existing data was retained.");
        // Read again under the write lock: somebody else may have become the owner meanwhile.
        const owner = recordedOwner(sqlite);
        if (owner && owner.token !== gone)
          throw new Error("Another live controller owns this local app storage. Close it before opening again.");
        if (backups && version < LOCAL_DATABASE_VERSION) {
          onMigration?.();
          backUpBeforeMigration(path, backups, version);
        }
        migrate(sqlite, version);
        sqlite.exec(INDEXES);
        sqlite.prepare("INSERT OR IGNORE INTO installation (id, installation_id) VALUES (1, ?)").run(randomUUID());
        sqlite
          .prepare("INSERT OR REPLACE INTO controller_owner (id, token, pid) VALUES (1, ?, ?)")
          .run(token, process.pid);
        database.#ownerToken = token;
      });
      await syncDirectory(directory);
      return database;
    } catch (error) {
      afterFailure(() => database.close());
      throw error;
    }
  }

  /** The person's stable identity on this device. */
  get installationId(): string {
    return installationId(this.sqlite);
  }

  /** What the sandbox runtime labels its containers with: a restored copy must not claim those of its original. */
  get runtimeInstallationId(): string {
    return runtimeInstallationId(this.sqlite);
  }

  /** Runs a synchronous action whose writes all happen or none. It does not nest. */
  transaction<T>(action: () => T): T {
    // Outside the try: a refused begin must not roll back the transaction that it was called in.
    this.sqlite.exec("BEGIN IMMEDIATE");
    try {
      const result = action();
      this.sqlite.exec("COMMIT");
      return result;
    } catch (error) {
      afterFailure(() => {
        // A full disk, for one, makes SQLite roll back by itself.
        if (this.sqlite.isTransaction) this.sqlite.exec("ROLLBACK");
      });
      throw error;
    }
  }

  /** Runs the action in a transaction: the caller's when it holds one. */
  atomically<T>(action: () => T): T {
    return this.sqlite.isTransaction ? action() : this.transaction(action);
  }

  /** Gives up ownership and closes the connection. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    try {
      if (this.#ownerToken)
        this.sqlite.prepare("DELETE FROM controller_owner WHERE id = 1 AND token = ?").run(this.#ownerToken);
    } finally {
      this.sqlite.close();
    }
  }
}

function installationId(sqlite: Connection): string {
  return sqlite.prepare("SELECT installation_id FROM installation").get()!["installation_id"] as string;
}

/** The same of data that is not opened. */
export function runtimeInstallationId(sqlite: Connection): string {
  const setting = sqlite.prepare("SELECT json FROM settings WHERE key = 'runtime-ownership-id'").get();
  if (!setting) return installationId(sqlite);
  const id: unknown = JSON.parse(setting["json"] as string);
  if (typeof id !== "string" || !/^[0-9a-f-]{36}$/.test(id))
    throw new Error("The runtime ownership identity is invalid.");
  return id;
}

async function ensureDataDirectory(directory: string): Promise<void> {
  let existing = directory;
  let found = await lstatIfPresent(existing);
  while (!found) {
    existing = dirname(existing);
    found = await lstatIfPresent(existing);
  }
  if (!found.isDirectory() || (await realpath(existing)) !== existing)
    throw new Error("Local app storage must be an ordinary directory without symbolic-link parents.");
  await ensureOwnedDirectory(existing, relative(existing, directory) || ".");
}

async function ensureBackupsFolder(directory: string): Promise<string> {
  const folder = await ensureOwnedDirectory(dirname(directory), basename(migrationBackups(directory)));
  await chmod(folder, 0o700);
  return folder;
}

function migrate(sqlite: Connection, from: number): void {
  if (from === LOCAL_DATABASE_VERSION) return;
  for (const { version, up } of migrations) {
    if (version <= from) continue;
    up(sqlite);
    sqlite.exec(`PRAGMA user_version = ${version}`);
  }
  // An older version may not have told of them, or not kept that it did. After an update they are no news.
  sqlite.exec(settleEndedRuns);
}

/** Runs a step that cleans up after a failure and must not hide it behind one of its own. */
function afterFailure(step: () => void): void {
  try {
    step();
  } catch {
    // The first error says what went wrong.
  }
}
