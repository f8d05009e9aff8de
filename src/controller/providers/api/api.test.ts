import { expect, test } from "vitest";
import { providerDetailSchema } from "#ipc/provider.ts";
import { parseCatalogDocument } from "#lib/ai-models/catalog-rules.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { MODEL_CATALOG } from "#test/model-catalog.ts";
import type { ApiKeys } from "../api-keys.ts";
import { prepareApiRun } from "./prepare-run.ts";
import { createApiProvider } from "./provider.ts";

const { models } = parseCatalogDocument(MODEL_CATALOG);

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
  const catalog = (providers: readonly string[]) => models.filter(({ provider }) => providers.includes(provider));
  const { status } = await createApiProvider({ credentials: saved("openai", "anthropic"), catalog }).check();
  expect(providerDetailSchema.parse({ ...status, checkedAt: 0 })).toMatchObject({
    state: "ready",
    message: "API keys for Anthropic, OpenAI.",
  });
  expect(status.models.slice(0, 3)).toMatchObject([
    { value: "api:anthropic/claude-opus-4-1", order: 1_000, vision: true, contextWindow: 200_000 },
    { value: "api:anthropic/claude-opus-4-9", order: 1_001, searchText: "anthropic claude-opus-4-9 claude opus 4.9" },
    { value: "api:openai/bare", contextWindow: null },
  ]);
});

test.each([
  ["not-installed", "No API key yet. Add one in Settings to run a provider’s models with it.", "custom-openai"],
  [
    "no-models",
    "API keys for Groq, but the model catalog has not loaded yet. Check again once Tarn is online.",
    "groq",
  ],
] as const)("API models are %s: %s", async (state, message, provider) => {
  const { status } = await createApiProvider({ credentials: saved(provider), catalog: () => [] }).check();
  expect(status).toMatchObject({ state, message, recovery: ["check"], models: [] });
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
  await expect(prepare("api:custom-openai/x")).rejects.toThrow("This model is not an API model Tarn Local runs.");
  await expect(prepare("api:openai/gone")).rejects.toThrow("OpenAI no longer lists this model in the catalog");
  await expect(prepare("api:anthropic/claude-opus-4-9")).rejects.toThrow("No key is saved.");
});
