/*
 * Tests the thread operations from outside, against a controller running in a process of its own
 * over a temporary data directory. `serve` prepares the project and gives each test helpers to
 * ask, to expect a refusal, to restart the process and to change the database directly. No run
 * side is connected, so a started run stays at `preparing` until a test rewrites its row or
 * restarts the controller.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, rename, rm, symlink } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test } from "vitest";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { startController } from "#test/controller.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { addProject } from "#test/projects.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Database } from "../storage/database.ts";
import type { Controller } from "./controller.ts";
import type { ConversationView } from "./conversation-view.ts";

/**
 * Taken from the controller's own method, so the tests follow its result type.
 */
type Started = Awaited<ReturnType<Controller["startThread"]>>;

/**
 * Serves both as an upload and as the expected answer when the attachment is read back.
 */
const note = { filename: "note.txt", mediaType: "text/plain", url: "data:text/plain;base64,aGk=" };

/** A controller process over a data directory with one project, whose folder holds "src" and a link out of it. */
async function serve() {
  const dataDir = await temporaryFolder();
  const folder = await temporaryFolder();
  await mkdir(join(folder, "src"));
  await symlink(dataDir, join(folder, "out"));
  const database = await Database.open(dataDir);
  const project = await addProject(database, folder);
  // The test's own handle is needed only to add the project, and is closed before the controller
  // process opens the same directory.
  database.close();

  const start = async () => {
    const started = await startController(dataDir);
    // Registered for each process that is started, including the one after a restart, so a failing
    // test leaves none running.
    onTestFinished(() => started.kill());
    return started;
  };
  let controller = await start();
  // Reads the `controller` variable at each call, so the helpers go on working after `restart` has
  // put a new process there.
  const ask = <Answer>(operation: ControllerOperation, input?: object) => controller.request<Answer>(operation, input);
  return {
    folder,
    project,
    ask,
    /** Asks for what fails and gives the sentence and the verdict. */
    refusal: (operation: ControllerOperation, input?: object) =>
      ask(operation, input).then(
        () => "It was done.",
        ({ message, acceptance }) => [message, acceptance],
      ),
    // Fields of the request replace the defaults as a whole: passing an `intent` drops the default
    // prompt, so it has to bring its own.
    startThread: (request: object = {}) =>
      ask<Started>("startThread", {
        threadId: randomUUID(),
        projectId: project.id,
        intent: { prompt: "Go" },
        ...request,
      }),
    /** Changes what is stored behind the controller's back, for what only a run side does. */
    write(sql: string) {
      // A second connection to the file that the controller has open. The timeout lets it wait for
      // a lock to clear instead of failing at once.
      const sqlite = new DatabaseSync(join(dataDir, "local.sqlite"), { timeout: PATIENCE_MS });
      sqlite.exec(sql);
      sqlite.close();
    },
    // Names the runs that have a folder of attachments. Before the first one is stored the
    // directory may not exist, which counts as no runs.
    runsWithFiles: () => readdir(join(dataDir, "attachments")).catch(() => []),
    async restart() {
      // The old process has to be gone before a new one opens the same data directory.
      await controller.kill();
      controller = await start();
    },
  };
}

test("a thread starts once, however often its request comes", async () => {
  const { ask, folder, startThread, restart, runsWithFiles } = await serve();
  const threadId = randomUUID();
  const intent = { prompt: "Go", engineId: "codex:gpt-5", mode: "asking" };
  const request = { threadId, place: "directory", startDir: "src", attachments: [note], intent };
  const first = await startThread(request);
  expect(first).toMatchObject({
    thread: { id: threadId, title: "Go", place: "directory", startDir: "src", modeSetting: "asking" },
    firstRun: { threadId, status: "preparing" },
    replay: false,
  });

  // With the start folder gone, a fresh start would be refused. The repeated request still
  // succeeds, which shows that it is answered from what is stored.
  await rm(join(folder, "src"), { recursive: true });
  expect(await startThread(request)).toEqual({ ...first, replay: true });
  // The request was sent twice with its file, yet only the first run has a folder.
  expect(await runsWithFiles()).toEqual([first.firstRun.id]);

  // The run was still `preparing`, so the next start of the controller ends it with an error.
  // Sending the request again then returns that failed run and does not begin another.
  await restart();
  expect(await startThread(request)).toMatchObject({
    firstRun: {
      id: first.firstRun.id,
      status: "error",
      errorMessage: "Tarnwick closed before this run started. Retry to run it.",
    },
    replay: true,
  });
  expect(await ask("findThreadStart", { threadId })).toMatchObject({ firstRunId: first.firstRun.id });
  expect(await ask("listThreads")).toHaveLength(1);
});

test("a start that is refused leaves nothing behind", async () => {
  const { ask, project, refusal, startThread, runsWithFiles } = await serve();
  // Gives the first case an id that is already taken. It has no attachments, so any folder found
  // at the end must come from a refused start.
  const { thread } = await startThread();
  const inFolder = { place: "directory" };
  const outside = "The start folder must be a folder inside the project.";
  // The third entry is the verdict and counts as `rejected` when left out. The `../x` case builds
  // its sentence by cutting the full stop off `outside` and adding more words. The `out` case
  // names the link that `serve` made, which lies inside the project but leads out of it.
  const cases: [request: object, message: string, acceptance?: string][] = [
    [{ threadId: thread.id }, "This thread id already belongs to a different start request."],
    [{ projectId: randomUUID() }, "Project not found.", "unknown"],
    [{ ...inFolder, startDir: "../x" }, `${outside.slice(0, -1)}, written relative to it.`],
    [{ ...inFolder, startDir: "gone" }, "The start folder does not exist in the project."],
    [{ ...inFolder, startDir: "out" }, outside],
    [{ startDir: "src" }, "Only a thread that works in the folder itself starts in one of its sub-folders."],
    [{ ...inFolder, baseBranch: "main" }, "A thread that works in the folder itself starts from the folder as it is."],
    [{ intent: { prompt: "/goal --budget 0 Fix it" } }, "The budget of a goal must be more than $0."],
    [
      { attachments: [note, { ...note, mediaType: "", url: "data:;base64,aGk=" }] },
      expect.stringMatching(/^At most 5/),
    ],
    [{ runSettings: { brevity: "loud" } }, expect.stringMatching(/^brevity: /)],
    [{ intent: { prompt: "" } }, expect.stringMatching(/^intent.prompt: /)],
  ];
  for (const [change, message, acceptance = "rejected"] of cases) {
    // Each case gets a new thread id and a file, then its own change on top. The prompt differs
    // from that of the first thread, so reusing its id is a different request and not a repeat.
    const request = { threadId: randomUUID(), projectId: project.id, intent: { prompt: "More" }, attachments: [note] };
    expect(await refusal("startThread", { ...request, ...change })).toEqual([message, acceptance]);
  }
  // Besides showing that no thread was added, this compares the whole list with the one thread
  // that was accepted.
  expect(await ask("listThreads", { projectId: project.id })).toEqual([
    await ask("getThread", { threadId: thread.id }),
  ]);
  expect(await runsWithFiles()).toEqual([]);
});

test("a thread is read, named, marked and set as main asks", async () => {
  const { ask, project, refusal, startThread } = await serve();
  const threadId = (await startThread({ intent: { prompt: "Fix the build" } })).thread.id;

  // Outer spaces are cut and inner runs of them become one. The blank title on the next line
  // brings back the name taken from the first prompt.
  expect(await ask("renameThread", { threadId, title: " The   build " })).toMatchObject({ title: "The build" });
  expect(await ask("renameThread", { threadId, title: " " })).toMatchObject({ title: "Fix the build" });
  expect(await ask("setThreadStarred", { threadId, value: true })).toMatchObject({ starredAt: expect.any(String) });
  expect(await ask("setThreadPinned", { threadId, value: true })).toMatchObject({ pinnedAt: expect.any(String) });
  expect(await ask("setThreadMode", { threadId, mode: "asking" })).toMatchObject({ modeSetting: "asking" });
  expect(await ask("setThreadMode", { threadId, mode: null })).toMatchObject({ modeSetting: null });

  // The patch names only `prAutoCreate`, while the answer holds the complete settings, with
  // `autoCommit` at its default.
  const settings = { autoCommit: true, prAutoCreate: true };
  expect(await ask("updateThreadSettings", { threadId, patch: { prAutoCreate: true } })).toEqual(settings);
  const reasons = {
    commitUnavailable: "This folder has no writable Git repository.",
    prUnavailable: "No writable repository has a GitHub remote.",
  };
  expect(await ask("threadSettings", { threadId })).toEqual({ settings, ...reasons });
  // The project still answers `prAutoCreate: false`, so the change stayed with the thread.
  expect(await ask("threadSettings", { projectId: project.id })).toEqual({
    settings: { autoCommit: true, prAutoCreate: false },
    ...reasons,
  });
  // The granted path now leads nowhere. The settings can still be read, and the missing folder is
  // given as the reason why commits are unavailable.
  await rename(project.grant.hostPath, `${project.grant.hostPath}-moved`);
  expect(await ask("threadSettings", { threadId })).toMatchObject({
    commitUnavailable: expect.stringContaining("This folder is no longer on this Mac."),
  });

  expect(await ask("loadConversation", { threadId })).toMatchObject({
    thread: { id: threadId, projectName: project.name },
    runs: [{ prompt: "Fix the build", status: "preparing", usage: null, cost: null }],
  });
  expect(await ask("threadRunContext", { threadId })).toMatchObject({ run: null, lineage: [] });
  expect(await ask("starterChoices", { threadId })).toBe(null);

  const missing = { threadId: randomUUID() };
  // These four only read, and their refusals carry no verdict. The rename below changes something
  // and is answered with `unknown`.
  for (const operation of ["getThread", "loadConversation", "threadRunContext", "threadSettings"] as const)
    expect(await refusal(operation, missing)).toEqual(["Thread not found.", undefined]);
  expect(await refusal("renameThread", { ...missing, title: "" })).toEqual(["Thread not found.", "unknown"]);
});

test("a response is dismissed when there is one", async () => {
  const { ask, refusal, startThread, write } = await serve();
  const { thread, firstRun } = await startThread();
  const response = { threadId: thread.id, runId: firstRun.id };
  expect(await refusal("dismissThreadAttention", response)).toEqual([
    "Completed response not found. Refresh the thread and try again.",
    "unknown",
  ]);
  // Stands in for a run side that finished the turn: the run needs both the final status and a
  // response classification before it can be dismissed. Without a WHERE clause the update reaches
  // every run, which here is just one.
  write("UPDATE runs SET status = 'done', response_classification_json = '{}'");
  expect(await ask("dismissThreadAttention", response)).toBe(undefined);
});

test("a thread in the folder itself is forked with its files, once it has a finished turn", async () => {
  const { ask, refusal, startThread, runsWithFiles, write } = await serve();
  const source = await startThread({ place: "directory", attachments: [note] });
  const fork = { sourceThreadId: source.thread.id, threadId: randomUUID() };
  // The only run is still `preparing`, so there is no finished turn. The same request succeeds
  // once the status has been written below.
  expect(await refusal("forkThread", fork)).toEqual(["This thread has no finished turn to fork yet.", "rejected"]);
  const reason = expect.stringContaining("works in your folder itself");
  expect(await ask("threadSettings", { threadId: source.thread.id })).toMatchObject({
    commitUnavailable: reason,
    prUnavailable: reason,
  });
  write("UPDATE runs SET status = 'done'");

  // A blank title counts as none, so the fork is named after its source: `Go` becomes `Go (fork)`.
  expect(await ask("forkThread", { ...fork, title: "  " })).toMatchObject({
    thread: { id: fork.threadId, title: "Go (fork)" },
    runs: 1,
  });
  const { runs } = await ask<ConversationView>("loadConversation", { threadId: fork.threadId });
  // The fork was just reported to hold one run, so the first entry exists.
  const { id: runId, attachments } = runs[0]!;
  // Reads the file through the fork's own run id, which shows that the attachment came along with
  // the turn.
  expect(await ask("runAttachment", { runId, attachmentId: attachments[0]!.id })).toMatchObject(note);

  expect(await refusal("forkThread", fork)).toEqual(["This thread id is already in use.", "rejected"]);
  // One folder belongs to the source's run and one to the fork's. The refused second fork added
  // none.
  expect(await runsWithFiles()).toHaveLength(2);
});

test("without a run side a thread is archived only when nothing is live in it", async () => {
  const { ask, refusal, startThread, write } = await serve();
  const threadId = (await startThread()).thread.id;
  // With no way to cancel a run, the request fails before anything is changed, so the same thread
  // can be archived once its run is done.
  expect(await refusal("setThreadArchived", { threadId, value: true })).toEqual([
    "This thread has a run in progress and runs cannot be stopped right now. Restart Tarnwick, then archive it.",
    "unknown",
  ]);
  write("UPDATE runs SET status = 'done'");
  const archived = await ask("setThreadArchived", { threadId, value: true });
  expect(archived).toMatchObject({ archivedAt: expect.any(String) });
  // Archiving again gives an equal answer, so the time of the first archiving is kept.
  expect(await ask("setThreadArchived", { threadId, value: true })).toEqual(archived);
  // An archived thread takes no new prompt, not even with no run left in it.
  expect(await refusal("submitRun", { runId: randomUUID(), threadId, intent: { prompt: "More" } })).toEqual([
    "This thread is archived. Restore it to continue.",
    "unknown",
  ]);
  expect(await ask("setThreadArchived", { threadId, value: false })).toMatchObject({ archivedAt: null });
});
