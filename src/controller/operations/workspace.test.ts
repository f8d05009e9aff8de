/*
 * Checks that closing the controller lets file changes that are under way come to their end. A
 * write, an upload and a rename start together, the controller closes, and only then are the files
 * and the replies looked at.
 */
import { randomUUID } from "node:crypto";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { run } from "./run.ts";

test("a close waits for the files that are being saved, added and renamed", async () => {
  const controller = await temporaryController();
  const folder = await temporaryFolder();
  for (const name of ["notes.txt", "old.txt"]) await writeFile(join(folder, name), "");
  const { id: projectId } = await controller.grantFolder(folder);
  const threadId = randomUUID();
  await controller.startThread({ threadId, projectId, intent: { prompt: "Go" } });
  const { hostPath } = await controller.prepareWorkspace(threadId);
  const ask = (operation: ControllerOperation, input: object) =>
    run(controller, operation, { threadId, ...input }, null);
  // The write below has to say which version of the file it replaces.
  const { version } = (await ask("workspaceReadFile", { filePath: "notes.txt" })) as { version: string };

  // Not awaited here, since the three changes have to be under way when `close` is called.
  const changes = Promise.all([
    ask("workspaceWriteFile", { filePath: "notes.txt", content: "Wool", expectedVersion: version }),
    ask("workspaceUploadFile", { filePath: "new.txt", base64: "" }),
    ask("workspaceEntryOperation", { action: "rename", path: "old.txt", destination: "renamed.txt" }),
  ]);
  await controller.close();
  // The files are read before `changes` is awaited. The other way round, that wait would hide a
  // close that returned too early.
  expect(await readFile(join(hostPath, "notes.txt"), "utf8")).toBe("Wool");
  expect((await readdir(hostPath)).sort()).toEqual(["new.txt", "notes.txt", "renamed.txt"]);
  expect(await changes).toMatchObject([{ kind: "ok" }, { kind: "ok" }, { kind: "ok" }]);
});
