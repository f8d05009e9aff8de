/*
 * Lets the Marlow provider check a small server with made-up model lists, and compares the status
 * and runtime that come out of it.
 */
import { expect, test } from "vitest";
import { providerDetailSchema } from "#ipc/provider.ts";
import { modelServer } from "#test/model-server.ts";
import { createMarlowProvider } from "./provider.ts";

/**
 * By default a model that can be used; `more` comes last and so overrides single fields.
 */
const served = (id: string, more: object = {}) => ({ id, owned_by: "marlow", context_length: 65_536, ...more });

async function check(data: unknown) {
  const { url } = await modelServer([], { "/v1/models": { data } });
  const { status, runtime } = await createMarlowProvider({ baseUrl: `${url}/v1` }).check();
  // The schema wants a checkedAt, which the check does not give, so any number will do.
  return { status: providerDetailSchema.parse({ ...status, checkedAt: 0 }), runtime };
}

test("Marlow's own models are offered once each, with the context that they have", async () => {
  const { status, runtime } = await check([
    served("a", { input_modalities: ["text", "image"] }),
    served("a"),
    served("small", { context_length: 16_384 }),
    served("other", { owned_by: "somebody" }),
    served("unknown", { context_length: null }),
  ]);
  expect(status).toMatchObject({ state: "ready", message: "Marlow is running." });
  // Of the two entries for "a" one remains, with its images. "small" is listed but unavailable,
  // while another owner's model and one of unknown context are left out.
  expect(status.models).toMatchObject([
    { value: "api:custom-openai//marlow/a", order: 400, availability: { state: "ready" } },
    { modelId: "small", order: 401, availability: { state: "unavailable" } },
  ]);
  // Only the usable model gets here, so "small" is missing.
  expect(runtime).toEqual({ localModels: { a: { contextWindow: 65_536, vision: true } } });
});

// An answer that is no list counts as not running, even though a server did reply.
test.each([
  ["no-models", [served("small", { context_length: 16_384 })]],
  ["not-running", "nothing like a list"],
])("Marlow is %s when it serves %j", async (state, data) => {
  expect(await check(data)).toMatchObject({ status: { state, recovery: ["check"] }, runtime: {} });
});
