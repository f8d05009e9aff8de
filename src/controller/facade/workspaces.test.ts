/*
 * Exercises workspace copies through a real controller on temporary folders: making them,
 * interrupting them, refreshing their env files and tying them to the folder they came from.
 * `withProject` builds the common starting point, and tests then alter the folder, the hooks or
 * the database rows to bring about a failure. Where order matters, promises made with
 * `Promise.withResolvers` hold one operation open while another one runs.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { DISK_FULL } from "#shared/disk-full.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";
import { leftBehind } from "../workspace/copies/left-behind.ts";
import type { ControllerOptions } from "./controller.ts";
import { Controller } from "./controller.ts";

/**
 * Expected whenever the grant's path holds a folder that is no longer taken for the granted one.
 */
const REPLACED =
  "The granted source folder was replaced. Use Locate folder in Settings → Projects before preparing a workspace.";

/** A project in a folder of its own, and threads that work in copies of it. */
async function withProject(options: ControllerOptions = {}) {
  const controller = await temporaryController(options);
  const folder = join(await temporaryFolder(), "shop");
  await mkdir(folder);
  // The empty `main.ts` and the `KEY=1` below are the baseline that later tests compare against;
  // changing either changes what counts as an edit or a conflict there.
  await writeFile(join(folder, "main.ts"), "");
  await writeFile(join(folder, ".env"), "KEY=1");
  const project = await controller.grantFolder(folder);
  return { controller, folder, project, start: () => startThread(controller, project.id) };
}

async function startThread(controller: Controller, projectId: string): Promise<string> {
  // A new random id for each call makes each start a thread of its own and not a repeat of an
  // earlier one.
  const request = { threadId: randomUUID(), projectId, intent: { prompt: "Go" } };
  return (await controller.startThread(request)).thread.id;
}

test("a thread's copy is made once, after its remotes were asked", async () => {
  const { controller, start } = await withProject({ log: vi.fn() });
  const [first, second] = [await start(), await start()];
  const steps: string[] = [];
  // The listener fails on purpose: copies must still be made when the remotes cannot be reached.
  controller.onBeforeFirstCopy(async ({ id }) => {
    steps.push(`fetch ${id}`);
    throw new Error("Offline.");
  });
  const prepare = async (threadId: string) => {
    const { status } = await controller.prepareWorkspace(threadId, { onCopy: () => steps.push(`copy ${threadId}`) });
    steps.push(`${status} ${threadId}`);
  };
  // All three calls find no prepared copy before they wait for the folder, so each asks the
  // remotes, which gives three fetches. The claim then lets them through one at a time: the second
  // call for `first` finds the copy made and skips `onCopy`, so there are only two copies.
  await Promise.all([prepare(first), prepare(first), prepare(second)]);
  expect(steps.filter((step) => step.startsWith("fetch"))).toHaveLength(3);
  expect(steps.filter((step) => !step.startsWith("fetch"))).toEqual([
    `copy ${first}`,
    `prepared ${first}`,
    `prepared ${first}`,
    `copy ${second}`,
    `prepared ${second}`,
  ]);
  // With the copy prepared and the grant unchanged, the call returns early, with neither a fetch
  // nor a copy.
  steps.length = 0;
  await prepare(first);
  expect(steps).toEqual([`prepared ${first}`]);
});

test("a copy that the close cut off is made again after the next start", async () => {
  const copied = Promise.withResolvers<void>();
  const closed = Promise.withResolvers<void>();
  const { controller, project, start } = await withProject({
    hooks: {
      // Signals that the copying has begun, then holds it there until the test resolves `closed`.
      onPlanned() {
        copied.resolve();
        return closed.promise;
      },
    },
  });
  const threadId = await start();
  // The expectation is attached before anything is awaited, so the rejection is handled whenever
  // it comes.
  const cutOff = expect(controller.prepareWorkspace(threadId)).rejects.toThrow("Tarnwick closed while copying");
  await copied.promise;
  // The close is started but not awaited before the hook is released, so the copying resumes with
  // the close already under way.
  const closing = controller.close();
  closed.resolve();
  await Promise.all([cutOff, closing]);

  // A second controller on the same data folder sees just what the first one stored, as after a
  // restart.
  const next = await Controller.open(controller.database.dataDir);
  try {
    expect(next.workspaces.forThread(threadId)).toMatchObject({
      status: "error",
      error: "Tarnwick closed while copying the folder. The source was not changed; it will be copied again.",
    });
    const { hostPath, recovery } = await next.prepareWorkspace(threadId);
    expect((await readdir(hostPath)).sort()).toEqual([".env", "main.ts"]);
    // A failure during a close leaves the partial copy on disk. The next attempt sets it aside
    // before copying anew, which gives the one recovery entry.
    expect(recovery).toHaveLength(1);
    expect(next.projects.get(project.id).grant.revision).toBe(1);
  } finally {
    await next.close();
  }
});

test("it is known what a copy lacks of the folder", async () => {
  const { controller, folder, start } = await withProject();
  const outside = join(await temporaryFolder(), "notes");
  // Nothing is created at `outside`, so both links lead out of the folder to a missing target.
  for (const name of ["link", ".env.local"]) await symlink(outside, join(folder, name));
  for (const path of ["dist/own.js", "A: Notes.md", "node_modules/x"]) await putFile(folder, path, "");
  await createRepository(join(folder, "libs/one"), { a: "1" });
  const { checkpoint } = await controller.prepareWorkspace(await start());
  const lacks = leftBehind(checkpoint!)!;
  expect(lacks).toContain("libs/one (It is a repository of its own)");
  expect(lacks).toContain("dist (Build output often has that name)");
  expect(lacks).toContain("A: Notes.md (Unsupported file path)");
  // The two reports differ: the nested repository is named by `leftBehind` but is not among the
  // skipped paths, and `node_modules` is not among them either.
  expect(checkpoint!.skipped.map(({ path }) => path).sort()).toEqual([".env.local", "A: Notes.md", "dist", "link"]);
});

test("a copy that a full disk cut off gives its room back", async () => {
  const { controller, start } = await withProject({
    hooks: {
      onPlanned() {
        // Only the `code` marks this as a full disk. The caller gets the raw "write" error, while
        // the stored record gets the readable sentence.
        throw Object.assign(new Error("write"), { code: "ENOSPC" });
      },
    },
  });
  const threadId = await start();
  await expect(controller.prepareWorkspace(threadId)).rejects.toThrow("write");
  expect(controller.workspaces.forThread(threadId)).toMatchObject({ status: "error", error: DISK_FULL });
  // No close is under way, so the failed attempt removes the whole folder around the copy, leaving
  // `workspaces` empty.
  expect(await readdir(join(controller.database.dataDir, "workspaces"))).toEqual([]);
});

test("local files come into a copy again before each run, and a failure of that stops no run", async () => {
  const log = vi.fn();
  const { controller, folder, project, start } = await withProject({ log });
  const threadId = await start();
  // There is no copy yet, so this does nothing, and it must not log either.
  await controller.refreshEnvFiles(threadId);
  const { hostPath } = await controller.prepareWorkspace(threadId);
  await writeFile(join(folder, ".env"), "KEY=2");
  await controller.refreshEnvFiles(threadId);
  const copied = () => readFile(join(hostPath, ".env"), "utf8");
  expect(await copied()).toBe("KEY=2");
  expect(log).not.toHaveBeenCalled();

  // Somebody else needs the folder for long.
  const other = Promise.withResolvers<void>();
  // Keeps the folder taken until `other` resolves, so the refresh below gives up after its wait of
  // one second.
  const work = controller.projectFolderOperation(project.id, () => other.promise);
  await writeFile(join(folder, ".env"), "KEY=3");
  await controller.refreshEnvFiles(threadId);
  other.resolve();
  await work;
  // An empty operation queued behind the late refresh. Once it has run, that refresh has had its
  // turn, and the next line can show that it copied nothing.
  await controller.projectFolderOperation(project.id, () => {});
  expect(await copied()).toBe("KEY=2");
  await controller.refreshEnvFiles(threadId);
  expect(await copied()).toBe("KEY=3");

  // `KEY=2` is not JSON, so reading the sync state fails with a SyntaxError. The refresh still
  // resolves and logs only the error's name; the single log entry also shows that giving up
  // earlier was not logged as a failure.
  await writeFile(join(dirname(hostPath), "env-sync.json"), "KEY=2");
  await controller.refreshEnvFiles(threadId);
  expect(log.mock.calls).toEqual([["Copying the env files into a thread copy before a run failed.", "SyntaxError"]]);
});

test("a copy goes to its project's folder, also when that was located anew, and to no other", async () => {
  const { controller, folder, project, start } = await withProject();
  // Another project becomes the default, so a delivery that went by the default and not by the
  // thread's project would show.
  controller.projects.setDefault((await controller.grantFolder(await temporaryFolder())).id);
  const threadId = await start();
  const deliver = () => controller.deliveryOperation(threadId, ({ root, source }) => ({ root, source }));
  await expect(deliver()).rejects.toThrow("This thread has no copy of its folder yet.");
  const { hostPath } = await controller.prepareWorkspace(threadId);
  await writeFile(join(hostPath, "main.ts"), "start();");
  expect(await deliver()).toEqual({ root: folder, source: "folder" });

  const moved = `${folder}-moved`;
  await rename(folder, moved);
  await expect(deliver()).rejects.toThrow("This folder is no longer on this Mac.");
  // The path exists again but holds a different folder, which gives another refusal than a missing
  // path. Preparing is refused as well, because the grant is checked even for a finished copy.
  await mkdir(folder);
  await expect(deliver()).rejects.toThrow("Something else is at this path now.");
  await expect(controller.prepareWorkspace(threadId)).rejects.toThrow(REPLACED);
  expect(await controller.applyPlan(threadId)).toMatchObject({
    folder: { state: "replaced" },
    entries: [{ path: "main.ts", category: "folder-missing" }],
  });

  const { identity } = await controller.inspectFolder(folder);
  // Runs that are still live are cancelled before the project is connected to the new folder.
  for (const id of controller.runs.liveIds(threadId)) controller.runs.transition(id, "cancelled");
  // The grant is valid again, but for a folder that the copy was not made from. Delivery therefore
  // still refuses, and the refresh below leaves `KEY=1` in the copy.
  await controller.reconnectProject(project.id, folder, identity!);
  const another = "The folder at this path is not the one this thread was copied from.";
  await expect(deliver()).rejects.toThrow(another);
  expect(await controller.applyPlan(threadId)).toMatchObject({ folder: { state: "replaced", message: another } });
  await writeFile(join(folder, ".env"), "KEY=another project's");
  await controller.refreshEnvFiles(threadId);
  expect(await readFile(join(hostPath, ".env"), "utf8")).toBe("KEY=1");

  // A restored copy of the folder, which the person then works on.
  await writeFile(join(folder, "main.ts"), "");
  // `main.ts` is empty again, as when the copy was made, so the folder is accepted as the source
  // in spite of its different `.env`. The acceptance outlasts the edit that follows.
  expect(await deliver()).toEqual({ root: folder, source: "folder" });
  await writeFile(join(folder, "main.ts"), "theirs");
  expect(await deliver()).toEqual({ root: folder, source: "folder" });
  // Both sides moved away from the empty original: the copy holds `start();` and the folder holds
  // `theirs`, hence a conflict.
  expect(await controller.applyPlan(threadId)).toMatchObject({
    folder: { state: "available" },
    entries: [{ path: "main.ts", category: "conflict" }],
  });
  await controller.removeProject(project.id);
  await expect(deliver()).rejects.toThrow("This folder was removed from Tarnwick. Open it again to compare with it.");
});

test("a folder stays granted when its disk was attached again, and one made since does not", async () => {
  const { controller, folder, project, start } = await withProject();
  const threadId = await start();
  await controller.prepareWorkspace(threadId);
  // The real device number is read before the rows are overwritten, to compare with later.
  const { device } = controller.projects.grant(project.id);
  const { sqlite } = controller.database;
  // Gives the grant and the copy's record a device number that the folder does not have, as if the
  // disk had come back under another one.
  sqlite.exec(`UPDATE folder_grants SET device = '1';
    UPDATE workspaces SET source_grant_json = json_set(source_grant_json, '$.device', '1')`);

  expect(await controller.prepareWorkspace(threadId)).toMatchObject({ status: "prepared" });
  // Preparing has put the folder's actual device number back into the grant.
  expect(controller.projects.grant(project.id).device).toBe(device);
  const deliver = () => controller.deliveryOperation(threadId, ({ root }) => root);
  expect(await deliver()).toBe(folder);

  // With the content changed and the recorded inode wrong, neither ties the folder to the copy any
  // longer.
  await writeFile(join(folder, "main.ts"), "another project's");
  sqlite.exec("UPDATE workspaces SET source_grant_json = json_set(source_grant_json, '$.inode', '1')");
  await expect(deliver()).rejects.toThrow("The folder at this path is not the one this thread was copied from.");
  // Here the grant is also dated before the folder was made, so the new device number is no longer
  // put down to a disk attached again.
  sqlite.exec("UPDATE folder_grants SET device = '1', granted_at = '2020-01-01T00:00:00.000Z'");
  await expect(controller.prepareWorkspace(threadId)).rejects.toThrow(REPLACED);
});

test("a project's source is told apart and copied for its images", async () => {
  const { controller, folder, project } = await withProject();
  await createRepository(join(folder, "api"), { "main.ts": "start();" });
  const announced = vi.fn();
  // Registered after the grant, so the one call expected below comes from reading the source,
  // which records `api` as a repository.
  controller.onProjectGranted(announced);
  const source = await controller.projectSource(project.id);
  expect(source.root).toBe(folder);
  expect(controller.projects.get(project.id).repoDirs).toEqual(["api"]);
  expect(announced.mock.calls).toEqual([[project.id]]);

  const scratch = (path: string) => controller.snapshotProjectSource(project.id, path);
  // A target inside the person's own folder is refused; the next one lies in the data folder and
  // is accepted.
  await expect(scratch(join(folder, "copy"))).rejects.toThrow("A scratch copy belongs in the app data folder.");
  const filesPath = join(controller.database.dataDir, "scratch/files");
  const snapshot = await scratch(filesPath);
  // `.env` is missing from the files, while those of the nested repository are listed under its
  // path.
  expect(snapshot).toMatchObject({ head: source.head, files: ["main.ts", "api/main.ts"] });
  expect(snapshot.hashes.get("api/main.ts")).toMatch(/^[0-9a-f]{64}$/);

  const prebuilt = await controller.prebuildProjectSource(project.id);
  // Nothing changed in between, so both copies of the source have the same digest.
  expect(prebuilt.digest).toBe(snapshot.digest);
  expect((await readdir(prebuilt.filesPath)).sort()).toEqual(["api", "main.ts"]);
  // A prebuilt copy exists by now, yet the call still fails when the source folder is gone.
  await rm(folder, { recursive: true });
  await expect(controller.prebuildProjectSource(project.id)).rejects.toThrow("ENOENT");
});
