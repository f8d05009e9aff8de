/*
 * Takes real database files through first opening, migration, ownership, refused paths and
 * transactions. Tests open a Database in a temporary folder and look at its file, or change it,
 * through read and edit. These use a Connection of their own, which does not go through the owner
 * check, so they work while a Database is open. oldDatabase prepares the file that the migration
 * tests start from.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { link, lstat, mkdir, readdir, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Connection } from "./connection.ts";
import { Database, LOCAL_DATABASE_VERSION } from "./database.ts";
import { migrations } from "./migrations/list.ts";

const LIVE_OWNER = "Another live controller owns this local app storage. Close it before opening again.";
const at = "2025-03-01T10:00:00.000Z";

/**
 * The folder that is returned does not exist yet, so making it is left to the code under test.
 */
async function dataDirectory(): Promise<string> {
  return join(await temporaryFolder(), "controller");
}

/** Writes a database of an old version, as its controller left it. */
async function oldDatabase(dataDir: string, version: number, rows: string): Promise<void> {
  // Throws if the folder exists, so an old database can only be written before the first opening.
  await mkdir(dataDir);
  using sqlite = new Connection(join(dataDir, "local.sqlite"));
  // For version 40 this runs the entries 0 to 39 of the list. The rows go in afterwards and have
  // to fit the tables as they stand at that version.
  for (const { up } of migrations.slice(0, version)) up(sqlite);
  sqlite.exec(`PRAGMA user_version = ${version}; ${rows}`);
}

function edit(dataDir: string, sql: string): void {
  using sqlite = new Connection(join(dataDir, "local.sqlite"));
  sqlite.exec(sql);
}

function read(dataDir: string, sql: string): unknown[][] {
  using sqlite = new Connection(join(dataDir, "local.sqlite"), { readOnly: true });
  // Rows become plain arrays of their values in the order selected, so a single number reads as
  // [[40]].
  return sqlite
    .prepare(sql)
    .all()
    .map((row) => Object.values(row));
}

async function mode(path: string): Promise<number> {
  // The mask removes the file type: 0o100600 becomes 0o600. A link would show its own mode, not
  // that of its target.
  return (await lstat(path)).mode & 0o777;
}

test("a first opening makes the folders, the layout and an identity that stays", async () => {
  const dataDir = join(await temporaryFolder(), "deep", "controller");
  const onMigration = vi.fn();
  const first = await Database.open(dataDir, { onMigration });
  const id = first.installationId;
  expect(id).toMatch(/^[0-9a-f-]{36}$/);
  // The two are equal as long as no runtime identity has been stored.
  expect(first.runtimeInstallationId).toBe(id);
  expect(read(dataDir, "SELECT pid FROM controller_owner")).toEqual([[process.pid]]);
  expect([await mode(join(dataDir, "..")), await mode(dataDir)]).toEqual([0o700, 0o700]);
  // Nothing but the data folder is made at first; the folder for migration backups is there after
  // the second opening, and empty.
  expect(await readdir(join(dataDir, ".."))).toEqual(["controller"]);
  first.close();
  // A second close must do no harm.
  first.close();
  expect(read(dataDir, "SELECT pid FROM controller_owner")).toEqual([]);

  const second = await Database.open(dataDir, { onMigration });
  expect(second.installationId).toBe(id);
  second.close();
  // A new database gets its layout without being announced as a migration.
  expect(onMigration).not.toHaveBeenCalled();
  expect(await readdir(`${dataDir}-migration-backups`)).toEqual([]);
});

test.each([
  ["usage_receipts", "run_id"],
  ["thread_starts", "first_run_id"],
])("what refers to a run is found without reading all %s", async (table, column) => {
  const database = await Database.open(await dataDirectory());
  onTestFinished(() => database.close());
  const [step] = database.sqlite.prepare(`EXPLAIN QUERY PLAN SELECT 1 FROM ${table} WHERE ${column} = ?`).all("run");
  // SEARCH means that SQLite goes through an index or key; SCAN would mean reading the whole
  // table.
  expect(step!["detail"]).toMatch(/^SEARCH/);
});

test("an older database is copied before it is migrated", async () => {
  const dataDir = await dataDirectory();
  await oldDatabase(dataDir, 40, `INSERT INTO settings VALUES ('kept', '1', '${at}')`);
  const backups = `${dataDir}-migration-backups`;
  // Reads the file at the moment of the call and still finds version 40, so the announcement has
  // to come before the migration is committed.
  const onMigration = vi.fn(() => expect(read(dataDir, "PRAGMA user_version")).toEqual([[40]]));
  const database = await Database.open(dataDir, { onMigration });
  onTestFinished(() => database.close());

  expect(onMigration).toHaveBeenCalledOnce();
  expect(read(dataDir, "PRAGMA user_version")).toEqual([[LOCAL_DATABASE_VERSION]]);
  expect(read(dataDir, "SELECT key FROM settings")).toEqual([["kept"]]);

  const [copy, ...others] = await readdir(backups);
  expect(others).toEqual([]);
  // The name carries the version that was copied, not the one migrated to.
  expect(copy).toMatch(/^local-v40-[0-9a-f-]{36}\.sqlite$/);
  expect([await mode(backups), await mode(join(backups, copy!))]).toEqual([0o700, 0o600]);
  // The copy has to be a complete database of the old version with its rows, not just a file of
  // the right name.
  using backup = new Connection(join(backups, copy!), { readOnly: true });
  expect(backup.prepare("PRAGMA user_version").get()).toEqual({ user_version: 40 });
  expect(backup.prepare("SELECT key FROM settings").get()).toEqual({ key: "kept" });
});

test("what ended before an update raises no notification after it", async () => {
  const dataDir = await dataDirectory();
  // The runs differ only in id and status, so the status alone decides which one gets an event.
  const run = (id: string, status: string) => `('${id}', 't', 'h', '{}', '${status}', 'Go', '${at}')`;
  await oldDatabase(
    dataDir,
    40,
    `INSERT INTO projects (id, name, slug, created_at) VALUES ('p', '', 'p', '${at}');
     INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '${at}', '${at}');
     INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
       VALUES ${run("over", "done")}, ${run("live", "running")}`,
  );
  (await Database.open(dataDir)).close();
  // The finished run is marked as already notified; the running one is not, so its end can still
  // be announced.
  expect(read(dataDir, "SELECT key FROM notification_events")).toEqual([["run:over"]]);
  // With the mark removed, another opening must not bring it back: the migration sets it, not
  // every start.
  edit(dataDir, "DELETE FROM notification_events");
  (await Database.open(dataDir)).close();
  expect(read(dataDir, "SELECT key FROM notification_events")).toEqual([]);
});

test("a migration that fails leaves the database as it was", async () => {
  const dataDir = await dataDirectory();
  const key = (id: string, engine: string) => `('${id}', '${engine}', 'p', 'l', 'x', '${at}', '${at}')`;
  // Both rows are valid at version 40, but a later step breaks a unique constraint on them, which
  // stops the migration halfway.
  await oldDatabase(
    dataDir,
    40,
    `INSERT INTO api_credentials (id, engine, provider, label, ciphertext, created_at, updated_at)
      VALUES ${key("1", "mastra")}, ${key("2", "api")}`,
  );
  // The whole layout is kept for comparison, so that changes by steps that had succeeded before
  // the failure would show up too.
  const before = read(dataDir, "SELECT name, sql FROM sqlite_master");
  await expect(Database.open(dataDir)).rejects.toThrow("UNIQUE constraint failed");
  expect(read(dataDir, "PRAGMA user_version")).toEqual([[40]]);
  expect(read(dataDir, "SELECT name, sql FROM sqlite_master")).toEqual(before);
  expect(read(dataDir, "SELECT engine FROM api_credentials ORDER BY id")).toEqual([["mastra"], ["api"]]);
  // The copy was made before the first step and stays after the failure.
  expect(await readdir(`${dataDir}-migration-backups`)).toHaveLength(1);
});

// One version above the newest known and one below zero, each with a reason of its own.
test.each([
  [LOCAL_DATABASE_VERSION + 1, "A newer version of Tarnwick wrote your data"],
  [-1, "Unsupported local database version. Existing data was retained."],
])("a database of the unknown version %i is left alone", async (version, reason) => {
  const dataDir = await dataDirectory();
  (await Database.open(dataDir)).close();
  edit(dataDir, `PRAGMA user_version = ${version}`);
  await expect(Database.open(dataDir)).rejects.toThrow(reason);
  // The refused opening may leave no owner row, or this process, which lives on, would block the
  // next try.
  expect(read(dataDir, "SELECT * FROM controller_owner")).toEqual([]);
});

test("a live controller keeps its database, and a killed one loses it", async () => {
  const dataDir = await dataDirectory();
  // The child gets the module by its full URL, quoted by JSON.stringify so that it can stand in
  // the script as a literal.
  const module = JSON.stringify(new URL("./database.ts", import.meta.url).href);
  // The id is printed only after the opening succeeded, and the timer keeps the process alive as
  // owner.
  const script = `
    const { Database } = await import(${module});
    const database = await Database.open(${JSON.stringify(dataDir)});
    console.log(database.installationId);
    setInterval(() => {}, 1000);
  `;
  const owner = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  onTestFinished(() => void owner.kill("SIGKILL"));
  // Waiting for the output makes sure that the child owns the database before the second opening
  // is tried.
  const [output] = await once(owner.stdout, "data");

  await expect(Database.open(dataDir)).rejects.toThrow(LIVE_OWNER);
  owner.kill("SIGKILL");
  // kill only sends the signal; until the process has gone, its id would still count as alive.
  // SIGKILL leaves it no chance to close, so its owner row is still there.
  await once(owner, "exit");
  const database = await Database.open(dataDir);
  onTestFinished(() => database.close());
  expect(database.installationId).toBe(String(output).trim());
});

test("an owner row holds until its process is known to be gone", async () => {
  const dataDir = await dataDirectory();
  (await Database.open(dataDir)).close();
  const own = () => edit(dataDir, "INSERT OR REPLACE INTO controller_owner VALUES (1, 'earlier', 4242)");
  // The probe is replaced, so the result does not depend on whether a process 4242 happens to run
  // here.
  const probe = vi.spyOn(process, "kill");
  onTestFinished(() => probe.mockRestore());
  const answer = (code: string | null) =>
    probe.mockImplementation(() => {
      if (code) throw Object.assign(new Error(code), { code });
      return true;
    });

  own();
  // EPERM means that the process exists but may not be signalled, so the owner counts as alive.
  answer("EPERM");
  await expect(Database.open(dataDir)).rejects.toThrow(LIVE_OWNER);
  // An answer that settles nothing is passed on as an error, and the row stays.
  answer("EINVAL");
  await expect(Database.open(dataDir)).rejects.toThrow("EINVAL");
  expect(read(dataDir, "SELECT token FROM controller_owner")).toEqual([["earlier"]]);
  // Signal 0 only asks whether the process exists and does not disturb it.
  expect(probe).toHaveBeenLastCalledWith(4242, 0);
  // ESRCH means that there is no such process, the one answer here that frees the database.
  answer("ESRCH");
  (await Database.open(dataDir)).close();
});

test("another program that got the id of a dead owner is no owner", async () => {
  const dataDir = await dataDirectory();
  const killed = await Database.open(dataDir);
  onTestFinished(() => killed.close());
  // Shows that the row holds as long as it names this process, so the later success comes from the
  // changed id alone.
  await expect(Database.open(dataDir)).rejects.toThrow(LIVE_OWNER);
  const other = spawn("sleep", ["60"]);
  onTestFinished(() => void other.kill("SIGKILL"));
  // The row now names a process that lives but is no controller, as happens when the system gives
  // a dead owner's id to another program.
  killed.sqlite.exec(`UPDATE controller_owner SET pid = ${other.pid}`);
  (await Database.open(dataDir)).close();
});

test("an owner goes down with its machine, whatever process has its id since", async () => {
  const root = await temporaryFolder();
  const database = await Database.open(join(root, "running"));
  onTestFinished(() => database.close());
  // What a power cut leaves: the owner row in the write-ahead log, with the id of a process that lives now.
  const copy = async (name: string, lastWrites: Record<string, Date>) => {
    // Copied while the database is open, so the owner row and the write-ahead log come along.
    execFileSync("cp", ["-r", join(root, "running"), join(root, name)]);
    for (const [file, time] of Object.entries(lastWrites)) await utimes(join(root, name, file), time, time);
    return join(root, name);
  };
  const longAgo = new Date("2001-01-01");

  // One recent write, even if only in the log, is enough for the owner to count as alive.
  const written = await copy("written", { "local.sqlite": longAgo, "local.sqlite-wal": new Date() });
  await expect(Database.open(written)).rejects.toThrow(LIVE_OWNER);
  // Neither file was written since 2001, long before this machine started, so the owner is gone
  // although its process id is in use.
  const cut = await copy("cut", { "local.sqlite": longAgo, "local.sqlite-wal": longAgo });
  const restarted = await Database.open(cut);
  onTestFinished(() => restarted.close());
  expect(restarted.installationId).toBe(database.installationId);
  // The new owner has written a row of its own, which holds like any other.
  await expect(Database.open(cut)).rejects.toThrow(LIVE_OWNER);
});

test("closing leaves the row of a later owner", async () => {
  const dataDir = await dataDirectory();
  const database = await Database.open(dataDir);
  // Another token stands for a later owner; close removes a row only if it still has the token of
  // this database.
  database.sqlite.exec("UPDATE controller_owner SET token = 'later'");
  database.close();
  expect(read(dataDir, "SELECT token FROM controller_owner")).toEqual([["later"]]);
});

test("a restored copy has a runtime identity of its own", async () => {
  const database = await Database.open(await dataDirectory());
  onTestFinished(() => database.close());
  const identity = "11111111-2222-4333-8444-555555555555";
  const store = database.sqlite.prepare("INSERT OR REPLACE INTO settings VALUES ('runtime-ownership-id', ?, ?)");
  // Settings hold JSON, so the identity is stored with its quotes.
  store.run(JSON.stringify(identity), at);
  expect(database.runtimeInstallationId).toBe(identity);
  // A stored value that is no identity must fail, and not fall back to the installation id. The
  // property is read again on each access, so the change shows at once.
  store.run("null", at);
  expect(() => database.runtimeInstallationId).toThrow("The runtime ownership identity is invalid.");
});

test("storage that is reached through links is refused", async () => {
  const root = await temporaryFolder();
  const folder = "Local app storage must be an ordinary directory without symbolic-link parents.";
  await mkdir(join(root, "real"));
  await symlink(join(root, "real"), join(root, "linked"));
  await symlink(join(root, "gone"), join(root, "dangling"));
  await writeFile(join(root, "file"), "");
  // In turn: a link itself, a folder below a link, one below a link to nothing, and one below an
  // ordinary file. The path given to expect names the case that failed.
  for (const path of ["linked", "linked/controller", "dangling/controller", "file/controller"])
    await expect(Database.open(join(root, path)), path).rejects.toThrow(folder);
  // The refusal comes before anything is made, so the link's target stays empty.
  expect(await readdir(join(root, "real"))).toEqual([]);

  const file = "The local database must be an ordinary file.";
  const dataDir = join(root, "controller");
  (await Database.open(dataDir)).close();
  // A hard link is no symbolic link, yet it gives the file a second name, which is refused as
  // well.
  await link(join(dataDir, "local.sqlite"), join(root, "second-name"));
  await expect(Database.open(dataDir)).rejects.toThrow(file);
  await symlink(join(dataDir, "local.sqlite"), join(root, "real", "local.sqlite"));
  await expect(Database.open(join(root, "real"))).rejects.toThrow(file);
});

test("a transaction happens whole or not at all, and does not nest", async () => {
  const database = await Database.open(await dataDirectory());
  onTestFinished(() => database.close());
  const put = (key: string) => database.sqlite.prepare("INSERT INTO settings VALUES (?, '1', '')").run(key);
  const keys = () => database.sqlite.prepare("SELECT key FROM settings").all();

  const nested = () =>
    database.transaction(() => {
      put("outer");
      database.transaction(() => put("inner"));
    });
  // SQLite refuses the inner BEGIN, and that error also undoes what the outer transaction had
  // written.
  expect(nested).toThrow("within a transaction");
  expect(keys()).toEqual([]);
  // A reference that is checked at the end makes the commit itself fail.
  const failingCommit = () =>
    database.transaction(() => {
      // Puts the check of references off until the commit, and only for this transaction.
      database.sqlite.exec("PRAGMA defer_foreign_keys = ON");
      put("lost");
      database.sqlite.exec("INSERT INTO run_transcripts VALUES ('no such run', '{}')");
    });
  expect(failingCommit).toThrow("FOREIGN KEY constraint failed");
  expect(keys()).toEqual([]);
  // Runs after both failures, so it also shows that neither left a transaction open; the
  // callback's result is handed back.
  expect(database.transaction(() => put("kept").changes)).toBe(1);
  expect(keys()).toEqual([{ key: "kept" }]);
});
