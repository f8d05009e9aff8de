/*
 * Tests the records of thread workspaces and the setting aside of unfinished copies. Most tests
 * walk a record through its states, from preparing to prepared or error and back, and read it
 * again after each step. Two of them tell apart what comes from the database and what from the
 * checkpoints held in memory, by content or by object identity. The last works on a real temporary
 * folder and needs no database.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { temporaryThreads } from "#test/threads.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { retainIncompleteWorkspace, Workspaces } from "./workspaces.ts";

/**
 * Shared by the tests and compared with `toBe` in one of them, so it must not be changed or copied
 * on the way in.
 */
const checkpoint: Checkpoint = {
  version: 1,
  head: "directory",
  indexHash: null,
  files: { "a.ts": { hash: "0".repeat(64), mode: 0o644 }, "gone.ts": null },
  gitBlobs: {},
  excludedRoots: [],
  directories: ["empty"],
  skipped: [],
  skippedCount: 0,
  repos: [],
};

/**
 * The thread exists but has no workspace yet; each test begins its own.
 */
async function temporaryWorkspaces() {
  const { database, project, start } = await temporaryThreads();
  const { id: threadId } = start({ place: "sandbox" }).thread;
  return { database, project, grant: project.grant, threadId, workspaces: new Workspaces(database) };
}

test("a workspace is copied once, or again when that failed", async () => {
  const { database, project, grant, threadId, workspaces } = await temporaryWorkspaces();
  expect(workspaces.forThread(threadId)).toBeNull();
  const begun = workspaces.begin(threadId, project.id, { ...grant, includeUntracked: false });
  expect(begun).toEqual({
    id: begun.id,
    projectId: project.id,
    threadId,
    status: "preparing",
    hostPath: join(database.dataDir, "workspaces", begun.id, "files"),
    checkpoint: null,
    error: null,
    recovery: [],
    sourceGrant: { id: grant.id, revision: 1, device: "1", inode: "1" },
    includeUntracked: false,
    createdAt: expect.any(String),
  });

  // Errors are cut on storing: of 5,000 characters, 4,096 remain.
  workspaces.markError(begun.id, "x".repeat(5_000));
  expect(workspaces.get(begun.id)).toMatchObject({ status: "error", error: "x".repeat(4_096) });
  // What the first attempt chose stays.
  expect(workspaces.begin(threadId, project.id, grant).includeUntracked).toBe(false);

  // Restarting clears the error and takes the new grant, but the ids of earlier backups stay, in
  // the order they were recorded.
  const backups = [randomUUID(), randomUUID()];
  for (const id of backups) workspaces.recordBackup(begun.id, id);
  workspaces.restart(begun.id, { ...grant, revision: 2 });
  expect(workspaces.get(begun.id)).toMatchObject({
    status: "preparing",
    error: null,
    recovery: backups,
    sourceGrant: { revision: 2 },
  });

  expect(workspaces.markPrepared(begun.id, checkpoint)).toMatchObject({ status: "prepared", checkpoint });
  // A new instance has nothing in memory, so this checkpoint is parsed from the stored text.
  expect(new Workspaces(database).forThread(threadId)?.checkpoint).toEqual(checkpoint);
  expect(workspaces.prepared()).toEqual([begun.id]);
});

test("others write the table too, so its rows are read each time", async () => {
  const { database, project, grant, threadId, workspaces } = await temporaryWorkspaces();
  const { id } = workspaces.begin(threadId, project.id, grant);
  workspaces.markPrepared(id, checkpoint);
  // Goes past the class on purpose. Checkpoints in memory are found by their stored text, so
  // changed text can't yield the old object.
  database.sqlite
    .prepare("UPDATE workspaces SET checkpoint_json = ?")
    .run(JSON.stringify({ ...checkpoint, head: "1" }));
  expect(workspaces.get(id).checkpoint?.head).toBe("1");
});

test("what a copy started with is in memory only while somebody uses it", async () => {
  // Must come before `markPrepared`, which starts the timer that forgets the checkpoint.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { project, grant, threadId, workspaces } = await temporaryWorkspaces();
  const { id } = workspaces.begin(threadId, project.id, grant);
  workspaces.markPrepared(id, checkpoint);
  // Four steps of two minutes make eight, well beyond the three that an unused checkpoint is kept.
  // It survives because each read starts the time afresh, and `toBe` shows that it was not parsed
  // again.
  for (let minutes = 0; minutes < 8; minutes += 2) {
    vi.advanceTimersByTime(2 * 60_000);
    expect(workspaces.get(id).checkpoint).toBe(checkpoint);
  }
  // Four minutes without a read exceed the three, so the entry and its timer are gone and the next
  // read parses a new object.
  vi.advanceTimersByTime(4 * 60_000);
  expect(vi.getTimerCount()).toBe(0);
  expect(workspaces.get(id).checkpoint).not.toBe(checkpoint);
});

test("a copy cut off by the end of the controller is known at the next start", async () => {
  const { project, grant, threadId, workspaces } = await temporaryWorkspaces();
  const { id } = workspaces.begin(threadId, project.id, grant);
  // The first call marks the one workspace still preparing as failed; the second finds none left
  // in that state.
  expect([workspaces.reconcile(), workspaces.reconcile()]).toEqual([1, 0]);
  expect(workspaces.get(id)).toMatchObject({
    status: "error",
    error:
      "Workspace preparation was interrupted. Its files were retained and the source was not changed. It will be prepared again.",
  });
});

test("no workspace is no silent success", async () => {
  const { workspaces } = await temporaryWorkspaces();
  // An update that hits no row throws, just as a failed lookup does.
  for (const use of [
    () => workspaces.get("none"),
    () => workspaces.markError("none", ""),
    () => workspaces.markPrepared("none", checkpoint),
  ])
    expect(use).toThrow("Workspace not found.");
});

test("an unfinished copy is set aside whole", async () => {
  const dataDir = await temporaryFolder();
  const backups: string[] = [];
  const retain = (id: string) => retainIncompleteWorkspace(dataDir, id, (backupId) => void backups.push(backupId));
  // A folder that doesn't exist is no error, and no backup id is recorded for it.
  await retain("none");
  expect(backups).toEqual([]);

  await mkdir(join(dataDir, "workspaces/one/files"), { recursive: true });
  await writeFile(join(dataDir, "workspaces/one/files/a"), "half");
  await retain("one");
  expect(await readdir(join(dataDir, "workspaces"))).toEqual([]);
  // The id handed to the callback names the folder that now holds the files, half-written content
  // included.
  expect(await readFile(join(dataDir, "workspace-recovery", backups[0]!, "files/a"), "utf8")).toBe("half");

  // The link itself is examined, not the directory it points to. It is refused before an id is
  // recorded, so the count below stays at one.
  await symlink("/", join(dataDir, "workspaces/link"));
  await expect(retain("link")).rejects.toThrow(
    "The incomplete workspace is not an ordinary directory. Its contents were retained.",
  );
  expect(backups).toHaveLength(1);
});
