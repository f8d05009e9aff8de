/*
 * Runs the key store, the subscription usage and the advanced run settings against a bridge that
 * answers from a script. Replies that must differ from call to call wait in an array and are
 * shifted off, so the order of calls in a test decides which reply each one gets.
 */
import { expect, test, vi } from "vitest";
import type { ApiCredentialSummary } from "#ipc/ai-credentials.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createAdvancedRunSettingsService } from "./advanced-run-settings.ts";
import { createApiCredentialsClient, createApiKeyStore } from "./api-keys.ts";
import { createProviderSources } from "./provider-sources.ts";
import { createSubscriptionUsageService } from "./subscription-usage.ts";

/**
 * Differs by provider alone, the one field that these tests tell keys apart by.
 */
const credential = (provider: ApiCredentialSummary["provider"]): ApiCredentialSummary => ({
  id: "3f2504e0-4f89-41d3-9a0c-0305e82c3301",
  engine: "api",
  provider,
  kind: "api-key",
  label: "Mine",
  baseUrl: null,
  createdAt: "",
  updatedAt: "",
});

test("the key store tells of each change, and keeps the keys that it knew through a failure", async () => {
  // The first reply serves the read on creation, the second the explicit `refresh`.
  const lists = [() => [credential("openai")], () => fail("failed", "")];
  const bridge = scriptedBridge({
    "aiCredentials.list": () => lists.shift()!(),
    "aiCredentials.create": ({ provider }) => credential(provider),
  });
  const onChange = vi.fn(async () => {});
  const store = createApiKeyStore(createApiCredentialsClient(bridge), { onChange });
  // The good list has to be in before the failing read, or there would be nothing to keep.
  await vi.waitUntil(() => store.credentials.value);
  await store.refresh();
  expect(store.error.value).toBe("The keys could not be read.");
  expect(store.credentials.value).toHaveLength(1);

  await store.create({ provider: "google", label: "Mine", value: "secret" });
  expect(bridge.requests("aiCredentials.create")).toMatchObject([{ engine: "api", provider: "google" }]);
  expect(onChange).toHaveBeenCalledOnce();
});

test("usage of another subscription than the one asked for is none", async () => {
  const usage = { planType: null, checkedAt: "2026-01-01T00:00:00Z", windows: [] };
  // The first reply's own message becomes the error. The second is ready but for "claude", so the
  // ChatGPT request must refuse it instead of showing another plan's usage.
  const replies = [
    { state: "unavailable", message: "Sign in first." } as const,
    { state: "ready", provider: "claude", usage } as const,
  ];
  const service = createSubscriptionUsageService(scriptedBridge({ "provider.usage": () => replies.shift()! }));
  await expect(service.claudeUsage()).rejects.toThrow("Sign in first.");
  await expect(service.chatGptUsage()).rejects.toThrow("Codex subscription usage is unavailable.");
});

test.each([
  ["codex:one", ["guide"]],
  ["api:vercel/one", ["orchestrated", "delegated", "guide"]],
])("a lead on %s cannot work as %o", async (leadModelId, styles) => {
  // A saved "elevenlabs" key is enough for `recordings`, so the operation for variables needs no
  // reply here.
  const bridge = scriptedBridge({ "aiCredentials.list": () => [credential("elevenlabs")] });
  const service = createAdvancedRunSettingsService(createProviderSources(bridge), bridge);
  // Creation does not await its key read, so the test waits for the flag to turn true.
  await vi.waitUntil(() => service.support.value.recordings);
  expect(service.open({ leadModelId: () => leadModelId }).unavailableWorkStyles.value).toEqual(styles);
});
