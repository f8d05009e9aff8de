/*
 * Compares what a run is said to cost with what the model was really asked for. One run is counted
 * by the provider, one breaks off and begins again, and one is cancelled; the sum over the thread
 * must equal the day's spending in the settings. That sum then becomes the daily budget, so the
 * next run has to end before it asks the model. The four scripted answers are used up in order.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { hostRequestMessage } from "#ipc/host-messages.ts";
import type { ProviderStatus } from "#ipc/provider.ts";
import type { SpendOverview } from "#ipc/usage.ts";
import type { ProductConversation } from "#shared/product/conversation.ts";
import type { RunningController } from "#test/controller.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";

/** About 45,000 tokens. */
const LONG = "A line of words.\n".repeat(10_000);

test("what a provider was asked for costs the same in the thread and in the settings, until a budget ends it", async () => {
  const broken = Promise.withResolvers<void>();
  // The second run uses two answers: the first is cut off without usage, the next reports 50,000
  // tokens. The last one hangs until the run is cancelled.
  const { controller, projectId, server } = await controllerWithAgents(
    [
      { text: "Counted.", usage: { input: 100_000, output: 1_000 } },
      { text: "Broken off, and", restUntil: broken.promise },
      { text: "begun again.", usage: { input: 50_000, output: 0 } },
      { text: "Stopped before", restUntil: new Promise(() => {}) },
    ],
    { modelUrls: ["OPENAI"] },
  );
  const credential = { engine: "api", provider: "openai", label: "mine", ciphertext: btoa("sealed") };
  await controller.request("createApiCredential", credential);
  // Not awaited, since it loops until the controller closes. It has to be running before the
  // provider is checked, or a request for the key would find nobody to answer.
  void unlockKeys(controller);
  const { providers } = await controller.request<ProviderStatus>("providerStatus", { check: true });
  // Takes a model whose two prices are neither missing nor zero; otherwise the comparisons below
  // could hold between zeros.
  const { price, value: engineId } = providers!.api.models.find(({ price }) => price?.input && price.output)!;
  // Prices are per million tokens: at 2 dollars for input, 100,000 tokens come to 0.2 dollars.
  const dollars = (input: number, output = 0) => (input * price!.input! + output * price!.output!) / 1_000_000;

  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const intent = (prompt: string) => ({ prompt, engineId, mode: "implementing" });
  const start = { threadId, projectId, place: "directory", intent: intent("Go") };
  const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
  conversation.follow(firstRun.id);
  await conversation.ended(firstRun.id);
  const send = async (prompt: string) => {
    const runId = randomUUID();
    await controller.request("submitRun", { runId, threadId, intent: intent(prompt) });
    return runId;
  };
  const answersTo = async (runId: string) => {
    await expect.poll(() => conversation.events(runId).some(({ kind }) => kind === "message.part")).toBe(true);
  };

  const second = await send(LONG);
  await answersTo(second);
  // Breaks the answer after its first part has arrived, so the prompt had surely been sent.
  broken.reject(new Error("The connection breaks."));
  await conversation.ended(second);
  const third = await send(LONG);
  await answersTo(third);
  await controller.request("cancelRun", { runId: third });
  await conversation.ended(third);

  const { runs } = await controller.request<ProductConversation>("loadConversation", { threadId });
  const costOf = (runId: string) => runs.find(({ id }) => id === runId)!.billableCost!;
  expect(costOf(firstRun.id)).toBeCloseTo(dollars(100_000, 1_000), 9);
  // Nobody counted these, but their prompts were sent.
  expect(costOf(second)).toBeGreaterThan(dollars(50_000 + 40_000));
  // The third run's request carries both long prompts, the second run's and its own; 40,000 for
  // each stays below their real size of about 45,000.
  expect(costOf(third)).toBeGreaterThan(dollars(2 * 40_000));
  const { today } = await controller.request<SpendOverview>("spendOverview");
  expect(today.apiUsd).toBeCloseTo(
    runs.reduce((sum, { billableCost }) => sum + billableCost!, 0),
    9,
  );
  // The broken attempt and the cancelled run, whose usage was not reported.
  expect(today.unknownApiCosts).toBe(2);

  const asked = server.prompts.length;
  await controller.request("setSpendBudgets", { dailyUsd: today.apiUsd, monthlyUsd: null });
  const last = await send("More");
  await conversation.ended(last);
  const [status, reason] = await conversation.endOf(last);
  expect([status, reason, server.prompts.length]).toEqual([
    "error",
    expect.stringContaining("daily API budget"),
    asked,
  ]);
});

async function unlockKeys(controller: RunningController) {
  try {
    for (;;) {
      const { hostRequest } = hostRequestMessage.parse(await controller.next((message) => "hostRequest" in message));
      controller.send({ hostReply: { id: hostRequest.id, ok: true, apiKey: "sk-made-up" } });
    }
  } catch {
    // The controller has closed.
  }
}
