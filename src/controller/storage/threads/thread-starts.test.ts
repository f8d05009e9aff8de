/*
 * Exercises the ways a thread can begin: with a first run, as a titled template, or ahead of its
 * first request with choices for later. The caller's thread id is the key throughout: a matching
 * request under it is answered as a replay, and another one is a conflict. Each test builds its
 * own stores, and several compare `everything()` from before and after to show that a repeated or
 * refused request wrote nothing.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { SandboxStarter } from "#ipc/threads.ts";
import { stagedFile } from "#test/runs.ts";
import { temporaryThreads } from "#test/threads.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import { PROJECT_REMOVED, ProjectRefused } from "../projects.ts";
import { THREAD_ID_IN_USE } from "./thread-starts.ts";

const advisor = { advisor: { enabled: true } };

// The request carries no title, so the thread takes the first line of its prompt: "Fix it\nplease"
// becomes "Fix it", and `titleSource` stays null because nobody has named it yet.
test("a start stores a thread with its first run, and the same start again changes nothing", async () => {
  const { threads, runs, start, everything } = await temporaryThreads();
  const request = {
    threadId: randomUUID(),
    intent: { prompt: "Fix it\nplease", shellEnv: { PATH: "/bin", TOKEN: "secret" } },
    deliverySettings: { autoCommit: false, prAutoCreate: true },
    startDir: "packages/app",
  };
  const attachments = [stagedFile("image/png")];
  const firstRunId = randomUUID();
  const accepted = vi.fn();
  const first = start(request, { attachments, firstRunId, runSettings: advisor, accepted });
  expect(first).toMatchObject({
    replay: false,
    firstRun: { id: firstRunId, status: "preparing", threadId: request.threadId },
    thread: {
      title: "Fix it",
      titleSource: null,
      place: "directory",
      startDir: "packages/app",
      deliverySettings: { autoCommit: false, prAutoCreate: true },
      runSettings: advisor,
    },
  });
  expect(accepted.mock.calls).toEqual([[request.threadId, firstRunId, request.intent.prompt]]);
  expect(threads.findStart(request.threadId)?.firstRunId).toBe(firstRunId);

  // The run moves on before the request is repeated, so the replay has to give the run as it is
  // now and not the "preparing" one of the first answer.
  runs.transition(firstRunId, "running");
  const before = everything();
  // What is stored of a picture may differ each time; what was sent is the same.
  const again = [{ ...stagedFile("image/jpeg"), digest: attachments[0]!.digest }];
  // Neither `runSettings: null` nor the missing first run id makes this a different request,
  // because the hash covers the parsed request and its files but not the other options. The replay
  // returns before any setting is written, so the thread keeps `advisor`.
  expect(start(request, { attachments: again, runSettings: null, accepted })).toEqual({
    thread: threads.get(request.threadId),
    firstRun: runs.get(firstRunId),
    replay: true,
  });
  // Each entry changes something that the hash covers: the title, the intent, the place, the
  // number of files or the digest of a file. The sandbox entry also clears `startDir`, since a
  // start folder in a sandbox is refused with another message before the ids are compared.
  const others = [
    [{ title: "Another" }, attachments],
    [{ intent: { prompt: "Stop" } }, attachments],
    [{ place: "sandbox", startDir: undefined }, attachments],
    [{}, []],
    [{}, [stagedFile("image/png", "1".repeat(64))]],
  ] as const;
  for (const [change, files] of others) {
    expect(() => start({ ...request, ...change } as typeof request, { attachments: files })).toThrow(
      new IdempotencyConflict("This thread id already belongs to a different start request."),
    );
  }
  // The snapshot dates from after the move to "running", so it shows that the replay and the five
  // conflicts left both the thread and its run alone. `accepted` ran for the first start only; a
  // second call would write its rows twice.
  expect(everything()).toEqual(before);
  expect(accepted).toHaveBeenCalledOnce();
});

/**
 * Serves as both `accepted` and `bind`. Both are called after the rows of the thread, its run and
 * its start have been inserted, so only a rollback of the transaction can leave nothing behind.
 */
const fail = () => {
  throw new Error("Not now.");
};

// The rows fail at different depths. The unknown project is refused while the thread is being
// added, before its row exists, whereas the last two throw once all rows are written. The first
// two give no place, because the helper starts in the project's folder itself.
test.each<[string, Parameters<Awaited<ReturnType<typeof temporaryThreads>>["start"]>, string]>([
  ["a branch for the folder itself", [{ baseBranch: "main" }], "starts from the folder as it is."],
  ["a source for the folder itself", [{ folderSource: "origin" }], "starts from the folder as it is."],
  ["a start folder in a copy", [{ place: "sandbox", startDir: "app" }], "starts in one of its sub-folders."],
  ["a start folder outside", [{ startDir: "../app" }], "The start folder must be a folder inside the project"],
  ["an unknown project", [{ projectId: randomUUID() }], "Project not found."],
  ["a caller that refuses", [{}, { attachments: [stagedFile("image/png")], accepted: fail }], "Not now."],
  ["a bot that refuses", [{}, { agent: { slug: "reviewer", bind: fail } }], "Not now."],
])("a start with %s leaves nothing behind", async (_name, [request, options], message) => {
  const { start, everything } = await temporaryThreads();
  const before = everything();
  expect(() => start(request, options)).toThrow(message);
  expect(everything()).toEqual(before);
});

test("a bot's turn has a thread of its own that no list shows", async () => {
  const { database, threads, start } = await temporaryThreads();
  // The check runs inside the callback, because only there can it show that `bind` shares the
  // start's transaction, and with it the rollback if `bind` throws.
  const bind = vi.fn(() => expect(database.sqlite.isTransaction).toBe(true));
  const { thread, firstRun } = start({}, { agent: { slug: "reviewer", bind } });
  expect(firstRun).toMatchObject({ botSlug: "reviewer", kind: "specialist" });
  expect(bind.mock.calls).toEqual([[thread.id, firstRun.id]]);
  // Lists leave out a thread that carries a bot's slug, but a lookup by id must still find it
  // together with its latest run.
  expect(threads.list()).toEqual([]);
  expect(threads.row(thread.id)).toMatchObject({ ...thread, latestRun: { id: firstRun.id } });
});

test("a thread made from a template is found again by its id, project and kind", async () => {
  const { threads, projects, project, start } = await temporaryThreads();
  const request = { threadId: randomUUID(), projectId: project.id, title: " Hello ", kind: "template" as const };
  const { thread } = threads.createStarter(request);
  expect(thread).toMatchObject({ title: "Hello", titleSource: null, starterKind: "template" });
  // Only the project and the kind are compared with the earlier thread. The new title is therefore
  // neither a conflict nor stored, and the thread stays "Hello".
  expect(threads.createStarter({ ...request, title: "Other" })).toEqual({ thread, replay: true });

  const other = projects.upsert({ root: "/code/b", source: "folder", remoteHost: null }, { dev: 1n, ino: 2n });
  const inUse = new IdempotencyConflict(THREAD_ID_IN_USE);
  expect(() => threads.createStarter({ ...request, projectId: other.id })).toThrow(inUse);
  // A started thread has no starter kind, so it does not count as an earlier template and the
  // insert is refused because the id is taken. The next line meets the same refusal from the other
  // side: a template has no recorded start that could be replayed.
  expect(() => threads.createStarter({ ...request, threadId: start().thread.id })).toThrow(inUse);
  expect(() => start({ threadId: thread.id })).toThrow(inUse);
});

test("a thread made ahead keeps the choices that it was made with", async () => {
  const { threads, project, start, everything } = await temporaryThreads();
  // The blanks around "main" are trimmed when the request is parsed. Both the stored choices and
  // the hash use the parsed form, so sending the padded request again is still a replay.
  const request: SandboxStarter = {
    threadId: randomUUID(),
    projectId: project.id,
    baseBranch: " main ",
    modelSelection: { kind: "model", engineId: "codex:gpt", reasoningLevel: "high" },
    modeSetting: "planning",
    runSettings: advisor,
    folderSource: "origin",
  };
  const { thread, replay } = threads.createSandboxStarter(request);
  expect(replay).toBe(false);
  expect(thread).toMatchObject({ title: "", modeSetting: "planning", baseBranch: "main", folderSource: "origin" });
  expect(thread.runSettings).toMatchObject(advisor);
  expect(threads.starterChoices(thread.id)).toMatchObject({ ...request, baseBranch: "main" });
  // No start is recorded for a thread made ahead, which is why `start` under its id below ends in
  // a conflict instead of a replay.
  expect(threads.findStart(thread.id)).toBeNull();

  const before = everything();
  expect(threads.createSandboxStarter(request)).toEqual({ thread, replay: true });
  expect(() => threads.createSandboxStarter({ ...request, modeSetting: "auto" })).toThrow(
    new IdempotencyConflict("This thread id already belongs to a different starter request."),
  );
  expect(() => start({ threadId: thread.id })).toThrow(new IdempotencyConflict(THREAD_ID_IN_USE));
  expect(everything()).toEqual(before);

  // In the other direction, a started thread has no kept choices to compare with, so the request
  // gets as far as the insert and fails there on the taken id.
  const started = start().thread.id;
  expect(() => threads.createSandboxStarter({ ...request, threadId: started })).toThrow(THREAD_ID_IN_USE);
  expect(threads.starterChoices(started)).toBeNull();
});

test("a removed project takes no new thread", async () => {
  const { threads, project, start, sqlite } = await temporaryThreads();
  const { thread } = start();
  // Sets the mark directly in the table, on every project, after one thread has been started. The
  // ids below are new, so the refusals come from the project and not from a taken id.
  sqlite.exec("UPDATE projects SET removed_at = '2026-01-01T00:00:00.000Z'");
  const removed = new ProjectRefused(PROJECT_REMOVED);
  const ids = { threadId: randomUUID(), projectId: project.id };
  expect(() => start(ids)).toThrow(removed);
  expect(() => threads.createStarter({ ...ids, title: "Hello", kind: "template" })).toThrow(removed);
  const choices = { modelSelection: { kind: "auto" }, modeSetting: "auto" } as const;
  expect(() => threads.createSandboxStarter({ ...ids, ...choices })).toThrow(removed);
  // The thread from before the removal is still listed, and none of the three refused requests has
  // added another.
  expect(threads.list().map(({ id }) => id)).toEqual([thread.id]);
});
