/*
 * Checks picker options, model labels and the automatic choice against one scripted provider
 * status. The bridge gives the same answer to each provider read, so what a test sees depends on
 * whether the providers have been read yet. Most tests therefore await `ensureProviders` before
 * they compare, while the one about unlisted models looks on purpose before, during and after the
 * first load.
 */
import { describe, expect, test } from "vitest";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import { createModelOptions, resolveAutomaticSelection } from "./model-options.ts";
import { createProviderSources } from "./provider-sources.ts";

const signedOut = { state: "unavailable", reason: "setup-required", message: "Sign in.", recovery: "start" } as const;

/**
 * The orders differ from the sequence in which the models are listed, so that sorting shows: 1 for
 * `codex:out`, a tie at 2 that only the labels "a" and "b" can settle, and 3 for opus. `codex:old`
 * is stale, which keeps it out of the options but leaves its label and availability to be found by
 * id.
 */
function open() {
  const status = providerStatus({
    codex: {
      state: "ready",
      billing: "subscription",
      models: [model("codex:old", { stale: true }), model("codex:out", { order: 1, availability: signedOut })],
    },
    claude: {
      state: "ready",
      models: [model("claude-code:opus", { provider: "claude-code", order: 3, runsModel: "claude-opus-4-8" })],
    },
    ollama: {
      state: "ready",
      models: [
        model("api:custom-openai/qwen", { provider: "custom-openai", order: 2, label: "b" }),
        model("api:custom-openai/gemma", { provider: "custom-openai", order: 2, label: "a" }),
      ],
    },
  });
  const sources = createProviderSources(scriptedBridge({ "provider.status": () => status }));
  return { sources, models: createModelOptions(sources) };
}

test("the picker lists what providers offer now, in their order", async () => {
  const { sources, models } = open();
  // Taken before anything is read: the computed list starts empty and fills once the providers are
  // told.
  const options = models.options();
  await sources.ensureProviders();
  expect(options.value.map(({ label }) => label)).toEqual(["OUT", "a", "b", "OPUS"]);
  // An unavailable model shows its availability message as the description. The billing comes from
  // the provider's record, and the recovery "start" becomes the Ollama action whichever provider
  // the model belongs to.
  expect(options.value[0]).toMatchObject({
    description: "Sign in.",
    billing: "subscription",
    availability: { state: "unavailable", recovery: { label: "Start Ollama" } },
  });
});

test("a model that no provider lists is checked first, and then not available", async () => {
  const { sources, models } = open();
  // `resolve` starts no load by itself, so the option stays at "loading" until `loadProviders` has
  // brought an answer.
  const option = models.resolve("codex:new");
  const loading = { state: "loading", message: "Checking this model…" };
  expect(option.value).toMatchObject({ label: "Codex · new", availability: loading });
  const loaded = sources.loadProviders();
  expect(option.value?.availability).toEqual(loading);
  await loaded;
  const message = "Codex · new is not available on this Mac right now.";
  expect(option.value?.availability).toMatchObject({ message, recovery: { label: "Check again" } });
  // Resolving by id searches stale models too, unlike the picker's list.
  expect(models.resolve("codex:old").value).toMatchObject({ label: "OLD", availability: { state: "ready" } });
  expect(models.resolve("mock:text-only").value).toBeNull();
});

// The cases go down the fallbacks in `label`: listed names first, then the recorded run name, then
// what the id itself tells. `claude-opus-4-8-20260101` loses its date and matches opus through
// `runsModel`. `claude-sonnet-5-1[1m]` matches nothing listed, so its label is built from the id:
// "5-1" turns into "5.1" and the suffix into "(1M context)".
test.each([
  ["codex:old", "OLD"],
  ["qwen", "b"],
  ["custom-openai/gemma", "a"],
  ["claude-opus-4-8-20260101", "OPUS"],
  ["claude-code:claude-sonnet-5-1[1m]", "Claude Sonnet 5.1 (1M context)"],
  ["api:custom-openai//marlow/org/tiny", "org/tiny"],
  ["api:vercel/openai/gpt-oss", "gpt-oss"],
  ["mock:text-only", null],
  ["", null],
])("%s is called %s", async (engineId, label) => {
  const { sources, models } = open();
  await sources.ensureProviders();
  expect(models.label(engineId)).toBe(label);
  // For a page, an id without a label stands for itself, while the empty id gives null.
  expect(models.openLabels().label(engineId)).toBe(label ?? (engineId || null));
});

describe("the automatic choice", () => {
  test("is the first ready model, with the effort and speed asked for", async () => {
    const { sources, models } = open();
    const selection: ModelSelection = { kind: "auto", reasoningLevel: "high", speed: "fast" };
    // `codex:out` has the lowest order but is not ready, so it is passed over. Both Ollama models
    // have order 2, and label "a" puts gemma ahead of qwen.
    const chosen = { kind: "model", engineId: "api:custom-openai/gemma" };
    const effort = { reasoningLevel: "high", speed: "fast" };
    expect(await resolveAutomaticSelection(sources, selection)).toEqual({ ...chosen, ...effort });
    expect(await models.defaultManualSelection()).toEqual(chosen);
    // The signal is looked at only after the providers have settled, and it wins even though a
    // ready model exists.
    expect(await models.defaultManualSelection({ signal: AbortSignal.abort() })).toBeNull();
  });

  test("is none without a ready model", async () => {
    const sources = createProviderSources(scriptedBridge({ "provider.status": () => providerStatus({}) }));
    expect(await resolveAutomaticSelection(sources, { kind: "auto" })).toBeNull();
  });
});
