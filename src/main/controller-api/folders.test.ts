/*
 * Runs main's API against a real controller process and real folders on disk. The tests follow one
 * path: make a project folder, grant it, start a thread, prepare its copy, then work on the copy.
 * Snapshots of whole folders taken before and after show that the person's folder stays as it was.
 * Preparing is a step of its own after the start, and the last test kills the controller in the
 * middle of it.
 */
import { hash, randomUUID } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { chmod, mkdir, rename, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { CONTROLLER_ENTRY } from "#test/controller.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ControllerProcess } from "../../platform/loopback/controller-process.ts";
import { WorkerClient } from "../controller-client/worker-client.ts";
import { createControllerApi } from "./controller-api.ts";

/** Main's operations over a controller process of its own, which is started again when it dies. */
async function startApp() {
  const dataDir = await temporaryFolder();
  let controller: ControllerProcess;
  // Restarts come without delay, so a test that crashes the controller does not wait for the next
  // one.
  const client = new WorkerClient({
    spawn() {
      // Runs again at each restart, so the variable holds the newest process, which is the one
      // that crash has to kill.
      controller = new ControllerProcess({
        entry: CONTROLLER_ENTRY,
        args: [dataDir],
        env: process.env,
        name: "Tarnwick test controller",
      });
      return controller;
    },
    log: () => {},
    restartDelaysMs: [0, 0, 0],
  });
  // Registered before the API is used, so the process ends even when a test fails halfway.
  onTestFinished(() => client.close());
  const api = createControllerApi(client);
  return {
    api,
    dataDir,
    /** Ends the controller as a crash does, and waits for the next one. */
    async crash() {
      // Read before the kill. Read afterwards, it might already be the new controller's number,
      // and the wait for one more would not end.
      const { generation } = client.status;
      controller.kill();
      await expect
        .poll(() => client.status)
        .toMatchObject({
          generation: generation + 1,
          state: "connected",
        });
    },
    // Asked of the client directly and marked as a mutation, so a large copy is not cut off by a
    // time limit.
    prepare: (threadId: string) => client.request("prepareWorkspace", { threadId }, { mutation: true }),
    workspace: (threadId: string) => client.request("getWorkspace", { threadId }) as Promise<PreparedCopy>,
    /** Starts a thread that works in a copy of the project's folder. */
    async start(projectId: string, place: "sandbox" | "directory" = "sandbox") {
      const threadId = randomUUID();
      await api["threads.start"]({ threadId, projectId, intent: { prompt: "Go" }, place });
      return threadId;
    },
  };
}

/**
 * The fields of a workspace that these tests read. The recovery list names folders below
 * workspace-recovery. Before a copy has begun, the controller answers null instead.
 */
type PreparedCopy = { id: string; status: string; hostPath: string; error: string | null; recovery: string[] };

/** Everything in a folder: by path, the mode of each file with what it holds, and where each link leads. */
function contentsOf(root: string, leaves: (name: string) => boolean = () => false) {
  const contents: Record<string, string> = {};
  for (const path of readdirSync(root, { encoding: "utf8", recursive: true }).sort()) {
    // Looks at each part of the path, so whatever lies below a left-out folder goes with it:
    // node_modules/left/index.js is skipped for its first part.
    if (path.split("/").some(leaves)) continue;
    const full = join(root, path);
    // Does not follow links, so a link is recorded by where it leads and not by the file behind
    // it.
    const found = lstatSync(full);
    // Folders get no entry of their own, so an empty one would go unnoticed. The mode includes the
    // file type: a program with 0o755 is written as 100755.
    if (found.isSymbolicLink()) contents[path] = `-> ${readlinkSync(full)}`;
    else if (found.isFile()) contents[path] = `${found.mode.toString(8)} ${hash("sha256", readFileSync(full))}`;
  }
  return contents;
}

/** A repository as people have them: links, a program, local files, work that is staged and work that is not. */
async function projectFolder(): Promise<string> {
  // One level below the temporary folder, so that a test can rename it to a neighbour that still
  // lies inside that folder.
  const folder = join(await temporaryFolder(), "shop");
  await createRepository(folder, {
    ".gitignore": ".env\nnode_modules/\n",
    "README.md": "# Shop\r\n",
    "src/cart.ts": "export const cart = [];\n",
    "src/Größe und Preis.ts": "",
    "run.sh": "#!/bin/sh\n",
  });
  // Comes before the files are staged, so that Git records the program as executable.
  await chmod(join(folder, "run.sh"), 0o755);
  await symlink("src/cart.ts", join(folder, "cart"));
  runGit(folder, "add", "--all");
  // Written after staging: cart.ts on disk now differs from its staged text, and notes.txt is
  // untracked. The files .env and node_modules match .gitignore.
  await writeFile(join(folder, "src/cart.ts"), "export const cart = [1];\n");
  await writeFile(join(folder, "notes.txt"), "Ask Ada.\n");
  await writeFile(join(folder, ".env"), "KEY=1\n", { mode: 0o600 });
  await mkdir(join(folder, "node_modules/left"), { recursive: true });
  await writeFile(join(folder, "node_modules/left/index.js"), "");
  return folder;
}

test("a granted folder is listed with its threads, and answers for what a window asks of it", async () => {
  const { api, start } = await startApp();
  const folder = await projectFolder();
  // Taken while the folder is still in its first place, because reconnecting it later needs the
  // identity found here.
  const preflight = await api.inspectFolder(folder);
  const { id: projectId } = await api.grantFolder(folder, { name: "Shop" });
  expect(await api["projects.list"]({})).toMatchObject([{ id: projectId, name: "Shop", path: folder, kind: "git" }]);
  expect(await api.projectDetails()).toMatchObject([{ id: projectId, threadCount: 0, folder: { state: "available" } }]);
  expect(await api["projects.branches"]({ projectId })).toMatchObject({ branches: [{ name: "main", repoCount: 1 }] });
  expect(await api.assertProjectGrant({ projectId })).toEqual({ path: folder });
  expect(await api["projects.setIncludeUntracked"]({ projectId, includeUntracked: false })).toEqual({
    includeUntracked: false,
  });
  expect(await api["projects.setDefault"]({ projectId })).toMatchObject({ isDefault: true });
  // A blank name passes the window's side and is refused by the controller, which marks the
  // request as rejected: nothing was changed.
  await expect(api["projects.rename"]({ projectId, name: " " })).rejects.toMatchObject({
    message: "Enter a name of 1 to 120 characters.",
    acceptance: "rejected",
  });

  const other = await api.grantFolder(await temporaryFolder());
  expect(await api["projects.remove"]({ projectId: other.id })).toEqual({ removed: true, threadCount: 0 });

  const threadId = await start(projectId);
  expect(await api["threads.list"]({})).toMatchObject([{ id: threadId, projectName: "Shop", place: "sandbox" }]);
  expect(await api["threads.get"]({ threadId })).toMatchObject({ id: threadId, projectSlug: "shop" });
  expect(await api["threads.get"]({ threadId: randomUUID() })).toBe(null);

  const moved = `${folder}-moved`;
  // Moved behind the controller's back, so the project is reported as missing. Reconnecting is
  // refused all the same, because the thread started above still has a run.
  await rename(folder, moved);
  expect(await api.projectDetails()).toMatchObject([{ folder: { state: "missing" } }]);
  await expect(api.reconnectProject(projectId, moved, preflight.identity!)).rejects.toMatchObject({
    message: "Stop this project’s runs before reconnecting its folder.",
    acceptance: "rejected",
  });
});

test("a thread's copy is the folder byte for byte, and only the copy changes from then on", async () => {
  const { api, prepare, start, workspace } = await startApp();
  const folder = await projectFolder();
  // Taken without leaving anything out, so the comparison at the end also covers .git and
  // node_modules.
  const before = contentsOf(folder);
  const { id: projectId } = await api.grantFolder(folder);
  const threadId = await start(projectId);
  // Starting a thread makes no copy yet, and both operations answer with a status instead of
  // failing.
  expect(await api["workspace.changes"]({ threadId })).toEqual({ status: "not-materialized" });
  expect(await api["workspace.applyPlan"]({ threadId })).toEqual({ status: "not-materialized" });

  await prepare(threadId);
  const { hostPath } = await workspace(threadId);
  const copied = contentsOf(folder, (name) => name === ".git" || name === "node_modules");
  // Guards against comparing two nearly empty lists. The eight are the five files of the
  // repository, the link, notes.txt and .env, which is copied although Git ignores it.
  expect(Object.keys(copied)).toHaveLength(8);
  expect(contentsOf(hostPath)).toEqual(copied);
  // The folder held unstaged work when it was copied, yet no change is reported. Changes are
  // counted from the folder as it was copied, not from the last commit.
  expect(await api["workspace.changes"]({ threadId })).toMatchObject({ status: "ok", files: [] });

  // What the file panel does.
  expect(await api["workspace.listDir"]({ threadId, dirPath: "src" })).toMatchObject({
    entries: [{ name: "cart.ts" }, { name: "Größe und Preis.ts" }],
  });
  const read = await api["workspace.readFile"]({ threadId, filePath: "src/cart.ts" });
  // Narrows the type, since just a text file has the version that the write below needs.
  if (read.kind !== "text") throw new Error(`The file is ${read.kind}.`);
  const write = {
    threadId,
    filePath: "src/cart.ts",
    content: "export const cart = [2];\n",
    expectedVersion: read.version,
  };
  expect(await api["workspace.writeFile"](write)).toMatchObject({ kind: "ok" });
  // The first write changed the file, so the same expectedVersion is now out of date. The conflict
  // carries the file's present content, which is what the first write put there.
  expect(await api["workspace.writeFile"](write)).toMatchObject({ kind: "conflict", content: write.content });
  const base64 = Buffer.from("%PDF").toString("base64");
  expect(await api["workspace.uploadFile"]({ threadId, filePath: "bill.pdf", base64 })).toEqual({ kind: "ok" });
  expect(await api["workspace.uploadFile"]({ threadId, filePath: "bill.pdf", base64 })).toEqual({ kind: "exists" });
  expect(await api["workspace.previewFile"]({ threadId, filePath: "bill.pdf" })).toMatchObject({ kind: "ok", base64 });
  // The destination exists already, so the rename is refused before README.md can be overwritten.
  // The next call changes the destination alone and succeeds.
  const move = { threadId, action: "rename", path: "notes.txt", destination: "README.md" } as const;
  expect(await api["workspace.entryOperation"](move)).toEqual({ kind: "exists" });
  expect(await api["workspace.entryOperation"]({ ...move, destination: "src/notes.txt" })).toEqual({ kind: "ok" });
  await expect(api["workspace.entryOperation"]({ ...move, path: ".git" })).rejects.toThrow("cannot be changed here");
  expect(await api["workspace.search"]({ threadId, query: "notes", filesOnly: true })).toMatchObject({
    entries: [{ path: "src/notes.txt" }],
  });
  // The query is taken literally and columns count from 1: the bracket is character 21 of the
  // line. Read as a pattern, [2] would match just the digit, at column 22.
  expect(await api["workspace.searchText"]({ threadId, query: "[2]" })).toMatchObject({
    matches: [{ path: "src/cart.ts", line: 1, column: 21 }],
  });
  // The old side is the text at the time of copying, with [1], and not the staged text with an
  // empty list.
  expect(await api["workspace.diffFile"]({ threadId, path: "src/cart.ts" })).toMatchObject({
    oldContent: "export const cart = [1];\n",
    newContent: write.content,
  });
  // A rename shows as two entries, one deleted and one added, so the upload, the edit and the
  // rename make four.
  expect(await api["workspace.changes"]({ threadId })).toMatchObject({
    files: [
      { path: "bill.pdf", status: "added" },
      { path: "notes.txt", status: "deleted" },
      { path: "src/cart.ts", status: "modified" },
      { path: "src/notes.txt", status: "added" },
    ],
  });
  expect(await api["workspace.applyPlan"]({ threadId })).toMatchObject({ counts: { clean: 4, total: 4 } });

  expect(contentsOf(folder)).toEqual(before);
});

test("a thread in the folder itself has no copy, and its files are changed elsewhere", async () => {
  const { api, prepare, start } = await startApp();
  const { id: projectId } = await api.grantFolder(await projectFolder());
  const threadId = await start(projectId, "directory");
  await expect(prepare(threadId)).rejects.toThrow(
    "This thread works in your folder itself, so it has no workspace copy.",
  );
  await expect(api["workspace.applyPlan"]({ threadId })).rejects.toThrow(
    "This thread works in your folder itself, so there is no copy to apply: its changes are already in the folder.",
  );
  // Held without awaiting, so that the rejection can be matched by its message and its acceptance
  // together.
  const upload = api["workspace.uploadFile"]({ threadId, filePath: "a.txt", base64: "" });
  await expect(upload).rejects.toMatchObject({
    message:
      "This thread works in your folder itself: edit its files in your own editor. The file panel only reads them here.",
    acceptance: "rejected",
  });
  // A fresh copy starts with no changes, but the folder itself reports at once the work that was
  // already in it.
  expect(await api["workspace.changes"]({ threadId })).toMatchObject({ counts: { total: 4 } });
});

test("a copy that was cut off by a crash is kept aside and made again, and folders inside it wait their turn", async () => {
  const { api, crash, dataDir, prepare, start, workspace } = await startApp();
  const folder = await projectFolder();
  const inner = join(folder, "many");
  mkdirSync(inner);
  // Enough files to keep the copy busy while the test notices that it has begun and kills the
  // controller.
  for (let number = 0; number < 2_000; number++) writeFileSync(join(inner, `${number}.txt`), `${number}`);
  const before = contentsOf(folder);
  const outerThread = await start((await api.grantFolder(folder)).id);
  // This folder lies inside the first one, so the two grants overlap and their copies must not run
  // at once.
  const innerThread = await start((await api.grantFolder(inner)).id);

  // The outer copy is asked for first. The errors are caught right away, because both requests
  // fail during the crash, before the test comes to await them.
  const cutOff = [prepare(outerThread), prepare(innerThread)].map((copy) =>
    copy.catch((error: Error) => error.message),
  );
  const copies = join(dataDir, "workspaces");
  // Neither folder needs to exist yet, and listing a missing one would throw. The copy counts as
  // begun once many has appeared in it, which leaves most of the files still to come.
  const hasBegun = () =>
    existsSync(copies) && readdirSync(copies).some((id) => existsSync(join(copies, id, "files/many")));
  // Looks every two milliseconds, or the copy could finish between two looks.
  await expect.poll(hasBegun, { interval: 2 }).toBe(true);
  await crash();
  for (const message of await Promise.all(cutOff)) expect(message).toContain("The local controller stopped.");

  // It waited for the copy of the folder around it, and had not begun.
  expect(await workspace(innerThread)).toBe(null);
  // The new controller has already marked the copy as interrupted, before anyone asks for it
  // again.
  const interrupted = await workspace(outerThread);
  expect(interrupted).toMatchObject({
    status: "error",
    error:
      "Workspace preparation was interrupted. Its files were retained and the source was not changed. It will be prepared again.",
  });
  await Promise.all([prepare(outerThread), prepare(innerThread)]);
  const copy = await workspace(outerThread);
  // The id is the same as before, so the thread keeps its workspace, and one set of partial files
  // has been put aside.
  expect(copy).toMatchObject({ id: interrupted.id, status: "prepared", error: null, recovery: [expect.any(String)] });
  expect(readdirSync(join(dataDir, "workspace-recovery", copy.recovery[0]!))).toContain("files");
  // Compared with the whole folder, so a file that was half written at the crash would show by its
  // hash.
  expect(contentsOf(copy.hostPath)).toEqual(contentsOf(folder, (name) => name === ".git" || name === "node_modules"));
  expect(readdirSync((await workspace(innerThread)).hostPath)).toHaveLength(2_000);
  expect(contentsOf(folder)).toEqual(before);
});
