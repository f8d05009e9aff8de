/*
 * Tests saved API keys over a temporary database, from storing and opening them to trying them out
 * and filling gaps from the environment. The keychain is a mock, while the store, the budget and
 * the usage records are the real classes on the same database. So a test can set a budget and see
 * it stop an unlock, or try a key and find the receipt in the table.
 */
import { expect, test, vi } from "vitest";
import { apiCredentialSummarySchema } from "#ipc/ai-credentials.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { temporaryDatabase } from "#test/database.ts";
import { modelServer } from "#test/model-server.ts";
import { PriceCatalog } from "../pricing/catalog.ts";
import { DeviceSpend } from "../pricing/spend.ts";
import { DeviceUsage } from "../pricing/usage.ts";
import { Settings } from "../storage/settings.ts";
import { ApiCredentialRefused, ApiCredentialStore } from "./api-credential-store.ts";
import { ApiCredentials } from "./api-credentials.ts";
import { withEnvironmentKeys } from "./api-keys.ts";

const KEY = "sk-made-up-0123456789-abcdefghij";

async function withCredentials() {
  const database = await temporaryDatabase();
  const settings = new Settings(database);
  const spend = new DeviceSpend({ database, settings, catalog: new PriceCatalog({ settings }) });
  // The type names both outcomes, though the default always succeeds, so that single tests can
  // have the mock answer with a failure.
  const unlock = vi.fn(
    async (_provider: Provider): Promise<{ ok: true; apiKey: string } | { ok: false; reason: string }> => ({
      ok: true,
      apiKey: KEY,
    }),
  );
  const credentials = new ApiCredentials({
    store: new ApiCredentialStore(database),
    // Connects the real budget to the unlocking: assertCanStart throws when the budget is spent,
    // and that error passes through to whoever asked for the key.
    beforeUse: (provider) => spend.assertCanStart(`api:${provider}/budget-check`),
    unlock,
    usage: new DeviceUsage(database),
    installationId: "here",
  });
  // The ciphertext can be the same for all providers, since nothing here opens it: the mock
  // answers with KEY whatever was stored.
  const add = (provider: Provider, baseUrl?: string) =>
    credentials.create({
      engine: "api",
      provider,
      label: `${provider} key`,
      ciphertext: "c2VhbGVk",
      ...(baseUrl && { baseUrl }),
    });
  return { database, spend, unlock, credentials, add };
}

test("one key of each provider is kept, sealed, until it is deleted", async () => {
  const { credentials, add } = await withCredentials();
  // The address is given on purpose. It must come back as null for openai, while custom-openai
  // keeps the same one.
  const openai = add("openai", "https://example.com/v1");
  const own = add("custom-openai", "https://example.com/v1");
  expect([openai.baseUrl, own.baseUrl]).toEqual([null, "https://example.com/v1"]);
  // Each entry also has to pass the schema that the window's side relies on, as the store only
  // casts its rows. The order is that of creation.
  expect(credentials.list().map((entry) => apiCredentialSummarySchema.parse(entry))).toEqual([openai, own]);
  expect(() => add("openai")).toThrow(
    new ApiCredentialRefused("This Mac already has an API key for api/openai. Delete it first to rotate."),
  );
  expect(credentials.ciphertext("openai")).toEqual({ ciphertext: "c2VhbGVk" });

  expect(credentials.remove(openai.id)).toEqual({ deleted: true });
  expect(credentials.has("openai")).toBe(false);
  expect(() => credentials.remove(openai.id)).toThrow("Credential not found.");
  expect(() => credentials.ciphertext("openai")).toThrow(
    "No OpenAI API key is saved on this Mac. Add one in Settings → AI.",
  );
});

test("a key is opened for one use, when the person's budget allows it", async () => {
  const { credentials, add, spend, unlock } = await withCredentials();
  // A key that was never saved is an answer with ok false, not an error; the budget is not even
  // asked.
  expect(await credentials.unlock("openai")).toMatchObject({ ok: false });
  const { id } = add("openai");
  // The blank and the line break around the key must be gone in the result. This answer holds for
  // one call only, after which the mock falls back to its default.
  unlock.mockResolvedValueOnce({ ok: true, apiKey: ` ${KEY}\n` });
  expect(await credentials.unlock("openai")).toEqual({ ok: true, provider: "openai", apiKey: KEY, baseUrl: null });
  unlock.mockResolvedValue({ ok: false, reason: "The keychain is locked." });
  // Without an open key no model is tried, which is why modelTried says "(none)" and the
  // keychain's reason becomes the message.
  expect(await credentials.test(id)).toEqual({
    ok: false,
    modelTried: "(none)",
    message: "The keychain is locked.",
  });
  // A daily budget of 0 is spent from the start. Unlike a locked keychain, it makes the test
  // reject instead of returning ok false.
  spend.setBudgets({ dailyUsd: 0, monthlyUsd: null });
  // Forgets the calls made above, so that the last check speaks of this attempt alone: the budget
  // is asked before the keychain.
  unlock.mockClear();
  await expect(credentials.test(id)).rejects.toThrow("New API work is paused:");
  expect(unlock).not.toHaveBeenCalled();
});

test("trying a key, right or wrong, is on record and holds up no other work", async () => {
  // The server gives its scripted answers in order, so the first try succeeds and the second gets
  // the 401, whose message repeats the key.
  const server = await modelServer([{ text: "OK" }, { error: { status: 401, message: `No such key: ${KEY}` } }]);
  const { database, credentials, add, spend } = await withCredentials();
  // Only custom-openai keeps its own address, which is what leads the requests to the local
  // server.
  const { id } = add("custom-openai", `${server.url}/v1`);
  expect(await credentials.test(id)).toEqual({ ok: true, modelTried: "scripted" });
  // The key is cut out of the provider's message before anyone sees it, and the status is added at
  // the end.
  expect(await credentials.test(id)).toMatchObject({ ok: false, message: "No such key: [redacted key] (status 401)" });

  const receipts = database.sqlite.prepare("SELECT write_json AS json FROM device_usage_receipts").all();
  // The refused try is recorded like the one that worked.
  expect(receipts).toHaveLength(2);
  // Looks for the middle of the key, so that a shortened copy of it would be noticed too.
  expect(JSON.stringify(receipts)).not.toContain("0123456789");
  spend.setBudgets({ dailyUsd: 5, monthlyUsd: 5 });
  // The tries were recorded with a cost of 0. An unknown cost would make the budget refuse further
  // work, although 5 dollars are far from spent.
  expect(() => spend.assertCanStart("api:openai/gpt-9")).not.toThrow();
});

test("variables of the environment stand in for keys that were not saved", async () => {
  const { credentials, add } = await withCredentials();
  add("openai");
  // One variable for each case: openai also has a saved key, which wins; groq holds blanks only
  // and counts as absent; anthropic is used, without the blanks around it.
  const env = { OPENAI_API_KEY: "from-env", GROQ_API_KEY: "  ", ANTHROPIC_API_KEY: " made-up " };
  const keys = withEnvironmentKeys(credentials, env);
  // The saved key keeps its own label, and the one from the environment is labelled with its
  // variable's name.
  expect(keys.list().map(({ provider, label }) => [provider, label])).toEqual([
    ["openai", "openai key"],
    ["anthropic", "ANTHROPIC_API_KEY"],
  ]);
  expect(await keys.unlock("openai")).toMatchObject({ apiKey: KEY });
  expect(await keys.unlock("anthropic")).toMatchObject({ apiKey: "made-up", baseUrl: null });
  expect(await keys.unlock("groq")).toMatchObject({ ok: false });
});
