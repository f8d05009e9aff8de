/*
 * Sends one question through localModelEndpoint to a scripted model server and checks three
 * things: the request that arrived, the answer or error that came back, and the report given to
 * onCall. The helper builds the endpoint from an engine id, so a test mostly differs by its id and
 * its script.
 */
import { expect, test, vi } from "vitest";
import type { ModelStep } from "#test/model-server.ts";
import { modelServer } from "#test/model-server.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { model } from "#test/provider-records.ts";
import { SpendBudgetExceeded } from "../pricing/spend.ts";
import { localModelEndpoint, type ModelTransport } from "./endpoint.ts";

/** Asks a model behind a key, whose server answers from the script. */
async function ask(engineId: string, script: ModelStep[], more: Partial<ModelTransport> = {}, timeoutMs = PATIENCE_MS) {
  const server = await modelServer(script);
  // The provider stands between the colon and the first slash, and the rest is the model:
  // "api:groq/openai/gpt-oss-20b" gives "groq" and "openai/gpt-oss-20b", with the second slash
  // kept.
  const [, provider = ""] = /:([^/]*)/.exec(engineId) ?? [];
  const option = model(engineId, { provider, modelId: engineId.slice(`api:${provider}/`.length) });
  const onCall = vi.fn();
  const apiKey = async () => ({ apiKey: "secret", baseUrl: `${server.url}/v1/` });
  const endpoint = localModelEndpoint(
    { provider: "api", engineId, option, runtime: {}, reasoningLevel: "low" },
    { env: {}, apiKey, timeoutMs, ...more },
    { onCall },
  );
  const signal = AbortSignal.timeout(timeoutMs);
  const messages = [{ role: "user" as const, content: "Hello" }];
  // A failure comes back as the answer, so that a test can look at the error and at the report of
  // the same call.
  const answer = await endpoint.complete({ messages, maxOutputTokens: 400, signal }).catch((error) => error);
  return {
    answer,
    onCall,
    asked: server.prompts.map(({ headers, body }) => ({ ...body, key: headers.authorization })),
  };
}

const hello = { text: "Hi", usage: { input: 10, cached: 4, output: 2 } };

// Each body lists only the fields that matter, since toMatchObject passes over the others. The
// question allows 400 output tokens in each case, yet the groq one expects 1,000.
test.each([
  ["api:openai/gpt-5-mini", { temperature: 0, max_completion_tokens: 400, reasoning_effort: "low" }],
  [
    "api:groq/openai/gpt-oss-20b",
    { model: "openai/gpt-oss-20b", max_completion_tokens: 1_000, reasoning_effort: "low" },
  ],
  ["api:openrouter/qwen/qwen3", { max_tokens: 400, reasoning: { effort: "none" } }],
  ["api:meta/muse-spark", { input: [{ role: "user" }], max_output_tokens: 400, reasoning: { effort: "low" } }],
])("%s is asked in its provider's own words", async (engineId, body) => {
  const { answer, asked, onCall } = await ask(engineId, [hello]);
  expect(answer).toMatchObject({ text: "Hi", tokens: { prompt: 10, cached: 4, completion: 2 } });
  expect(asked).toMatchObject([{ ...body, key: "Bearer secret" }]);
  // The 10 prompt tokens include the 4 cached ones. The report counts them apart, which leaves 10
  // - 4 = 6 as input.
  const tokens = { inputTokens: 6, cacheRead: 4, outputTokens: 2, cacheCreate: 0 };
  expect(onCall.mock.calls).toMatchObject([[{ ok: true, tokens }]]);
});

// The script refuses the first request and answers the second, so one call to complete makes two
// requests: the first with temperature 0, the second without the field.
test("a model that refuses a temperature is asked without one", async () => {
  const refusal = { error: { status: 400, message: "Unsupported value: 'temperature'" } };
  const { answer, asked } = await ask("api:openai/gpt-5", [refusal, hello]);
  expect(answer).toMatchObject({ text: "Hi" });
  expect(asked.map(({ temperature }) => temperature)).toEqual([0, undefined]);
});

test("an answer whose provider does not count costs about what was sent and heard", async () => {
  // Counts of zero are taken as no counts: tokens is null, and the estimate comes from the texts,
  // 2 for "Hello" and 1 for "Hi".
  const { onCall } = await ask("api:openai/gpt-5", [{ text: "Hi", usage: { input: 0, output: 0 } }]);
  expect(onCall.mock.calls).toMatchObject([
    [{ ok: true, tokens: null, estimate: { inputTokens: 2, outputTokens: 1 } }],
  ]);
});

test("a failure is told and counted, but not what a budget held back", async () => {
  const unpaid = await ask("api:openai/gpt-5", [{ error: { status: 402 } }]);
  expect(unpaid.answer.message).toBe("The classifier’s provider answered HTTP 402.");
  expect(unpaid.onCall.mock.calls).toMatchObject([[{ ok: false, tokens: null, error: unpaid.answer.message }]]);
  // This step never answers, so the signal of 500 ms ends the call, and the message tells that
  // limit as 1 seconds. An aborted signal also makes complete add an estimate, which the refusal
  // with 402 above does not get.
  const late = await ask("api:openai/gpt-5", [{ until: new Promise(() => {}) }], {}, 500);
  expect(late.answer.message).toBe("The classifier did not answer within 1 seconds.");
  // The question was sent, and is paid for.
  expect(late.onCall.mock.calls).toMatchObject([[{ ok: false, tokens: null, estimate: { inputTokens: 2 } }]]);

  // Takes the place of the helper's own apiKey. The call fails before a request is made, so the
  // script can be empty, and complete passes this error on without a report.
  const apiKey = () => Promise.reject(new SpendBudgetExceeded("Spent."));
  const spent = await ask("api:openai/gpt-5", [], { apiKey });
  expect(spent.answer).toBeInstanceOf(SpendBudgetExceeded);
  expect(spent.onCall).not.toHaveBeenCalled();
});
