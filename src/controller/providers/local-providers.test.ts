/*
 * Runs the real registry and stores on a temporary database, with a catalog handed in by each test
 * that needs one and a small server in place of the person's own. The tests follow models as they
 * come and go: with the catalog's download, with age, with a lost key or server, and under a spent
 * budget. Most set the clock first, since the age of the catalog and of its models counts.
 */
import { expect, test, vi } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { CATALOG_DAY, MODEL_CATALOG, setClock } from "#test/model-catalog.ts";
import { modelServer } from "#test/model-server.ts";
import { openStores } from "../facade/stores.ts";
import { PRICE_REFRESH_MS } from "../pricing/catalog.ts";
import { withEnvironmentKeys } from "../secrets/api-keys.ts";
import { localProviders } from "./local-providers.ts";

async function withKeys(environment: Record<string, string> = {}) {
  const log = () => {};
  const unlockApiCredential = async () => ({ ok: true as const, apiKey: "made-up" });
  const stores = openStores(await temporaryDatabase(), log, { unlockApiCredential });
  // The environment is passed on as the same object, so a test can take a key away later by
  // deleting it there.
  const apiKeys = withEnvironmentKeys(stores.apiCredentials, environment);
  return { stores, ...localProviders({ stores, dataDir: "/none", env: {}, apiKeys, log }) };
}

test("on a first start the models of a key are there once the catalog is", async () => {
  setClock(CATALOG_DAY);
  const { registry, stores } = await withKeys({ OPENAI_API_KEY: "made-up" });
  // Held open by hand, so that the status below is asked for before the catalog has arrived.
  const download = Promise.withResolvers<unknown>();
  const got = stores.prices.refreshIfStale(() => download.promise, new AbortController());
  // Not awaited yet: the check may itself wait for the download, which finishes only on the next
  // line.
  const status = registry.status("api", { check: true });
  download.resolve(MODEL_CATALOG);
  await got;
  expect((await status).models).toContainEqual(expect.objectContaining({ value: "api:openai/gpt-9" }));
});

test("the next look makes up for a first start without a network", async () => {
  // What came with the application is old by then.
  setClock("2027-06-01T12:00:00.000Z");
  const { registry, stores } = await withKeys({ GROQ_API_KEY: "made-up" });
  // Fails on the first call, which the refresh below takes, and gives the catalog on later ones.
  // That refresh must not reject, or the test would end there.
  const download = vi.fn(async (): Promise<unknown> => MODEL_CATALOG).mockRejectedValueOnce(new Error("Offline."));
  await stores.prices.refreshIfStale(download, new AbortController());
  const { models } = await registry.status("api", { check: true });
  expect(models).toMatchObject([{ value: "api:groq/odd", availability: { state: "ready" } }]);
});

test("a thread goes on with a model that is too old for new ones", async () => {
  setClock(CATALOG_DAY);
  const { registry, stores } = await withKeys({ OPENAI_API_KEY: "made-up" });
  await stores.prices.refreshIfStale(async () => MODEL_CATALOG, new AbortController());
  // The gate lets the old model through and resolve marks it as stale, but the speech model is
  // refused although it is asked for in the same way.
  expect(await registry.gate("api:openai/gpt-old")).toMatchObject({ ok: true, option: { modelId: "gpt-old" } });
  expect(registry.resolve("api:openai/gpt-old")).toMatchObject({ stale: true, availability: { state: "ready" } });
  expect(await registry.gate("api:openai/speech")).toMatchObject({ ok: false });
});

test("who lost a key, a server or a model is told which of them", async () => {
  setClock(CATALOG_DAY);
  const environment: Record<string, string> = { OPENAI_API_KEY: "made-up", GROQ_API_KEY: "made-up" };
  const server = await modelServer([], { "/v1/models": { data: [{ id: "a" }] } });
  const { registry, stores } = await withKeys(environment);
  const key = { engine: "api", provider: "custom-openai", label: "Mine", ciphertext: "c2VhbGVk" } as const;
  stores.apiCredentials.create({ ...key, baseUrl: `${server.url}/v1` });
  await stores.prices.refreshIfStale(async () => MODEL_CATALOG, new AbortController());
  // This look comes before the losses, so that the registry has met the models while they were
  // still there.
  await registry.check("api");

  // From here each of the three models loses something else: Groq its key, the custom one its
  // server, and gpt-9 its place in the catalog.
  delete environment["GROQ_API_KEY"];
  await server.close();
  // Moves the clock on by the refresh interval, as refreshIfStale would otherwise have no reason
  // to download again.
  vi.setSystemTime(Date.now() + PRICE_REFRESH_MS);
  const { openai } = MODEL_CATALOG;
  // Takes out gpt-9 alone, so OpenAI keeps its key and its other models, and the message has to be
  // about the model.
  const { "gpt-9": _, ...left } = openai.models;
  await stores.prices.refreshIfStale(async () => ({ openai: { models: left } }), new AbortController());
  const reasons = ["api:groq/odd", "api:custom/a", "api:openai/gpt-9"].map(async (engineId) => {
    const gate = await registry.gate(engineId);
    // A gate that opens against expectation gives true, which then shows up in the comparison in
    // place of a message.
    return gate.ok || gate.message;
  });
  expect(await Promise.all(reasons)).toEqual([
    "No Groq API key is saved on this Mac. Add one in Settings → AI.",
    "Your own server does not tell its models. Test its key in Settings.",
    "OpenAI no longer lists this model in the catalog on this Mac. Pick another model.",
  ]);
});

test("a spent budget takes away no models of the person's own server", async () => {
  const server = await modelServer([], { "/v1/models": { data: [{ id: "a" }] } });
  const { registry, stores } = await withKeys();
  const key = { engine: "api", provider: "custom-openai", label: "Mine", ciphertext: "c2VhbGVk" } as const;
  stores.apiCredentials.create({ ...key, baseUrl: `${server.url}/v1` });
  // A daily budget of 0 is spent from the start, without any run having to cost something.
  stores.spend.setBudgets({ dailyUsd: 0, monthlyUsd: null });
  expect(await registry.gate("api:custom/a")).toMatchObject({ ok: true });
});
