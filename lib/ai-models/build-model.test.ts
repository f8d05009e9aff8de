/*
 * Runs model clients against local HTTP servers and looks at both ends of a call: the request that
 * reaches the server, and the content, usage or error that comes back. Most tests script the
 * answers first, build a client whose base URL points at that server, call it once, then read what
 * the server recorded. The later tests cover limits on waiting, web pages in a model's place, the
 * call log, and trying a key through verifyApiKey, with attention to the key not showing up in
 * logs or messages.
 */
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { localLeadReasoning } from "#lib/reasoning/local-lead-reasoning.ts";
import type { ModelServer } from "#test/model-server.ts";
import { modelServer } from "#test/model-server.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { buildModel } from "./build-model.ts";
import { withHeadersTimeout } from "./model-fetch.ts";
import { verifyApiKey } from "./verify-api-key.ts";

const KEY = "sk-made-up-0123456789-abcdefghij";

const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "Hello?" }] }];

/**
 * Points the client at the scripted server through the credential, which comes before a provider's
 * usual address. The empty env keeps settings of the machine, such as another region or a
 * switched-on call log, out of the test.
 */
async function ask({ url }: ModelServer, provider: Parameters<typeof buildModel>[0]["provider"], path = "/v1") {
  const model = await buildModel({
    provider,
    modelId: "scripted",
    credential: { apiKey: KEY, baseUrl: url + path },
    env: {},
  });
  return model.doGenerate({ prompt });
}

// The path shows which interface buildModel chose. "meta" shares the branch of "openai" and so its
// responses interface, while "fireworks-ai" and "custom-openai" have no library of their own and
// end in the OpenAI-compatible client after the switch.
test.each([
  ["anthropic", "/v1/messages", "x-api-key", KEY],
  ["openai", "/v1/responses", "authorization", `Bearer ${KEY}`],
  ["meta", "/v1/responses", "authorization", `Bearer ${KEY}`],
  ["groq", "/v1/chat/completions", "authorization", `Bearer ${KEY}`],
  ["openrouter", "/v1/chat/completions", "authorization", `Bearer ${KEY}`],
  ["fireworks-ai", "/v1/chat/completions", "authorization", `Bearer ${KEY}`],
  ["custom-openai", "/v1/chat/completions", "authorization", `Bearer ${KEY}`],
] as const)("a model of %s answers at %s", async (provider, path, header, sent) => {
  const server = await modelServer([{ text: "Hello.", usage: { input: 10, cached: 4, output: 3 } }]);
  const { content, usage } = await ask(server, provider);
  expect(content).toEqual([expect.objectContaining({ type: "text", text: "Hello." })]);
  // The total of 10 input tokens includes the 4 that were read from the cache, whatever form the
  // provider's own usage report has.
  expect(usage).toMatchObject({ inputTokens: { total: 10, cacheRead: 4 }, outputTokens: { total: 3 } });
  expect(server.prompts).toMatchObject([{ path, headers: { [header]: sent }, body: { model: "scripted" } }]);
});

// A Bedrock key travels through buildModel as "us-east-1:" and the key, since the empty env names
// no region, and is split again before the client is made. The header must therefore hold the key
// alone.
test.each([
  ["google", "/v1/models/scripted:generateContent", "x-goog-api-key", KEY],
  ["amazon-bedrock", "/v1/model/scripted/converse", "authorization", `Bearer ${KEY}`],
  ["vercel", "/v1/language-model", "authorization", `Bearer ${KEY}`],
] as const)("a model of %s is asked at %s", async (provider, path, header, sent) => {
  const server = await modelServer([]);
  // No answer is scripted, so the call has to fail. Only the recorded request counts here.
  await expect(ask(server, provider)).rejects.toThrow();
  expect(server.requests).toMatchObject([{ path, headers: { [header]: sent } }]);
});

// One level takes different forms even within a provider: "low" is an effort for claude-opus-4-8,
// but a budget of 4,096 tokens for claude-sonnet-4-5.
test.each([
  ["openai", "gpt-5.4", "high", { reasoning: { effort: "high" } }],
  ["anthropic", "claude-opus-4-8", "low", { thinking: { type: "adaptive" }, output_config: { effort: "low" } }],
  ["anthropic", "claude-sonnet-4-5", "low", { thinking: { type: "enabled", budget_tokens: 4_096 } }],
  ["google", "gemini-3-pro-preview", "high", { generationConfig: { thinkingConfig: { thinkingLevel: "high" } } }],
  ["amazon-bedrock", "openai.gpt-oss-120b-1:0", "high", { additionalModelRequestFields: { reasoning_effort: "high" } }],
  ["openrouter", "openai/gpt-5.4", "high", { reasoning: { effort: "high" } }],
  ["groq", "openai/gpt-oss-120b", "high", { reasoning_effort: "high" }],
  ["fireworks-ai", "accounts/fireworks/models/gpt-oss-120b", "high", { reasoning_effort: "high" }],
  ["zai-coding-plan", "glm-4.7", "off", { thinking: { type: "disabled" } }],
  ["custom-openai", "gpt-oss:20b", "high", { reasoning_effort: "high" }],
] as const)("%s hears how hard %s is to think", async (provider, modelId, level, told) => {
  const server = await modelServer([{ text: "Hello." }]);
  const credential = { apiKey: KEY, baseUrl: `${server.url}/v1` };
  const model = await buildModel({ provider, modelId, credential, env: {} });
  // The engine id joins provider and model with a slash, and a model id may hold slashes of its
  // own, as in "api:openrouter/openai/gpt-5.4". Unless the level resolves to explicit options,
  // none are sent, and the comparison below fails.
  const reasoning = localLeadReasoning({ engineId: `api:${provider}/${modelId}`, reasoningLevel: level });
  const providerOptions = reasoning.resolution === "explicit" ? reasoning.providerOptions : {};
  // The server speaks not all of their protocols.
  await Promise.allSettled([model.doGenerate({ prompt, providerOptions })]);
  // The request is recorded even when its answer cannot be read, so a failed call still shows what
  // the provider was told.
  expect(server.requests.at(-1)?.body).toMatchObject(told);
});

test("a local server gets no key, and a server without an address is refused", async () => {
  const server = await modelServer([{ text: "Hello." }]);
  const local = { provider: "custom-openai", modelId: "scripted", env: {} } as const;
  // The missing key becomes an empty string in buildModel, and that must not turn into an
  // authorization header.
  await (await buildModel({ ...local, credential: { baseUrl: `${server.url}/v1` } })).doGenerate({ prompt });
  expect(server.prompts[0]!.headers).not.toHaveProperty("authorization");
  // Neither the credential nor the empty env has an address, and this provider has no usual one to
  // fall back on, so building the client already fails, before any request.
  await expect(buildModel({ ...local, credential: { apiKey: KEY } })).rejects.toThrow("base URL");
});

test("Cerebras gets one system message and reasoning by its own name for the model that wants it so", async () => {
  const server = await modelServer([{ text: "1" }, { text: "2" }]);
  // Both models go through the same Cerebras fetch, so the difference below depends on the model
  // id in the request. The order matters, because the recorded prompts are taken apart by
  // position.
  for (const modelId of ["qwen-3.8-27b", "gpt-oss-120b"]) {
    const credential = { apiKey: KEY, baseUrl: `${server.url}/v1` };
    const model = await buildModel({ provider: "cerebras", modelId, credential, env: {} });
    await model.doGenerate({
      prompt: [
        { role: "system", content: "First." },
        { role: "system", content: "Second." },
        ...prompt,
        { role: "assistant", content: [{ type: "reasoning", text: "Hm." }] },
        ...prompt,
      ],
    });
  }
  // Five messages go in. For the first model the two system messages are joined by a blank line,
  // which leaves four; the second model gets all five unchanged.
  const [qwen, other] = server.prompts.map(({ body }) => body.messages);
  expect(qwen.map(({ role }: { role: string }) => role)).toEqual(["system", "user", "assistant", "user"]);
  expect(qwen[0].content).toBe("First.\n\nSecond.");
  expect(qwen[2]).toMatchObject({ reasoning: "Hm." });
  expect(other).toHaveLength(5);
});

test("a provider that never begins to answer is given up, and the caller's own stop stays its own", async () => {
  const silent = createServer(() => {}).listen(0, "127.0.0.1");
  // The unanswered requests keep their connections open, and close alone would wait for them.
  onTestFinished(() => silent.closeAllConnections());
  onTestFinished(() => void silent.close());
  // Listening starts asynchronously, and address() gives null until then, so the port can't be
  // read earlier.
  await expect.poll(() => silent.listening).toBe(true);
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  const lines: string[] = [];
  const impatient = withHeadersTimeout(fetch, { ms: 20, log: (line) => lines.push(line) });
  await expect(impatient(url)).rejects.toMatchObject({ code: "PROVIDER_HEADERS_TIMEOUT" });
  // The limit of 20 ms is told in whole seconds, hence 0.
  expect(lines).toEqual(["Model provider sent no response headers within 0s"]);
  // With no limit of the test's own, the caller's signal ends the call after 20 ms, and its own
  // timeout error has to come through.
  await expect(withHeadersTimeout(fetch)(url, { signal: AbortSignal.timeout(20) })).rejects.toThrow("timeout");
});

test("a web page that answers in a model's place is told as such", async () => {
  const site = createServer((_, response) => response.setHeader("content-type", "text/html").end("<h1>Hello</h1>"));
  site.listen(0, "127.0.0.1");
  onTestFinished(() => void site.close());
  await expect.poll(() => site.listening).toBe(true);
  const baseUrl = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const model = await buildModel({ provider: "custom-openai", modelId: "scripted", credential: { baseUrl }, env: {} });
  // The base URL has no "/v1" here, so the client adds only its path. The error names the full
  // address that was asked, which helps a person see a wrong base URL.
  await expect(model.doStream({ prompt })).rejects.toThrow(`A web page answers at ${baseUrl}/chat/completions`);
});

test("developers can read the calls of models, without their keys", async () => {
  // The answer repeats the key, so the log would hold it in the response text unless it is
  // replaced there too.
  const server = await modelServer([{ text: `You are ${KEY}.` }]);
  // The test makes no "logs" folder itself, so writing the log has to cope with one that may not
  // exist.
  const file = join(await temporaryFolder(), "logs/calls.jsonl");
  const model = await buildModel({
    provider: "groq",
    modelId: "scripted",
    credential: { apiKey: KEY, baseUrl: `${server.url}/v1` },
    runId: "run-1",
    env: { TARN_LOG_MODEL_CALLS: "1", TARN_MODEL_LOG_FILE: file },
  });
  await model.doGenerate({ prompt });
  // The log may be written after the call has returned, so reading is tried again until the file
  // is there and complete. Parsing the whole file as one JSON value also shows that one call
  // leaves one entry.
  await vi.waitFor(async () => {
    const line = await readFile(file, "utf8");
    expect(JSON.parse(line)).toMatchObject({
      runId: "run-1",
      label: "groq",
      status: 200,
      request: { model: "scripted" },
    });
    expect(line).toContain("You are [redacted key].");
  });
});

test("a key without its server's address is not tried, and says so", async () => {
  // verifyApiKey is handed no environment, and an address in this variable of the process would
  // count as the server's. It is removed so that the result doesn't depend on the machine.
  vi.stubEnv("TARN_CUSTOM_OPENAI_BASE_URL", undefined);
  const outcome = await verifyApiKey({ provider: "custom-openai", value: KEY }, new AbortController().signal);
  const message = expect.stringContaining("has no base URL");
  expect(outcome).toEqual({ kind: "skipped", result: { ok: false, modelTried: "(none)", message } });
});

test("trying a key costs one small request, and no outcome repeats the key", async () => {
  // The answers are used up in order: the first try succeeds, the second is refused.
  const server = await modelServer([
    { text: "OK", usage: { input: 12, cached: 2, output: 1 } },
    { error: { status: 401, message: `Incorrect API key provided: ${KEY.slice(0, 12)}***` } },
  ]);
  const credential = { provider: "custom-openai", value: KEY, baseUrl: `${server.url}/v1` } as const;
  const signal = new AbortController().signal;
  // Of the 12 input tokens 2 came from the cache, and the usage counts them apart: 10 and 2.
  expect(await verifyApiKey(credential, signal)).toMatchObject({
    kind: "done",
    usage: { inputTokens: 10, outputTokens: 1, cacheRead: 2, cacheCreate: 0 },
    result: { ok: true, modelTried: "scripted" },
  });
  const refused = await verifyApiKey(credential, signal);
  expect(refused).toMatchObject({ kind: "error", result: { ok: false } });
  // The server repeats only the first 12 characters, "sk-made-up-0", followed by stars. Even such
  // a part of the key has to be replaced, so looking for the whole key would not be enough.
  expect(refused.result.message).toBe("Incorrect API key provided: [redacted key]*** (status 401)");
});

test.each([
  ["elevenlabs", {}],
  ["custom-openai", { "/v1/models": { data: [] } }],
] as const)("a key of %s without a model to ask is not tried", async (provider, facts) => {
  const server = await modelServer([], facts);
  const credential = { provider, value: KEY, baseUrl: `${server.url}/v1` };
  const outcome = await verifyApiKey(credential, new AbortController().signal);
  expect(outcome).toMatchObject({ kind: "skipped", result: { ok: false, modelTried: "(none)" } });
  // Only prompts are ruled out, since they are what costs tokens. Other requests, such as one for
  // the list of models, don't fail the test.
  expect(server.prompts).toEqual([]);
});
