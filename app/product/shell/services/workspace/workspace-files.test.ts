/*
 * Checks how the reading client and the fuller service shape their arguments into bridge requests,
 * and how failures come back to the caller. A scripted bridge answers by operation name and keeps
 * what it was asked in `calls`, so the first test can compare whole requests after all calls are
 * done.
 */
import { expect, test } from "vitest";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createWorkspaceFilesClient, createWorkspaceFilesService } from "./workspace-files.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

test("each way to a thread's files asks for what it names", async () => {
  const bridge = scriptedBridge({
    "workspace.listDir": () => ({ status: "not-found" }),
    "workspace.search": () => ({ status: "not-materialized" }),
    "workspace.diffFile": () => ({ kind: "not-found" }),
    "workspace.entryOperation": () => ({ kind: "ok" }),
  });
  const client = createWorkspaceFilesClient(bridge);
  const service = createWorkspaceFilesService(bridge);
  await service.listDir(threadId);
  await client.search(threadId, "plan");
  await service.search(threadId, "plan", { filesOnly: true });
  await client.diffFile(threadId, "a.ts");
  await service.entryOperation(threadId, { action: "rename", path: "a.ts", destination: "b.ts" });
  // The order is that of the calls above. An omitted folder goes out as an empty `dirPath`, and an
  // omitted `filesOnly` as false. Strict equality would also refuse an extra key whose value is
  // undefined.
  expect(bridge.calls.map(({ request }) => request)).toStrictEqual([
    { threadId, dirPath: "" },
    { threadId, query: "plan", filesOnly: false },
    { threadId, query: "plan", filesOnly: true },
    { threadId, path: "a.ts" },
    { threadId, action: "rename", path: "a.ts", destination: "b.ts" },
  ]);
});

test("a refusal reaches the caller as it is, and an aborted search ends", async () => {
  const bridge = scriptedBridge({ "workspace.uploadFile": () => fail("failed", "The disk is full.", "rejected") });
  const service = createWorkspaceFilesService(bridge);
  await expect(service.uploadFile(threadId, { filePath: "a.png", base64: "" })).rejects.toMatchObject({
    message: "The disk is full.",
    acceptance: "rejected",
  });
  // The signal is aborted before the search starts, so the rejection has to speak of the abort.
  await expect(service.search(threadId, "plan", { signal: AbortSignal.abort() })).rejects.toThrow(/abort/);
});
