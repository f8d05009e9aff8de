/*
 * Runs the archive service over a small in-memory set of threads behind a scripted bridge. The
 * bridge's answers change that set, so a test can check both what the service returns and which
 * threads were really archived, in order.
 */
import { expect, test } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createArchiveService } from "./archive-service.ts";

const ids = [1, 2, 3].map((digit) => `3f2504e0-4f89-41d3-9a0c-0305e82c330${digit}`) as [string, string, string];

/** Three threads: one with a live run, one whose latest run ended, one that is gone. */
function open() {
  const archived: string[] = [];
  const threads = new Map<string, LocalThreadSummary>();
  // Only the first two ids get a thread. The third stays absent, so reading it gives null and
  // archiving it fails.
  for (const [index, status] of (["preparing", "done"] as const).entries()) {
    const id = ids[index]!;
    threads.set(id, {
      id,
      projectId: ids[0],
      projectName: "App",
      projectSlug: "app",
      title: "",
      modeSetting: null,
      createdAt: "2026-01-01T00:00:00.000Z",
      updatedAt: "2026-01-01T00:00:00.000Z",
      archivedAt: null,
      latestRun: { id, status, prompt: null, error: null },
    });
  }
  const bridge = scriptedBridge({
    "threads.get": ({ threadId }) => threads.get(threadId) ?? null,
    "threads.setArchived": ({ threadId }) => {
      const thread = threads.get(threadId) ?? fail("rejected", "Thread not found.", "rejected");
      threads.set(threadId, { ...thread, archivedAt: "2026-02-02T00:00:00.000Z" });
      archived.push(threadId);
      return null;
    },
  });
  return { bridge, archived, service: createArchiveService(bridge) };
}

test("a live run is stopped only with the person's consent", async () => {
  const { service, archived } = open();
  const asked = { archivedAt: null, requiresConfirmation: true, liveRunCount: 1 };
  expect(await service.archive(ids[0])).toMatchObject(asked);
  // The finished thread comes first, yet is not archived either: live runs are counted over the
  // whole list before anything changes.
  expect(await service.archiveMany([ids[1], ids[0]])).toMatchObject({ archivedIds: [], requiresConfirmation: true });
  expect(archived).toEqual([]);

  // The date is the one that the bridge's answer stored, which shows that the service reads the
  // thread again after archiving it.
  const done = { archivedAt: new Date("2026-02-02"), requiresConfirmation: false, openPullRequestCount: 0 };
  expect(await service.archive(ids[0], { confirmRunCancellation: true })).toMatchObject(done);
});

test("a failure on the way leaves the threads before it archived", async () => {
  const { service, archived } = open();
  // The missing thread counts as having no live run, so it passes the count and fails only when
  // its turn comes. The third in the list is then never reached.
  await expect(service.archiveMany([ids[1], ids[2], ids[0]], { confirmRunCancellation: true })).rejects.toThrow(
    "Thread not found.",
  );
  expect(archived).toEqual([ids[1]]);
});

test("an archived thread that cannot be read again is archived all the same", async () => {
  const { bridge, service } = open();
  const { "threads.get": get } = bridge.answers;
  // The first read, which counts live runs, still works; only the one after archiving fails. The
  // service then falls back to the current time, so the test can expect no exact date.
  bridge.answers["threads.get"] = (request) =>
    bridge.requests("threads.setArchived").length > 0 ? fail("failed", "Too slow.") : get!(request);
  expect(await service.archive(ids[1])).toMatchObject({ archivedAt: expect.any(Date), requiresConfirmation: false });
});
