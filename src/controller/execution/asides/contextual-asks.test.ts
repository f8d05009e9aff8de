/*
 * Tests side questions against a scripted controller, where each question's prompt carries, as
 * JSON, the script to be played. A thread is first kept busy with a run that doesn't finish, and
 * questions are then asked beside it. The tests check answers, repeats, follow-ups, refusals and
 * cancelling, and what an answer says after its controller went away.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { RunStatus } from "#ipc/runs.ts";
import { Conversation, startScriptedController } from "#test/conversation.ts";
import type { Script } from "#test/run-side.ts";
import { working, worksOn } from "#test/temporary-run-side.ts";

/** A thread whose run works on, and a way to ask beside it. */
async function busyThread() {
  const { controller, dataDir, projectId } = await startScriptedController();
  const conversation = new Conversation(controller);
  const run = await conversation.start(projectId, worksOn);
  // Waits for the run's first event, so that the questions are asked while it is really at work.
  await expect.poll(() => conversation.events(run).length).toBe(1);
  // The run id can be passed in, so that a test can send the same request twice.
  const ask = async (script: Script, more: object = {}, runId: string = randomUUID()) => {
    const { threadId, controller } = conversation;
    const question = {
      threadId,
      runId,
      prompt: JSON.stringify(script),
      engineId: "api:openai/gpt-5",
      ...more,
    };
    await controller.request("contextualAsk", question);
    return runId;
  };
  // Goes through conversation.controller at call time, since a test may put a new controller there
  // after a restart.
  const statusOf = async (runId: string) =>
    (await conversation.controller.request<{ status: RunStatus }>("getRun", { runId })).status;
  return { conversation, controller, dataDir, run, ask, statusOf };
}

test("a question is answered beside the run, while the run goes on, and can be followed up once", async () => {
  const { ask, conversation, controller, run, statusOf } = await busyThread();
  const question = await ask([[working, { done: "Wool." }]]);
  // The same id and script again: it must be accepted without an error and without a second
  // answer.
  await ask([[working, { done: "Wool." }]], {}, question);
  await conversation.ended(question);
  expect(await conversation.endOf(question)).toEqual(["done", null, "Wool."]);
  // The thread's own run must not have been ended by the answer beside it.
  expect(await statusOf(run)).toBe("running");

  const followup = { contextualFollowupOfRunId: question };
  // The script asks a question of its own, which nobody can reply to. The label checked below
  // shows that it was answered automatically.
  const open = await ask([[working, { ask: "q" }, { done: "Sheep." }]], followup);
  // While `open` is still running it can't be followed up. The pattern allows for two different
  // refusals.
  await expect(ask(worksOn, { contextualFollowupOfRunId: open })).rejects.toThrow(
    /^(Wait for the current|This context)/,
  );
  await conversation.ended(open);
  const labels = conversation.events(open).flatMap((event) => (event.kind === "status" ? [event.data.label] : []));
  expect(labels).toContain("Answered its own question: nobody can reply in this side conversation");
  // `question` already has `open` as its follow-up, so a second one would fork the conversation.
  await expect(ask(worksOn, followup)).rejects.toMatchObject({
    message: expect.stringContaining("already has a newer follow-up"),
    acceptance: "rejected",
  });
  await expect(ask(worksOn, { engineId: "nobody:knows" })).rejects.toThrow("That model is no longer available.");

  const stopped = await ask(worksOn);
  // Cancels after the first event, so that a run at work is stopped and not one that is still
  // starting.
  await expect.poll(() => conversation.events(stopped).length).toBe(1);
  await controller.request("cancelRun", { runId: stopped });
  await conversation.ended(stopped);
  expect(await statusOf(stopped)).toBe("cancelled");
  expect(await statusOf(run)).toBe("running");
});

test.each(["close", "kill"] as const)("an answer that the controller's %s cuts off says so", async (how) => {
  const { ask, conversation, controller, dataDir } = await busyThread();
  const question = await ask(worksOn);
  await expect.poll(() => conversation.events(question).length).toBe(1);
  // With "close" the controller can end its runs in order before it is killed; with "kill" it gets
  // no such chance. Both must leave the same message behind.
  if (how === "close") await controller.close();
  controller.kill();
  await controller.ended;
  // The same data directory, so that the new controller finds the question that the old one left.
  conversation.controller = (await startScriptedController({ dataDir })).controller;
  const interrupted = "Tarnwick closed before this answer finished. Ask again to retry.";
  await expect
    .poll(async () => (await conversation.endOf(question)).join())
    .toBe(["error", interrupted, "LOCAL_INTERRUPTED"].join());
});
