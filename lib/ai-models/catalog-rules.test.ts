/*
 * Reads a sample catalog once, then checks what follows from it: which models are offered for
 * chats, how prices are kept, and how aliases, model ids and local tags get their names. The tests
 * share the parsed models and open-weight names and only read them.
 */
import { expect, test } from "vitest";
import { CATALOG_DAY, MODEL_CATALOG } from "#test/model-catalog.ts";
import { catalogKey, isOfferedForChat, parseCatalogDocument } from "./catalog-rules.ts";
import { claudeAliasModel, claudeModelLabel, ollamaModelName } from "./names.ts";

const { models, openWeights } = parseCatalogDocument(MODEL_CATALOG);

test("models that write text with tools are offered while they are new, served or the latest", () => {
  // The catalog's own day serves as now, so models don't grow too old for the list as time passes.
  const offered = models.filter((model) => isOfferedForChat(model, Date.parse(CATALOG_DAY)));
  expect(offered.map(catalogKey)).toEqual([
    "anthropic/claude-opus-4-9",
    "anthropic/claude-opus-4-1",
    "openai/gpt-9",
    "openai/gpt-9-lite",
    "openai/gpt-old-latest",
    "groq/odd",
  ]);
});

test("a model that costs more for long prompts keeps both prices", () => {
  const long = { input: 2, output: 12, cache_read: 0.2 };
  const cost = { input: 1, output: 10, cache_read: 0.1, context_over_200k: long };
  const { models } = parseCatalogDocument({ google: { models: { pro: { id: "pro", cost } } } });
  const longPrompt = { input: 2, output: 12, cacheRead: 0.2 };
  // No price for writing to the cache is listed. It is present as undefined, which toEqual treats
  // as absent.
  expect(models[0]?.metadata.cost).toEqual({ input: 1, output: 10, cacheRead: 0.1, longPrompt });
});

test("what the document has in another form is not known, and what is no such document is refused", () => {
  expect(models.find(({ modelId }) => modelId === "odd")?.metadata.cost).toEqual({});
  expect(models.find(({ modelId }) => modelId === "bare")).toMatchObject({ label: "bare", metadata: { cost: {} } });
  // A string is no record of providers, so parsing throws, while a malformed field merely counts
  // as absent.
  expect(() => parseCatalogDocument("<html>")).toThrow();
});

test.each([
  ["opus", "claude-opus-4-9"],
  ["opus[1m]", "claude-opus-4-9"],
  ["sonnet", undefined],
])("the alias %s stands for %s", (alias, modelId) => {
  expect(claudeAliasModel(alias, models)?.modelId).toBe(modelId);
});

test.each([
  ["claude-opus-4-9[1m]", "Claude Opus 4.9"],
  ["claude-haiku-5-20260301", "Claude Haiku 5"],
  ["claude-sonnet-5-1", "Claude Sonnet 5.1"],
])("%s is shown as %s", (model, label) => {
  expect(claudeModelLabel(model, models)).toBe(label);
});

// A quantization suffix doesn't change the name, but a size that the catalog lacks, or no size,
// gives null.
test.each([
  ["qwen3:8b", "Qwen3 8B"],
  ["qwen3:8b-q4_K_M", "Qwen3 8B"],
  ["qwen3:14b", null],
  ["qwen3", null],
])("the tag %s is the model %s", (tag, name) => {
  expect(ollamaModelName(tag, openWeights)).toBe(name);
});
