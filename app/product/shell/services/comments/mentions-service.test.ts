/*
 * Checks which models are offered for a mention and how a search for specialists is passed on.
 * Provider status comes from the scripted bridge, is flattened into one list of models and ends as
 * one entry for each engine id. Specialists take a shorter path: the search goes out unchanged,
 * and each result is cut down to three fields.
 */
import { expect, test } from "vitest";
import { model, providerStatus } from "#test/provider-records.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import { createMentionsService } from "./mentions-service.ts";

test("each model that is ready can be mentioned once, under the provider that is listed first", async () => {
  const status = providerStatus({
    api: { models: [model("shared", { label: "From a key" }), model("api:openai/own", { description: "Fast" })] },
    claude: {
      models: [
        model("shared", { label: "Shared", groupLabel: "Claude", subscription: "Max", modelId: "Shared 4.1 [1m]" }),
        model("claude-code:off", { availability: { state: "loading" } }),
      ],
    },
  });
  const bridge = scriptedBridge({ "provider.status": () => status });
  const [shared, own, ...others] = await createMentionsService(bridge).models();

  // Both providers offer "shared", and the entry from claude wins although api is written first
  // above. The handle comes from modelId, not from the label, so "Shared 4.1 [1m]" gives
  // "shared-4-1-1m".
  expect(shared).toEqual({
    engineId: "shared",
    handle: "shared-4-1-1m",
    name: "Shared",
    costLabel: null,
    provider: "Claude",
    subscription: "Max",
    display: "Shared",
    insert: "shared-4-1-1m",
    searchFields: ["shared", "shared-4-1-1m", "Shared", "Claude", "sub", "Max"],
  });
  expect(own).toMatchObject({ engineId: "api:openai/own", provider: "Fast" });
  expect(own).not.toHaveProperty("subscription");
  // The model that is still loading is left out.
  expect(others).toEqual([]);

  // A status in the error state gives an empty list, not a rejection.
  bridge.answers["provider.status"] = () => ({ state: "error", message: "" });
  expect(await createMentionsService(bridge).models()).toEqual([]);
});

test("specialists are found by what was typed", async () => {
  const bot = { handle: "review", slug: "reviewer", name: "Reviewer" };
  const bridge = scriptedBridge({
    "threads.mentionables": () => ({ targets: [], bots: [{ kind: "bot", ...bot }] }),
  });
  const search = { query: "rev", limit: 20, includeBots: true };
  expect(await createMentionsService(bridge).people(search)).toEqual({ targets: [], bots: [bot] });
  expect(bridge.requests("threads.mentionables")).toEqual([search]);
});
