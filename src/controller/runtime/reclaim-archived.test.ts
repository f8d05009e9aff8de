/*
 * Runs a reclaim against a real database and real folders in three rounds: refused while the
 * thread is not archived, cut off halfway, then finished by a second call. The test touches the
 * database only in short openings that close again, so no connection of its own is open while
 * reclaimArchived works on the same data directory.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import { Database } from "../storage/database.ts";
import { paidAudioFolder } from "../storage/media/paid-audio.ts";
import { CLEANUP_MESSAGE } from "../storage/reclaim-workspace.ts";
import { reclaimArchived } from "./reclaim-archived.ts";

test("the copy of an archived thread goes with what it set aside, also when the first try was cut off", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  // The action has to be synchronous: its result is returned without an await, so a promise would
  // still be pending when the database closes.
  const inDatabase = async <Result>(action: (database: Database) => Result) => {
    const database = await Database.open(dataDir);
    try {
      return action(database);
    } finally {
      database.close();
    }
  };
  const [workspaceId, other] = (await inDatabase((database) => addWorkspaces(database, 2))) as [string, string];
  // Both ids are noted as set aside, but only the second gets a folder, so the reclaim also meets
  // one that is not there.
  const aside = [randomUUID(), randomUUID()];
  const threadId = await inDatabase(
    ({ sqlite }) =>
      sqlite.prepare("SELECT thread_id FROM workspaces WHERE id = ?").get(workspaceId)!["thread_id"] as string,
  );
  const folders = [
    `workspaces/${workspaceId}`,
    `workspace-recovery/${aside[1]}`,
    `artifacts/${paidAudioFolder(threadId)}`,
  ].map((path) => join(dataDir, path));
  const others = join(dataDir, "workspaces", other);
  for (const folder of [...folders, others]) {
    await mkdir(join(folder, "files"), { recursive: true });
    await writeFile(join(folder, "files/hats.txt"), "wool");
  }
  const row = () =>
    inDatabase(({ sqlite }) =>
      sqlite.prepare("SELECT status, error, recovery_json AS recovery FROM workspaces WHERE id = ?").get(workspaceId),
    );
  // The row is filled before the trigger exists, which would abort this update too. The trigger
  // fires only for updates that name recovery_json, so a change of status and error alone still
  // gets through.
  await inDatabase(({ sqlite }) => {
    sqlite
      .prepare("UPDATE workspaces SET host_path = ?, recovery_json = ? WHERE id = ?")
      .run(join(folders[0]!, "files"), JSON.stringify(aside), workspaceId);
    // Stands in for the end of the process after the folders went.
    sqlite.exec(
      "CREATE TRIGGER cut_off BEFORE UPDATE OF recovery_json ON workspaces BEGIN SELECT RAISE(ABORT, 'off'); END",
    );
  });

  const before = await row();
  const reclaim = () => reclaimArchived({ dataDir, workspaceId });
  await expect(reclaim()).rejects.toThrow("Archive this thread before reclaiming its workspace.");
  expect([await row(), ...folders.map((folder) => existsSync(folder))]).toEqual([before, true, true, true]);

  await inDatabase(({ sqlite }) => sqlite.exec("UPDATE threads SET archived_at = '2026-01-01'"));
  await expect(reclaim()).rejects.toThrow("off");
  // The abort undid only the statement it hit. The mark that cleanup had started was kept, and the
  // next call goes on from there.
  expect(await row()).toMatchObject({ status: "error", error: expect.stringContaining("cleanup started") });
  await inDatabase(({ sqlite }) => sqlite.exec("DROP TRIGGER cut_off"));
  await reclaim();
  expect(await row()).toEqual({ status: "error", error: CLEANUP_MESSAGE, recovery: "[]" });
  expect([...folders, others].map((folder) => existsSync(folder))).toEqual([false, false, false, true]);
});
