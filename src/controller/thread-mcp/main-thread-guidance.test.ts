/*
 * Tests how guidance from a side conversation gets into the main conversation of its thread. The
 * helper starts a thread on a temporary controller, puts its first run to work, opens a side
 * conversation beside it and returns a `send` that calls the route's handler directly with a
 * made-up caller and request. The tests then change the state of a run or of the thread, and check
 * the intent with which guidance is submitted or the status with which it is refused.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { Caller } from "./host/callers.ts";
import { mainThreadGuidanceRoute } from "./main-thread-guidance.ts";

/** A thread with a run and an open side conversation, whose agent sends guidance. */
async function sideConversation(mode = "asking") {
  const controller = await temporaryController();
  const { runs, database } = controller;
  const project = await addProject(database, await temporaryFolder());
  const threadId = randomUUID();
  const intent = { prompt: "Add hats", engineId: "codex:gpt-5.5", mode };
  const { firstRun } = await controller.startThread({ threadId, projectId: project.id, place: "directory", intent });
  const work = runs.transition(runs.transition(firstRun.id, "preparing").id, "running");
  const question = { id: randomUUID(), threadId, botSlug: "contextual-ask", prompt: "Why?", engineId: "", model: "m" };
  const aside = runs.insertAside({ ...question, engineId: "codex:gpt-5.5" });
  const source = runs.transition(aside.id, "running");
  // Reads the run anew for each message, so the route sees a transition made between two sends.
  const send = async (message: string, from = source.id) => {
    const run = runs.get(from);
    const callers = { identify: (): Caller => ({ run, threadId, may: () => true }) };
    const request = { header: () => "Bearer x", query: new URLSearchParams(), json: async () => ({ message }) };
    const { answer } = mainThreadGuidanceRoute(controller);
    return (await answer(request as never, callers as never)) as { runId: string; status: string };
  };
  return { controller, work, source, send };
}

test("guidance goes into the turn at work, once, and not while that waits for the person", async () => {
  const { controller, work, source, send } = await sideConversation();
  const { runs, database } = controller;
  const { runId, status } = await send(" Use wool. ");
  expect(status).toBe("queued");
  const { prompt, mode, queueIntent } = runs.get(runId).intent;
  expect([prompt.endsWith("request:\n\nUse wool."), mode, queueIntent]).toEqual([true, "asking", "current_work"]);
  // The first message had spaces around it. It still gets the same run id, because the text is
  // trimmed before it is hashed.
  expect(await send("Use wool.")).toMatchObject({ status: "already_sent", runId, deliveryStatus: "queued" });

  database.sqlite.prepare("UPDATE runs SET pending_attention = 'question' WHERE id = ?").run(work.id);
  // Other words are needed here: "Use wool." would be answered as already sent before the route
  // looks at whether the main run waits.
  await expect(send("Use silk.")).rejects.toMatchObject({ status: 409 });
  // A blank message and one of 4,001 characters fail the body's schema, which comes first, hence
  // 400 and not 409.
  await expect(send(" ")).rejects.toMatchObject({ status: 400 });
  await expect(send("x".repeat(4_001))).rejects.toMatchObject({ status: 400 });
  await expect(send("Use silk.", work.id)).rejects.toMatchObject({ status: 403 });
  runs.transition(source.id, "done");
  await expect(send("Use silk.")).rejects.toMatchObject({ status: 403 });
});

test("without a turn at work guidance is a turn of its own, in the same mode and on the same model", async () => {
  const { controller, work, send } = await sideConversation("planning");
  // With no run left that is preparing or running, there is no turn to steer, so the intent
  // becomes "next_task".
  controller.runs.transition(work.id, "done");
  const { runId, status } = await send("Use wool.");
  expect(status).toBe("started");
  expect(controller.runs.get(runId).intent).toMatchObject({
    engineId: "codex:gpt-5.5",
    mode: "planning",
    modeSource: "user_picked",
    queueIntent: "next_task",
  });
});

test("no side conversation has anything changed in a thread that the person has set to ask since", async () => {
  const { controller, work, send } = await sideConversation("implementing");
  // The earlier run keeps "implementing", but the thread's newer setting wins when the mode of the
  // guidance is resolved.
  controller.threads.setMode(work.threadId, "asking");
  expect(controller.runs.get((await send("Remove the hats.")).runId).mode).toBe("asking");
});
