/*
 * Runs a scripted model that reads a file, then swaps its context for notes, and checks message by
 * message what the model is sent before, after and in the next run. The script is a list, so the
 * request at index n of server.prompts is the one answered by step n. Steps 0 to 4 belong to the
 * first run and step 5 to the second. A promise holds step 1 back until the person's correction
 * has been submitted.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";

const NOTES = {
  goal: "Sell shoes",
  constraints: ["Never sell sandals"],
  decisions: [],
  unfinished: ["Add hats"],
  sources: ["stock.txt"],
};

test("a model begins a fresh context in its work, and neither it nor the next run loses what came before", async () => {
  const corrected = Promise.withResolvers<void>();
  // An empty goal makes the first set of notes unacceptable, so step 1 must leave the context as
  // it was, and step 2 tries again with complete ones.
  const { controller, folder, projectId, server } = await controllerWithAgents([
    { tools: [{ tool: "Read", input: { path: "stock.txt" } }] },
    { tools: [{ tool: "NewContext", input: { ...NOTES, goal: "" } }], until: corrected.promise },
    { tools: [{ tool: "GetContextRemaining" }, { tool: "NewContext", input: NOTES }] },
    { tools: [{ tool: "history_search", input: { query: "moccasins" } }] },
    { text: "Ready for hats." },
    { text: "Hats are next." },
  ]);
  await writeFile(join(folder, "stock.txt"), "Seven moccasins\n");
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const intent = { prompt: "Look at the stock", engineId: "api:custom-openai/scripted", mode: "implementing" };
  const start = { threadId, projectId, place: "directory", intent };
  const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
  conversation.follow(firstRun.id);
  // Two requests mean that the file has been read and the answer with the bad notes is being held,
  // so the correction arrives in the middle of the work.
  await expect.poll(() => server.prompts.length).toBe(2);
  const correction = { ...intent, prompt: "Only leather", queueIntent: "current_work" };
  await controller.request("submitRun", { runId: randomUUID(), threadId, intent: correction });
  // Released only now; earlier, the run could renew its context or end before the correction was
  // there.
  corrected.resolve();
  await conversation.ended(firstRun.id);
  expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Ready for hats."]);

  type Message = { role: string; content: string; tool_calls?: { function: { name: string } }[] };
  const asked = (index: number): Message[] => server.prompts[index]!.body.messages;
  // Notes that cannot be kept change nothing.
  expect(JSON.stringify(asked(2))).toContain("Seven moccasins");
  // The fresh context holds, after its first message, the notes, the original prompt and the
  // correction as messages of their own, then the calls that began it with their results.
  const [, notes, prompt, added, ...rest] = asked(3);
  expect(notes!.content).toMatch(/^\[Tarn context window .*Never sell sandals/s);
  expect(prompt!.content).toContain("Look at the stock");
  expect(added!.content).toContain("Only leather");
  expect(rest.map(({ role }) => role)).toEqual(["assistant", "tool", "tool"]);
  expect(rest[1]!.content).toMatch(/^About \d+ of \d+ tokens remain\.$/);
  // What the file said has left the context, and neither tool result brings it back.
  expect(JSON.stringify(rest)).not.toContain("moccasins");
  // It is not lost, though: history_search still finds it, and its result is the last message of
  // the following request.
  expect(asked(4).at(-1)!.content).toMatch(/window:.*Seven <b>moccasins<\/b>/s);

  const next = randomUUID();
  await controller.request("submitRun", { runId: next, threadId, intent: { ...intent, prompt: "What is next?" } });
  await conversation.ended(next);
  const history = JSON.stringify(asked(5));
  expect(history).toContain("Never sell sandals");
  expect(history).toContain("Ready for hats.");
  // The run is replayed from the calls on with which its fresh context began.
  const replayed = asked(5).flatMap(({ tool_calls = [] }) => tool_calls.map((call) => call.function.name));
  // The Read call came before the fresh context, so it must not lead the replay.
  expect(replayed.slice(0, 2)).toEqual(["GetContextRemaining", "NewContext"]);
});
