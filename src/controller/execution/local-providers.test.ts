/*
 * Checks the provider registry against real stores in a temporary database, with made-up keys. One
 * test overlaps a status check with the download of the model catalog; the other sets a budget of
 * zero and asks for a model on a local server.
 */
import { expect, test } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { CATALOG_DAY, MODEL_CATALOG, setClock } from "#test/model-catalog.ts";
import { modelServer } from "#test/model-server.ts";
import { withEnvironmentKeys } from "../providers/api-keys.ts";
import { openStores } from "../stores.ts";
import { localProviders } from "./local-providers.ts";

async function withKeys(environment: Record<string, string> = {}) {
  const log = () => {};
  // Unlocking succeeds for any stored key, so its ciphertext need not be real.
  const unlockApiCredential = async () => ({ ok: true as const, apiKey: "made-up" });
  const stores = openStores(await temporaryDatabase(), log, { unlockApiCredential });
  const apiKeys = withEnvironmentKeys(stores.apiCredentials, environment);
  return { stores, ...localProviders({ stores, dataDir: "/none", env: {}, apiKeys, log }) };
}

test("on a first start the models of a key are there once the catalog is", async () => {
  setClock(CATALOG_DAY);
  const { registry, stores } = await withKeys({ OPENAI_API_KEY: "made-up" });
  // Keeps the download open until the test resolves it. The status is thus requested while the
  // catalog is still absent, and the promise from that early request must contain the catalog's
  // model.
  const download = Promise.withResolvers<unknown>();
  const got = stores.prices.refreshIfStale(() => download.promise, new AbortController());
  const status = registry.status("api", { check: true });
  download.resolve(MODEL_CATALOG);
  await got;
  expect((await status).models).toContainEqual(expect.objectContaining({ value: "api:openai/gpt-9" }));
});

test("a spent budget takes away no models of the person's own server", async () => {
  const server = await modelServer([], { "/v1/models": { data: [{ id: "a" }] } });
  const { registry, stores } = await withKeys();
  const key = { engine: "api", provider: "custom-openai", label: "Mine", ciphertext: "c2VhbGVk" } as const;
  stores.apiCredentials.create({ ...key, baseUrl: `${server.url}/v1` });
  // A daily budget of zero is used up before anything is spent, yet the gate must still admit
  // model "a", which the server lists.
  stores.spend.setBudgets({ dailyUsd: 0, monthlyUsd: null });
  expect(await registry.gate("api:custom/a")).toMatchObject({ ok: true });
});
