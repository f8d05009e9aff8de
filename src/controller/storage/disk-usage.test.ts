/*
 * Checks what `storageUsage`, `paths` and `blocked` answer for real folders and rows in a
 * temporary data directory. The fixture's `add` writes only rows and `fill` only files, so a test
 * can make the two disagree: a workspace without a folder, or a link where a folder belongs. One
 * bad workspace becomes an error in its own entry, while a bad database path makes the whole
 * measurement fail.
 */
import { randomUUID } from "node:crypto";
import { mkdir, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { blocked, paths, storageUsage } from "./disk-usage.ts";

async function fixture() {
  const database = await temporaryDatabase();
  const { sqlite, dataDir } = database;
  sqlite.exec("INSERT INTO projects (id, name, slug, created_at) VALUES ('p', 'Shop', 'shop', '')");
  // The title doubles as the thread's id, so tests can name a thread directly in SQL. The returned
  // id is the workspace's.
  const add = (title: string, { hostPath, recovery = [] }: { hostPath?: string; recovery?: string[] } = {}): string => {
    const id = randomUUID();
    sqlite
      .prepare("INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES (?, 'p', ?, '', '')")
      .run(title, title);
    // `created_at` takes the title too, so newest first means titles in descending order: "b"
    // comes before "a".
    sqlite
      .prepare(
        `INSERT INTO workspaces
           (id, project_id, thread_id, status, host_path, source_grant_json, recovery_json, created_at)
         VALUES (?, 'p', ?, 'prepared', ?, '{}', ?, ?)`,
      )
      .run(id, title, hostPath ?? join(dataDir, "workspaces", id, "files"), JSON.stringify(recovery), title);
    return id;
  };
  // Truncating an empty file upwards gives it the wanted size without writing that many bytes.
  // `..` is joined away, which leaves the parent folder to create.
  const fill = async (path: string, size: number) => {
    await mkdir(join(dataDir, path, ".."), { recursive: true });
    await writeFile(join(dataDir, path), "");
    await truncate(join(dataDir, path), size);
  };
  // A failed workspace keeps only its message, since its sizes may have been partly added up
  // before the failure.
  const measured = async () =>
    (await storageUsage(database)).workspaces.map(({ title, bytes, recoveryBytes, error }) => ({
      title,
      ...(error ? { error } : { bytes, recoveryBytes }),
    }));
  return { database, dataDir, add, fill, measured };
}

test("the data directory and each workspace are measured, the newest first", async () => {
  const { database, dataDir, add, fill } = await fixture();
  expect(await storageUsage(database)).toMatchObject({ workspaces: [], warnings: [] });

  const backup = randomUUID();
  add("a: nothing copied yet");
  const full = add("b", { recovery: [backup] });
  await fill(`workspaces/${full}/files/src/app.ts`, 1_000);
  await fill(`workspaces/${full}/checkpoint.json`, 20);
  await fill(`workspace-recovery/${backup}/old.ts`, 300);
  // The link leads to a file of 1e9 bytes outside. Following it would push the total past the
  // upper bound below.
  const outside = await temporaryFolder();
  await writeFile(join(outside, "film"), "");
  await truncate(join(outside, "film"), 1e9);
  await symlink(outside, join(dataDir, `workspaces/${full}/files/link`));

  const usage = await storageUsage(database);
  // The known files make 1,000 + 20 + 300 = 1,320 bytes, and the database in the same directory
  // adds its own.
  expect(usage.bytes).toBeGreaterThan(1_320);
  expect(usage.bytes).toBeLessThan(1e9);
  const common = {
    projectName: "Shop",
    dockerBytes: 0,
    blocked: "Archive this thread before reclaiming its workspace.",
    error: null,
  };
  // "b" has 1,000 + 20 = 1,020 bytes, as `checkpoint.json` beside `files` counts too. The other
  // workspace has no folder, which measures as 0 and is no error.
  expect(usage.workspaces).toEqual([
    { ...common, id: full, threadId: "b", title: "b", bytes: 1_020, recoveryBytes: 300 },
    {
      ...common,
      id: expect.any(String),
      threadId: expect.any(String),
      title: expect.any(String),
      bytes: 0,
      recoveryBytes: 0,
    },
  ]);
});

test("a workspace whose folders may belong to something else is not measured, the others are", async () => {
  const { database, dataDir, add, fill, measured } = await fixture();
  const shared = randomUUID();
  add("a", { recovery: [shared] });
  add("b", { recovery: [shared] });
  const elsewhere = add("c", { hostPath: join(dataDir, "workspaces") });
  const linked = add("d");
  // This must come before the first `fill`, which creates `workspaces` itself; a plain `mkdir`
  // fails on a folder that exists.
  await mkdir(join(dataDir, "workspaces"));
  await symlink(dataDir, join(dataDir, "workspaces", linked));
  // Puts an ordinary file where the workspace's folder belongs.
  await fill(`workspaces/${add("e")}`, 1);
  // This is no UUID, so the schema refuses it before any path is built from it. Schema errors are
  // replaced by the general message.
  add("f", { recovery: ["../.."] });
  await fill(`workspaces/${add("g")}/files/a`, 7);

  expect(await measured()).toEqual([
    { title: "g", bytes: 7, recoveryBytes: 0 },
    { title: "f", error: "Could not measure this workspace." },
    { title: "e", error: "Workspace storage must be an ordinary directory." },
    { title: "d", error: `Symbolic links are not supported: workspaces/${linked}` },
    { title: "c", error: "Workspace path does not match its owned location." },
    { title: "b", error: "A recovery folder belongs to more than one workspace." },
    { title: "a", error: "A recovery folder belongs to more than one workspace." },
  ]);
  // Asked directly, `paths` rejects instead of giving the message as part of an entry.
  await expect(paths(database, elsewhere)).rejects.toThrow("Workspace path does not match its owned location.");
  await expect(paths(database, randomUUID())).rejects.toThrow("Workspace not found.");
});

test("a workspace is reclaimed when its thread is archived and no run of any thread is live", async () => {
  const { database, add } = await fixture();
  const { sqlite } = database;
  const id = add("a");
  add("b");
  // Now all three reasons hold at once for "a", though the live run is of thread "b". Each update
  // below removes the reason that is reported first, which uncovers the next.
  sqlite.exec(`
    UPDATE workspaces SET status = 'preparing';
    INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
    VALUES ('r', 'b', '', '{}', 'queued', '', '');
  `);
  expect(blocked(database, id)).toBe("Archive this thread before reclaiming its workspace.");
  sqlite.exec("UPDATE threads SET archived_at = '2026-01-01' WHERE id = 'a'");
  expect(blocked(database, id)).toBe("Workspace preparation is in progress.");
  sqlite.exec("UPDATE workspaces SET status = 'error'");
  expect(blocked(database, id)).toBe("Finish or cancel all queued, working and waiting runs first.");
  sqlite.exec("UPDATE runs SET status = 'done'");
  expect(blocked(database, id)).toBeNull();
});

test("a data directory whose database was swapped for a link is not measured", async () => {
  const { database, dataDir } = await fixture();
  await rm(join(dataDir, "local.sqlite"));
  // The link's target does not exist, so the link itself has to be noticed, not what it leads to.
  await symlink("elsewhere", join(dataDir, "local.sqlite"));
  await expect(storageUsage(database)).rejects.toThrow("Symbolic links are not supported: local.sqlite");
});
