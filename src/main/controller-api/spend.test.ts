/*
 * Runs one scripted conversation through the controller API, then follows its token usage into the
 * run's events, the loaded conversation and the usage overview. The steps share one controller and
 * depend on their order: the first run must have ended before its usage is read, and the budget
 * must be set before the second run is sent.
 */
import { expect, test } from "vitest";
import { Conversation, startScriptedController } from "#test/conversation.ts";
import { createControllerApi } from "./controller-api.ts";

test("a window reads what a run used and cost, and holds the next one to a budget", async () => {
  const { controller, projectId } = await startScriptedController();
  const api = createControllerApi({
    request: (operation, input) => controller.request(operation, input),
    send() {},
    close: async () => {},
  });
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const tokens = { inputTokens: 700, outputTokens: 30, cacheRead: 0, cacheCreate: 0 };
  const payload = { callId: "c", status: "complete", tokens, engineId: "api:openai/gpt-9", model: "gpt-9" };
  const usage = { write: { __usage__: true, queryId: "q", usage: { kind: "modelCall", writeId: "w", payload } } };
  const counted = { write: { kind: "usage", data: tokens } };
  // Read twice, the receipt counts once.
  const script = JSON.stringify([[usage, usage, counted, { done: "Done." }]]);
  const intent = { prompt: script, engineId: "api:openai/gpt-9", model: "gpt-9" };
  const { runId } = await api["threads.start"]({ threadId, projectId, intent, place: "directory" });
  conversation.follow(runId);
  await conversation.ended(runId);

  expect(conversation.events(runId)).toContainEqual({
    kind: "usage",
    data: { ...tokens, costBasis: "api-key", costBreakdown: {}, usageAccounting: expect.any(Object) },
  });
  // Without a catalog nobody knows a price.
  const costs = { cost: null, billableCost: null, costBasis: "api-key", costBreakdown: {}, credentialKind: "api-key" };
  expect(await api["conversation.load"]({ threadId })).toMatchObject({
    snapshot: { runs: [{ usage: tokens, ...costs }] },
  });
  // Both copies of the receipt carry writeId "w". Counted twice, they would give 1400 and 60
  // tokens here instead of 700 and 30.
  const spent = {
    apiUsd: 0,
    unknownApiCosts: 1,
    subscriptionCalls: 0,
    localCalls: 0,
    inputTokens: 700,
    outputTokens: 30,
  };
  const budgets = await api["usage.budgets.set"]({ dailyUsd: 5, monthlyUsd: null });
  // With a single run on record, the totals, today, its provider and its project all show the same
  // figures.
  expect(await api["usage.overview"]({})).toMatchObject({
    budgets,
    totals: spent,
    today: spent,
    providers: [{ id: "openai", ...spent }],
    projects: [{ id: projectId, ...spent }],
  });

  // The recorded cost is 0 dollars against a limit of 5, with one call of unknown cost, and still
  // this run has to end in an error instead of answering "Never."
  const next = await conversation.send([[{ done: "Never." }]], { engineId: "api:openai/gpt-9" });
  conversation.follow(next);
  await conversation.ended(next);
  const [status, message] = await conversation.endOf(next);
  expect([status, message]).toEqual(["error", expect.stringMatching(/^New API work is paused: recorded daily usage/)]);
});
