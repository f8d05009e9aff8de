/*
 * Checks how saved API keys become a list of models to pick from, and how one picked model becomes
 * the row and credential of a run. The tests share a parsed catalog and a made-up key store, so a
 * test chooses its situation by naming the providers that have a key. Catalog models come straight
 * from that document, while the models of the person's own server are read over HTTP from a local
 * test server.
 */
import { expect, test } from "vitest";
import { providerDetailSchema } from "#ipc/provider.ts";
import { parseCatalogDocument } from "#lib/ai-models/catalog-rules.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { MODEL_CATALOG } from "#test/model-catalog.ts";
import { modelServer } from "#test/model-server.ts";
import type { ApiKeys } from "../../secrets/api-keys.ts";
import { readOwnServer } from "./own-server.ts";
import { prepareApiRun } from "./prepare-run.ts";
import { createApiProvider } from "./provider.ts";

const { models } = parseCatalogDocument(MODEL_CATALOG);

/**
 * Filters by provider as the real lookup is asked to, so a model in the result proves that its
 * provider was passed on.
 */
const catalog = async (providers: readonly string[]) => models.filter(({ provider }) => providers.includes(provider));

/**
 * The listed keys and the ones that unlock come from the same arguments, so the two views cannot
 * disagree. No base URL is stored, so tests that need an address give it through the environment.
 */
const saved = (...providers: Provider[]): ApiKeys => ({
  list: () =>
    providers.map((provider) => ({
      id: provider,
      engine: "api",
      provider,
      kind: "api-key",
      label: provider,
      baseUrl: null,
      createdAt: "",
      updatedAt: "",
    })),
  unlock: async (provider) =>
    providers.includes(provider)
      ? { ok: true, provider, apiKey: "made-up-key", baseUrl: null }
      : { ok: false, reason: "No key is saved." },
});

test("keys reach the models that the catalog offers of their providers", async () => {
  // The keys are saved with OpenAI first, yet both the message and the models come out with
  // Anthropic first, because the check sorts providers itself.
  const { status } = await createApiProvider({ credentials: saved("openai", "anthropic"), catalog }).check();
  expect(providerDetailSchema.parse({ ...status, checkedAt: 0 })).toMatchObject({
    state: "ready",
    message: "API keys for Anthropic, OpenAI.",
  });
  // An array must match in full length here, so the slice keeps the test independent of how many
  // further models the catalog holds.
  expect(status.models.slice(0, 3)).toMatchObject([
    { value: "api:anthropic/claude-opus-4-1", order: 1_000, vision: true, contextWindow: 200_000 },
    { value: "api:anthropic/claude-opus-4-9", order: 1_001, searchText: "anthropic claude-opus-4-9 claude opus 4.9" },
    { value: "api:openai/bare", contextWindow: null },
  ]);
});

// Without an ownServer callback, a custom-openai key adds no name and ends as if no key were
// there. A groq key does add a name, so an empty catalog is blamed instead.
test.each([
  ["not-installed", "No API key yet. Add one in Settings to run a provider’s models with it.", "custom-openai"],
  [
    "no-models",
    "API keys for Groq, but the model catalog has not loaded yet. Check again once Tarn is online.",
    "groq",
  ],
] as const)("API models are %s: %s", async (state, message, provider) => {
  const { status } = await createApiProvider({ credentials: saved(provider), catalog: async () => [] }).check();
  expect(status).toMatchObject({ state, message, recovery: ["check"], models: [] });
});

test("a key for the person's own server reaches what the server lists, and tells when that is nothing", async () => {
  // The bare 1 is no model and has to be skipped without losing its neighbours. The server lists b
  // before a, so the expected order also proves the sorting.
  const server = await modelServer([], { "/v1/models": { data: [{ id: "b" }, 1, { id: "a", max_model_len: 8_000 }] } });
  // Runs the whole path from address to status: the environment gives the address, readOwnServer
  // lists the models, and the provider's check merges them.
  const look = async (baseUrl: string, ...others: Provider[]) => {
    const credentials = saved(...others, "custom-openai");
    const env = { TARN_CUSTOM_OPENAI_BASE_URL: baseUrl };
    const ownServer = () => readOwnServer({ credentials, env, log() {} });
    return (await createApiProvider({ credentials, catalog, ownServer }).check()).status;
  };
  const status = await look(`${server.url}/v1`);
  expect(providerDetailSchema.parse({ ...status, checkedAt: 0 })).toMatchObject({
    state: "ready",
    message: "API keys for Custom (OpenAI-compatible).",
    models: [
      { value: "api:custom/a", order: 1_000, contextWindow: 8_000 },
      { value: "api:custom/b", order: 1_001, contextWindow: null },
    ],
  });
  // The key unlocks and this sentence is none of readOwnServer's own, so it must be the message of
  // a Refusal, passed on unchanged.
  expect((await look("")).message).toContain("The key for your own server has no base URL.");
  const problem = "Your own server does not tell its models. Test its key in Settings.";
  // Without /v1 the listing fails. With no other key that makes the provider unusable; with an
  // OpenAI key beside it, the provider stays ready and the problem is appended to the message.
  expect(await look(server.url)).toMatchObject({ state: "not-installed", message: problem, models: [] });
  expect(await look(server.url, "openai")).toMatchObject({
    state: "ready",
    message: `API keys for OpenAI. ${problem}`,
  });
});

test("a model of the person's own server sees as its name tells, unless the server does", async () => {
  // Two entries state their modalities and two leave only the name to go by. The stated ones win:
  // llava-blind does not see in spite of its name, and other does.
  const data = [
    { id: "llava-7b" },
    { id: "llava-blind", input_modalities: ["text"] },
    { id: "other", input_modalities: ["text", "image"] },
    { id: "text-7b" },
  ];
  const { url } = await modelServer([], { "/v1/models": { data } });
  const env = { TARN_CUSTOM_OPENAI_BASE_URL: `${url}/v1` };
  const { models: listed } = await readOwnServer({ credentials: saved("custom-openai"), env, log() {} });
  expect(listed.map(({ modelId, vision }) => [modelId, vision])).toEqual([
    ["llava-7b", true],
    ["llava-blind", false],
    ["other", true],
    ["text-7b", false],
  ]);
});

test("a run gets its model and the key, with what its engine cannot know", async () => {
  const model = (provider: string, modelId: string) =>
    models.find((entry) => entry.provider === provider && entry.modelId === modelId) ?? null;
  const prepare = (engineId: string, env = {}) => prepareApiRun(engineId, { credentials: saved("openai"), model, env });
  expect(await prepare("api:openai/gpt-9")).toMatchObject({
    row: { id: "api:openai/gpt-9", engine: "api", label: "GPT 9", contextWindow: 200_000, enabled: true },
    credential: { kind: "api-key", apiKey: "made-up-key" },
  });
  const proxied = await prepare("api:openai/gpt-9", { TARN_OPENAI_BASE_URL: "http://127.0.0.1:1/v1" });
  expect(proxied.credential.baseUrl).toBe("http://127.0.0.1:1/v1");
  // Models of the own server have ids such as api:custom/a, so the provider's name in this place
  // is not a valid id.
  await expect(prepare("api:custom-openai/x")).rejects.toThrow("This model is not an API model Tarn Local runs.");
  await expect(prepare("api:openai/gone")).rejects.toThrow("OpenAI no longer lists this model in the catalog");
  // The catalog does list this model, so the run gets past that lookup and fails only when the key
  // is unlocked.
  await expect(prepare("api:anthropic/claude-opus-4-9")).rejects.toThrow("No key is saved.");
});
