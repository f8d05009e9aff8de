/*
 * Checks that on a full disk each listed change fails with the same helpful sentence, and that a
 * change works again once there is room. While the disk still has space, changesOf builds
 * projects, threads, runs, goals and other things, and returns pairs of an operation and its
 * input. The test then empties the database's log, fills the disk and runs the pairs one after
 * another. All preparation has to come before the filling, or it would fail itself instead of the
 * change under test.
 */
import { randomUUID } from "node:crypto";
import { lstat, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { APPLICATION_CONTROLLER } from "#test/controller.ts";
import { SCRIPTED_ENGINE } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import { addProject } from "#test/projects.ts";
import { scriptedModels } from "#test/run-side.ts";
import { smallDisk } from "#test/small-disk.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { startExecution } from "../execution/start.ts";
import { Controller } from "../facade/controller.ts";
import { startersDirOf } from "../templates/starter-repositories.ts";
import { failureReply } from "./failure-reply.ts";
import { run } from "./run.ts";

async function newFolder(name: string): Promise<string> {
  // Each call makes its own temporary parent, so the given name is just the last part of the path
  // and cannot clash.
  const path = join(await temporaryFolder(), name);
  await mkdir(path);
  await writeFile(join(path, "notes.txt"), "");
  return path;
}

/** Something of everything that can be changed, and for each change a request that is in order. */
async function changesOf(controller: Controller): Promise<[ControllerOperation, object][]> {
  const { database, goals, notifications, runs, savedPrompts, threads, todos } = controller;
  const { id: projectId } = await addProject(database, await newFolder("shop"));
  const { id: otherProject } = await addProject(database, await newFolder("api"));
  const chosen = await newFolder("docs");
  // Read as bigint, since an inode number above 2^53 would lose digits as a plain number. Both go
  // into the request as strings.
  const { dev, ino } = await lstat(chosen, { bigint: true });
  // Every call starts a new thread with a first run, so a change that needs a thread in a state of
  // its own can have one.
  const begin = (place: "directory" | "sandbox" = "directory") => {
    const { thread, firstRun } = threads.start({ threadId: randomUUID(), projectId, place, intent: { prompt: "Go" } });
    return { threadId: thread.id, runId: firstRun.id };
  };

  const { threadId, runId } = begin();
  // The run passes through "running" on its way to "done". It is then marked as awaiting the user,
  // and is the run that dismissThreadAttention is given below.
  for (const status of ["running", "done"] as const) runs.transition(runId, status);
  runs.recordResponseClassification(runId, { disposition: "awaiting_user" });
  // This thread's first run is never moved on, so the prompts inserted after it stay queued behind
  // it.
  const busy = begin();
  const queue = () => database.transaction(() => runs.insert(randomUUID(), busy.threadId, { prompt: "More" })).run.id;
  // The default value is worked out anew on each call, so every hold() queues a fresh prompt and
  // holds it. Renewing, releasing, updating and deleting thus each have a prompt and token of
  // their own.
  const hold = (queryId = queue()) => ({ queryId, holdToken: runs.holdQueuedPrompt(queryId).holdToken });
  const copied = begin("sandbox").threadId;
  // The copy is made while there is room, so that the later upload into it fails on its own write.
  // The prepareWorkspace request names another sandbox thread, which has no workspace yet.
  await controller.prepareWorkspace(copied);

  const criteria = [{ text: "It works", checkKind: "human" as const }];
  // This goal stays active, for the requests that pause, clear and dismiss it.
  const pursued = goals.create({ threadId: begin().threadId, objective: "Ship", criteria });
  // The second goal belongs to a thread whose run was cancelled. Its one criterion is recorded as
  // not checkable and the goal is paused, which readies it for accepting the criterion and for the
  // update.
  const stopped = begin();
  runs.transition(stopped.runId, "cancelled");
  const { id: goalId, criteria: open } = goals.create({ threadId: stopped.threadId, objective: "Ship", criteria });
  goals.recordVerification({
    goalId,
    criterionId: open[0]!.id,
    status: "not_checkable",
    evidence: {},
    checkedByRunId: stopped.runId,
  });
  goals.pause(stopped.threadId);
  const goal = { threadId: stopped.threadId, goalId };

  const { id: prompt } = savedPrompts.create({ name: "Daily", prompt: "Look" });
  const { id: todo } = await todos.add({ projectId, threadId: null, text: "Do" });
  const subject = `thread:${threadId}`;
  // Without an unread notification, the two operations that mark things read would have nothing to
  // store.
  notifications.record({ eventKey: "a", subject, title: "Done", body: "" });

  // The calls to begin, queue and hold inside the list run as it is built, with room on the disk.
  // The requests share objects, so the order would matter if they succeeded: otherProject is
  // removed, for one, and the main thread is archived before it gets another prompt. They can
  // stand together because each is expected to fail.
  return [
    ["reconnectProject", { projectId: otherProject, path: chosen, expected: { device: `${dev}`, inode: `${ino}` } }],
    ["grantFolder", { path: chosen, name: "Docs" }],
    ["renameProject", { projectId, name: "Store" }],
    ["setDefaultProject", { projectId: otherProject }],
    ["setProjectIncludeUntracked", { projectId, includeUntracked: false }],
    ["removeProject", { projectId: otherProject }],
    ["createProjectFromTemplate", { templateId: "blank", parentPath: await temporaryFolder() }],
    ["setSetting", { key: "theme", value: "dark" }],
    ["setSpendBudgets", { dailyUsd: 1, monthlyUsd: null }],
    ["startThread", { threadId: randomUUID(), projectId, intent: { prompt: "Go" } }],
    ["updateThreadSettings", { threadId, patch: { autoCommit: true } }],
    ["setThreadMode", { threadId, mode: "asking" }],
    ["renameThread", { threadId, title: "Prices" }],
    ["forkThread", { sourceThreadId: threadId, threadId: randomUUID() }],
    ["dismissThreadAttention", { threadId, runId }],
    ["setThreadStarred", { threadId, value: true }],
    ["setThreadPinned", { threadId, value: true }],
    ["setThreadArchived", { threadId, value: true }],
    ["submitRun", { runId: randomUUID(), threadId, intent: { prompt: "More" } }],
    ["prepareWorkspace", { threadId: begin("sandbox").threadId }],
    ["workspaceUploadFile", { threadId: copied, filePath: "a.bin", base64: "A".repeat(10_000) }],
    ["createSavedPrompt", { name: "Weekly", prompt: "Look" }],
    ["updateSavedPrompt", { id: prompt, name: "Weekly" }],
    ["removeSavedPrompt", { id: prompt }],
    ["addTodo", { projectId, text: "More" }],
    ["setTodoDone", { id: todo, done: true }],
    ["removeTodo", { id: todo }],
    ["markNotificationsRead", { all: true }],
    ["setNotificationViewing", { subject, viewing: true }],
    ["holdQueuedPrompt", { queryId: queue() }],
    ["renewQueuedPromptHold", hold()],
    ["releaseQueuedPrompt", hold()],
    ["updateQueuedPrompt", { ...hold(), prompt: "Other" }],
    ["deleteQueuedPrompt", hold()],
    ["moveQueuedPrompt", { queryId: queue(), queueIntent: "current_work" }],
    ["goalsCommand", { threadId, args: "Ship it" }],
    ["goalsCommand", { threadId: pursued.threadId, args: "pause" }],
    ["goalsCommand", { threadId: pursued.threadId, args: "clear" }],
    ["goalsDismiss", { goalId: pursued.id }],
    ["goalsAcceptCriterion", { ...goal, criterionId: open[0]!.id }],
    ["goalsUpdate", { ...goal, objective: "Test", criteria, maxTurns: 3, budgetUsd: null }],
  ];
}

describeWith("the right to mount a disk", "a full disk", () => {
  test("no change that was not stored counts as done, and each says what to do", async () => {
    const disk = await smallDisk();
    const controller = await Controller.open(join(disk.folder, "controller"), {
      startersDir: startersDirOf(APPLICATION_CONTROLLER),
    });
    onTestFinished(async () => void (await controller.close()));
    const execution = startExecution(controller, {
      env: {},
      engineDir: SCRIPTED_ENGINE.TARN_LOCAL_ENGINE_DIR,
      repoRoot: null,
      capturePlaywrightDir: null,
      models: scriptedModels,
    });
    const changes = await changesOf(controller);
    // An error is turned into the sentence that main would be told, so one failed change does not
    // stop the loop and a change that wrongly succeeds shows up as "done".
    const outcome = async ([name, input]: (typeof changes)[number]) => {
      try {
        await run(controller, name, input, execution);
        return [name, "done"];
      } catch (error) {
        return [name, failureReply(name, error).error];
      }
    };

    // Until it is written into the database, the log of changes has room that it uses again.
    controller.database.sqlite.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    // The truncating checkpoint has cut the log to zero bytes, so the next commit must ask the
    // disk for space. Filling it before the checkpoint could make the checkpoint itself fail.
    disk.fill();
    const outcomes = [];
    // The changes run one at a time, so no two compete for the last bytes and the outcomes keep
    // the order of the list.
    for (const change of changes) outcomes.push(await outcome(change));
    // The lists are compared by position, since goalsCommand occurs three times and a lookup by
    // name would merge its outcomes.
    expect(outcomes).toEqual(changes.map(([name]) => [name, "The disk is full. Free some space, then try again."]));

    disk.free();
    // The same controller is used without being opened again, which shows that the failed writes
    // did not leave it stuck.
    expect(await outcome(changes.find(([name]) => name === "renameThread")!)).toEqual(["renameThread", "done"]);
  });
});
