/*
 * Drives the run-side operations against a scripted controller, in which a prompt is itself a JSON
 * list of the steps its run will take. Each test starts a conversation, calls operations through
 * `asking`, and polls events or files, because runs proceed on their own while the test goes on.
 * Together the tests cover guiding a run at work, holding and changing queued prompts, telling a
 * run again of guidance, and reading back tool results and folder state.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { OperationName } from "#ipc/operations.ts";
import { operations } from "#ipc/operations.ts";
import { readAnswers } from "#lib/desktop-agent/answers-file.ts";
import { DispatchReceipts } from "#lib/desktop-agent/dispatch-receipts.ts";
import type { RunningController } from "#test/controller.ts";
import { Conversation, startScriptedController } from "#test/conversation.ts";
import { working, worksOn } from "#test/temporary-run-side.ts";

/** Asks the controller, and holds its answer against what the window accepts. */
function asking(controller: RunningController) {
  // Takes both names of an operation: the controller's, to send the request, and the window's, to
  // find the reply schema. A reply that does not fit the schema throws here, before the test
  // compares anything.
  return async (operation: ControllerOperation, name: OperationName, request: object = {}) =>
    operations[name].reply.parse(await controller.request(operation, request)) as Record<string, unknown>;
}

test("the person guides the run at work, and has it go on without waiting", async () => {
  const { controller, projectId } = await startScriptedController();
  const ask = asking(controller);
  const conversation = new Conversation(controller);
  // Chosen before anything is sent, because the script of the first run has to name this guidance
  // in its tokens. The same id is handed to `send` below.
  const guidance = randomUUID();
  const steps = [{ ask: `prompt-waiting:${guidance}` }, { ask: `steer-now:${guidance}` }, { background: 2 }];
  const run = await conversation.start(projectId, [[working, ...steps, { done: "Done." }]]);
  // Keeps the label of status events and drops other kinds, so the length of the list tells how
  // many statuses the run has shown.
  const labels = () => conversation.events(run).flatMap((event) => (event.kind === "status" ? [event.data.label] : []));
  // Guidance is sent only once the run has shown its first status, so it reaches a run that is
  // already at work.
  await expect.poll(labels).toEqual(["Working"]);

  await conversation.send([[{ done: "On its own." }]], { queueIntent: "current_work" }, guidance);
  await expect.poll(labels).toHaveLength(2);
  // A function rather than one call, because the same request is made twice: it succeeds now and
  // is rejected after the guidance has had its turn.
  const accept = () => ask("acceptSteeringNow", "runs.acceptSteeringNow", { queryId: guidance });
  expect(await accept()).toEqual({ ok: true });
  await expect.poll(labels).toHaveLength(3);
  const background = () => ask("backgroundWaiting", "runs.backgroundWaiting", { runId: run });
  // The count comes from the `background: 2` step in the script.
  expect(await background()).toEqual({ ok: true, moved: 2 });

  // Nobody took it, so it has a turn of its own.
  await conversation.ended(guidance);
  expect(await conversation.endOf(guidance)).toEqual(["done", null, "On its own."]);
  // With the run over there is nothing left to move, which is answered with `ok: false` and a null
  // count, not with an error or a 0.
  expect(await background()).toEqual({ ok: false, moved: null });
  await expect(accept()).rejects.toMatchObject({
    message: "This guidance has already been applied or removed.",
    acceptance: "rejected",
  });
});

test("a waiting prompt is held, changed, moved and deleted, and nothing starts while it is held", async () => {
  const { controller, projectId } = await startScriptedController();
  const ask = asking(controller);
  const conversation = new Conversation(controller);
  const run = await conversation.start(projectId, worksOn);
  const edited = await conversation.send([[{ done: "Old." }]]);
  const deleted = await conversation.send([[{ done: "Never." }]]);
  // The first event shows that the run has started, so the status read next finds it active.
  await expect.poll(() => conversation.events(run).length).toBe(1);
  const { active, waiting } = await ask("runQueueStatus", "runQueue.status");
  expect(active).toMatchObject([{ id: run, label: "Run" }]);
  // They wait for their own thread, which shows them, and not for a place.
  expect(waiting).toEqual([]);

  const hold = (queryId: string) => ask("holdQueuedPrompt", "runs.holdQueuedPrompt", { queryId });
  // The token is split off because its value cannot be known beforehand; the rest is compared
  // exactly. It also shows that a prompt sent without an intent is queued as `next_task`.
  const { holdToken, ...held } = await hold(edited);
  expect(held).toEqual({ prompt: JSON.stringify([[{ done: "Old." }]]), queueIntent: "next_task" });
  // A prompt has one hold at a time, so a second attempt fails while the first token is still
  // good.
  await expect(hold(edited)).rejects.toThrow("This prompt has already started or is open somewhere else.");
  // Ending the run takes away what the prompts were waiting for. From here on it is the hold that
  // keeps `edited` from starting, and the token must still be renewable.
  await controller.request("cancelRun", { runId: run });
  await conversation.ended(run);
  expect(await ask("renewQueuedPromptHold", "runs.renewQueuedPromptHold", { queryId: edited, holdToken })).toEqual({
    ok: true,
  });
  const move = { queryId: deleted, queueIntent: "current_work" };
  expect(await ask("moveQueuedPrompt", "runs.moveQueuedPrompt", move)).toEqual({ ok: true });
  // Deleting needs a hold too, so this prompt gets a token of its own, renamed to keep it apart
  // from the one for `edited`.
  const { holdToken: toDelete } = await hold(deleted);
  await ask("deleteQueuedPrompt", "runs.deleteQueuedPrompt", { queryId: deleted, holdToken: toDelete });
  await expect(controller.request("getRun", { runId: deleted })).rejects.toThrow("Run not found.");
  // The run ahead has ended and the other prompt is gone, yet this one is still queued: the hold
  // is what stops it.
  expect(await controller.request("getRun", { runId: edited })).toMatchObject({ status: "queued" });

  const prompt = JSON.stringify([[{ done: "New." }]]);
  // Saving the new text also ends the hold, so the prompt starts without a separate release and
  // its run answers "New.".
  await ask("updateQueuedPrompt", "runs.updateQueuedPrompt", { queryId: edited, holdToken, prompt });
  await conversation.ended(edited);
  expect(await conversation.endOf(edited)).toEqual(["done", null, "New."]);
  // The update has already used up the token, so a late release gets `ok: false` instead of an
  // error.
  const released = await ask("releaseQueuedPrompt", "runs.releaseQueuedPrompt", { queryId: edited, holdToken });
  expect(released).toEqual({ ok: false });
});

test("the run at work hears again of guidance that was open for editing when it first heard", async () => {
  const { controller, dataDir, projectId } = await startScriptedController();
  const ask = asking(controller);
  const conversation = new Conversation(controller);
  const run = await conversation.start(projectId, worksOn);
  await expect.poll(() => conversation.events(run).length).toBe(1);
  const queryId = await conversation.send([[{ done: "Old." }]], { queueIntent: "current_work" });
  // Reads the answers file of the run directly, since the test wants to know what the run was told
  // and not what a window sees.
  const answers = new DispatchReceipts(join(dataDir, "engine-runs-dispatch-receipts")).answersPath(run, 1);
  // Tokens are the keys of one object, so a second telling can be counted only if its token
  // differs. Matching on the prefix finds both.
  const told = () => Object.keys(readAnswers(answers)).filter((token) => token.startsWith(`prompt-waiting:${queryId}`));
  // The first telling has to be in the file before the prompt is held; otherwise the second could
  // not be told apart from a late first.
  await expect.poll(told).toHaveLength(1);

  const { holdToken } = await ask("holdQueuedPrompt", "runs.holdQueuedPrompt", { queryId });
  await ask("releaseQueuedPrompt", "runs.releaseQueuedPrompt", { queryId, holdToken });
  // Releasing the hold with the text unchanged is enough for the run to be told once more.
  await expect.poll(told).toHaveLength(2);
});

test("a window reads what became of a run's tools, and how the folder stands in which they worked", async () => {
  const { controller, projectId } = await startScriptedController();
  const ask = asking(controller);
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const call = { kind: "tool.call", data: { id: "c", name: "Bash", args: {}, startedAt: 1 } };
  const result = { id: "c", ok: true, result: "Fine.", elapsedMs: 1 };
  // Puts 498 other frames between the call and its result, so the result is the 500th frame
  // written and has to be found behind all of them.
  const many = { writeMany: { frame: working.write, times: 498 } };
  const steps = [{ write: call }, many, { write: { kind: "tool.result", data: result } }, { done: "Done." }];
  const run = await conversation.start(projectId, [steps]);
  await conversation.ended(run);

  const resultOf = (toolCallId: string) => ask("toolResult", "conversation.toolResult", { runId: run, toolCallId });
  expect(await resultOf("c")).toEqual({ result });
  // An unknown tool call is answered with null and not with an error.
  expect(await resultOf("other")).toEqual({ result: null });
  // The second id belongs to no run. It is left out of the answer below, while the real run gets
  // an entry even without a transcript.
  const runIds = [run, randomUUID()];
  const probes = (thread: string) => ask("runTranscripts", "conversation.transcripts", { threadId: thread, runIds });
  expect(await probes(threadId)).toEqual({ [run]: { transcript: null, live: false } });
  // The same run ids asked under another thread give nothing: a run is reported only for the
  // thread it belongs to.
  expect(await probes(randomUUID())).toEqual({});
  expect(await ask("threadRecaps", "threads.recaps", { threadId })).toEqual([]);
  expect(await ask("listWorkerControls", "runs.workerControls", { queryId: run })).toEqual([]);
  // Without git in this folder the status still answers, with `git: null`, and the diff below says
  // `none` instead of failing.
  expect(await ask("workspaceDirectoryStatus", "workspace.directoryStatus", { threadId })).toMatchObject({ git: null });
  expect(await ask("workspaceDirectoryDiff", "workspace.directoryDiff", { threadId })).toMatchObject({
    status: "none",
  });
});
