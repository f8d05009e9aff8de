/*
 * Tests the registry, and the operations built on it, against fake providers whose answers each
 * test sets. The settings lie in a real temporary database, so a second registry built on them
 * shows what outlasts the first. Time is a number that tests move by hand, which lets them cross
 * the limits of 5 and 30 minutes without waiting. A list records each call of a fake check, and so
 * tells a shared or spared look from a new one.
 */
import { expect, test, vi } from "vitest";
import type { ProviderUsage } from "#ipc/provider.ts";
import { providerDetailSchema, providerStatusSchema } from "#ipc/provider.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import { PROVIDER_IDS } from "#shared/engines/engine-id.ts";
import { TimeLimitReached } from "#shared/time-limit.ts";
import { temporaryDatabase } from "#test/database.ts";
import { model } from "#test/provider-records.ts";
import { Settings } from "../storage/settings.ts";
import type { ProviderCheck, ProviderModel, ProviderModule } from "./provider-module.ts";
import { ProviderOperations } from "./provider-operations.ts";
import type { ProviderRegistryOptions } from "./registry.ts";
import { ProviderRegistry } from "./registry.ts";

const MINUTE = 60_000;

/** A registry whose providers answer what the test says, and whose clock the test sets. */
async function withProviders(options: Partial<ProviderRegistryOptions> = {}) {
  // All registries that build() makes share these settings, so models remembered by one are found
  // by the next.
  const settings = new Settings(await temporaryDatabase());
  const answers = {} as Record<ProviderId, ProviderCheck["status"]>;
  const clock = { now: 1_000_000_000_000 };
  const checks: ProviderId[] = [];
  const modules = {} as Record<ProviderId, ProviderModule>;
  for (const id of PROVIDER_IDS) {
    answers[id] = { provider: id, state: "not-installed", message: `No ${id}.`, recovery: ["install"], models: [] };
    // The check reads the answer when it is called, so a later says() shows only after the next
    // look. A test that replaces check on the module also bypasses the list of calls.
    modules[id] = {
      id,
      async check() {
        checks.push(id);
        return { status: answers[id], runtime: { binary: `/bin/${id}` } };
      },
    };
  }
  // Replaces the whole answer. The status is spread last, so it can turn the default "ready" into
  // another state.
  const says = (id: ProviderId, models: ProviderModel[], status: Partial<ProviderCheck["status"]> = {}) => {
    answers[id] = { provider: id, state: "ready", message: "Ready.", recovery: [], models, ...status };
  };
  // The options come last and can replace the defaults. Each registry starts with no provider
  // known, whatever an earlier one has seen.
  const build = () => new ProviderRegistry({ settings, modules, now: () => clock.now, ...options });
  return { registry: build(), build, settings, modules, says, clock, checks };
}

test("a new look is shared, and before any the picker has the models of the last time", async () => {
  const { registry, build, says, checks } = await withProviders();
  says("codex", [model("codex:gpt-5.4"), model("codex:gpt-5.5")]);
  // Both calls are made before the first look ends, so the second finds it under way and gets the
  // same promise. That is why one call is recorded.
  const [first] = await Promise.all([
    registry.status("codex", { check: true }),
    registry.status("codex", { check: true }),
  ]);
  expect(checks).toEqual(["codex"]);
  expect(providerDetailSchema.parse(first)).toMatchObject({ state: "ready", models: [{}, {}] });

  // The new registry has only the remembered models. Asking without a check returns these at once
  // as loading and starts a look in the background, which the last line waits for.
  const next = build();
  const known = await next.status("codex");
  expect(providerDetailSchema.parse(known)).toMatchObject({ state: "checking", checkedAt: null });
  expect(known.models).toMatchObject([1, 2].map(() => ({ stale: true, availability: { state: "loading" } })));
  await vi.waitFor(async () => expect(await next.status("codex")).toMatchObject({ state: "ready" }));
});

test("models that a provider had are listed with the reason why they cannot be used", async () => {
  const { registry, says } = await withProviders();
  const local = { provider: "custom-openai", groupLabel: "Local models" } as const;
  says("ollama", [model("api:custom-openai/a:1b", local), model("api:custom-openai/b:1b", local)]);
  await registry.check("ollama");
  says("ollama", [model("api:custom-openai/b:1b", local)]);
  // Models offered now come first and remembered ones follow, so the second entry is the model
  // that vanished.
  const [, gone] = (await registry.status("ollama", { check: true })).models;
  expect(gone).toMatchObject({ value: "api:custom-openai/a:1b", stale: true, availability: { recovery: "pull" } });

  // The provider now lists nothing, so both rows come from the cache. They carry the provider's
  // own message and the first of its recovery steps, "start", and "not-running" becomes the reason
  // "offline".
  says("ollama", [], { state: "not-running", message: "Start it.", recovery: ["start", "check"] });
  const off = await registry.status("ollama", { check: true });
  expect(off.models.map(({ availability }) => availability)).toEqual(
    [1, 2].map(() => ({ state: "unavailable", reason: "offline", message: "Start it.", recovery: "start" })),
  );
});

test("a model keeps its name while its agent is signed out", async () => {
  const { registry, build, says } = await withProviders();
  const opus = model("claude-code:opus", { provider: "claude-code", modelId: "opus" });
  says("claude", [{ ...opus, cliModel: "claude-opus-9-1" }]);
  await registry.check("claude");
  // The signed-out answer has no cliModel. The registry fills it in from the cache by the model's
  // value, and the version in the name depends on it.
  says("claude", [opus], { state: "signed-out" });
  // The second registry never saw the ready answer, so its name can come only from the settings.
  for (const asked of [registry, build()]) {
    expect((await asked.status("claude", { check: true })).models).toMatchObject([{ label: "Claude Opus 9.1" }]);
  }
});

test("a prompt does not fail with an agent that once did not answer in time", async () => {
  const { registry, modules, says } = await withProviders();
  says("claude", [model("claude-code:sonnet")]);
  const { check } = modules.claude;
  const late = { provider: "claude" as const, state: "error" as const, message: "Too late.", recovery: [], models: [] };
  // The first call puts the real check back and then reports an error, so exactly one look fails.
  modules.claude.check = async () => {
    modules.claude.check = check;
    return { status: late, runtime: {} };
  };
  // Nothing is known yet, so the gate looks, gets the error, and looks once more before it
  // decides. A second error would refuse the run.
  expect((await registry.gate("claude-code:sonnet")).ok).toBe(true);
});

test("an agent that was ready stays so when a busy machine lets it answer too late, but not for ever", async () => {
  const { registry, modules, says, clock } = await withProviders();
  says("claude", [model("claude-code:sonnet")]);
  await registry.check("claude");
  // Only this error counts as no answer in time; another one would put the provider into the error
  // state even though it was ready.
  modules.claude.check = () => Promise.reject(new TimeLimitReached());
  expect(await registry.status("claude", { check: true })).toMatchObject({ state: "ready" });
  // The late look kept the old entry with its old time, so the age still counts from the first
  // check. At 31 minutes it passes the limit of 30, and the gate's looks, which also time out, now
  // yield an error.
  clock.now += 31 * MINUTE;
  const message = "Claude Code took too long to answer. Try again.";
  expect(await registry.gate("claude-code:sonnet")).toMatchObject({ ok: false, message });
});

test("a model that no window takes costs the others nothing", async () => {
  const { registry, says } = await withProviders();
  const local = { provider: "custom-openai", groupLabel: "Local models" } as const;
  // The value has 223 characters: 7 for the prefix, 210 for the folders and 6 for the file. Its
  // row fails the schema and is dropped alone, so parsing the whole status still succeeds.
  const file = model(`marlow:${"models/".repeat(30)}a.gguf`, { ...local, modelId: `${"models/".repeat(30)}a.gguf` });
  // The registry cuts this version of 101 characters to 100.
  says("marlow", [file, model("marlow:b", local)], { version: "1".repeat(101) });
  const status = providerDetailSchema.parse(await registry.status("marlow", { check: true }));
  expect(status.models.map(({ value }) => value)).toEqual(["marlow:b"]);
});

test("an agent on an API key starts only as long as the budget allows it", async () => {
  // The gate asks for the reason at each run, so changing this variable works at once, although
  // the provider's entry is still fresh and is not checked again.
  let reason: string | null = null;
  const { registry, modules } = await withProviders({ whyNotPay: () => reason });
  const models = [model("claude-code:opus", { provider: "claude-code" })];
  modules.claude.check = async () => ({
    status: { provider: "claude", state: "ready", message: "Ready.", recovery: [], models },
    runtime: { billing: "api-key" },
  });
  expect(await registry.gate("claude-code:opus")).toMatchObject({ ok: true });
  reason = "The budget is spent.";
  expect(await registry.gate("claude-code:opus")).toMatchObject({ ok: false, message: reason });
});

test("an agent is looked at anew when its key is taken away during a look", async () => {
  const { registry, settings, modules } = await withProviders();
  // These two promises hold the first look in its middle: "asked" tells that it has read the
  // setting, and "answered" lets it finish.
  const asked = Promise.withResolvers<void>();
  const answered = Promise.withResolvers<void>();
  modules.claude.check = async () => {
    // The setting is read before the wait, so the first look reports "ready" even if the key is
    // taken away meanwhile.
    const state = settings.get("provider.api-key-allowed.claude") ? "ready" : "api-key-only";
    asked.resolve();
    await answered.promise;
    return { status: { provider: "claude", state, message: "", recovery: [], models: [] }, runtime: {} };
  };
  settings.set("provider.api-key-allowed.claude", true);
  void registry.check("claude");
  await asked.promise;
  const operations = new ProviderOperations({ registry, settings, ollama: null });
  // By the time this call returns its promise, the setting is off and checkAnew waits for the
  // first look. Releasing that look before awaiting the promise is needed, or the test would hang.
  // The second look finds "answered" already settled and reads the new setting.
  const taken = operations.allowApiKey({ provider: "claude", allowed: false });
  answered.resolve();
  await taken;
  expect(await registry.status("claude")).toMatchObject({ state: "api-key-only" });
});

test("the newest hundred models are remembered", async () => {
  const { registry, build, says } = await withProviders();
  const models = (prefix: string, count: number) =>
    Array.from({ length: count }, (_, index) => model(`codex:${prefix}${index}`));
  // Of 60 old and 80 new models, 100 are kept: all 80 new ones and 20 of the old.
  says("codex", models("old", 60));
  await registry.check("codex");
  says("codex", models("new", 80));
  await registry.check("codex");
  // A fresh registry that has not finished a look lists just what is remembered.
  const { models: known } = await build().status("codex");
  expect(known).toHaveLength(100);
  expect(known.filter(({ modelId }) => modelId.startsWith("new"))).toHaveLength(80);
});

// Each age in minutes maps to the number of further looks that the gate causes. Below 5 minutes
// there is none. At 10 minutes Codex runs on while a look goes on behind it, but Ollama must
// answer first; at 31 minutes Codex must too.
test.each([
  { provider: "codex", engineId: "codex:gpt-5.4", ages: { 4: 0, 10: 1, 31: 1 } },
  { provider: "ollama", engineId: "api:custom-openai/a:1b", ages: { 4: 0, 10: 1 } },
] as const)("a run on $provider starts on what was known minutes ago", async ({ provider, engineId, ages }) => {
  for (const [minutes, looks] of Object.entries(ages)) {
    const { registry, says, clock, checks } = await withProviders();
    says(provider, [model(engineId)]);
    await registry.check(provider);
    clock.now += Number(minutes) * MINUTE;
    // The provider would now refuse, so a gate that opens has relied on the earlier answer.
    says(provider, [], { state: "signed-out", message: "Sign in." });
    const gate = await registry.gate(engineId);
    // An agent goes on while it is looked at again, for half an hour.
    expect(gate.ok).toBe(looks === 0 || (provider === "codex" && Number(minutes) < 30));
    // The gate does not wait for a look in the background, so its call may be recorded a little
    // later.
    await vi.waitFor(() => expect(checks).toHaveLength(1 + looks));
  }
});

test("a run starts only on a model that can be used", async () => {
  const { registry, says } = await withProviders();
  const local = { provider: "custom-openai" };
  says("ollama", [model("api:custom-openai/a:1b", local)]);
  expect(await registry.gate("api:custom-openai/a:1b")).toMatchObject({ ok: true, runtime: { binary: "/bin/ollama" } });
  says("ollama", [model("api:custom-openai/b:1b", local)]);
  await registry.check("ollama");
  // Gives true instead of a message when the gate opens, so a run that is wrongly allowed fails
  // the comparison.
  const message = async (engineId: string) => {
    const gate = await registry.gate(engineId);
    return gate.ok || gate.message;
  };
  // The four refusals come from different places: a remembered model that is gone, one that was
  // never listed, a provider that is not ready, and an engine id that belongs to no provider,
  // which is refused before any look.
  expect(await message("api:custom-openai/a:1b")).toMatch("Pull it again, or pick another model.");
  expect(await message("api:custom-openai/c:1b")).toBe("This model is not available on this Mac.");
  expect(await message("codex:gpt-5.4")).toBe("No codex.");
  expect(await message("mock:text-only")).toBe("This model is not available in Tarnwick.");
});

test("what fails on the way does not fail the registry", async () => {
  const lines: string[] = [];
  const fail = () => {
    throw new Error("Broken.");
  };
  const { registry, modules, says } = await withProviders({
    log: (line) => lines.push(line),
    price: fail,
    names: { catalog: fail, openWeights: fail, claudeAlias: fail },
  });
  says("codex", [model("codex:gpt-5.4")]);
  // When naming throws, the model is shown as it came, with its own label; when pricing throws,
  // the row stays without a price.
  expect(await registry.status("codex", { check: true })).toMatchObject({ models: [{ label: "GPT-5.4" }] });
  // This throws at once rather than returning a rejected promise. The registry calls the check
  // inside its try block, so both end in the same error state.
  modules.codex.check = fail;
  expect(await registry.status("codex", { check: true })).toMatchObject({
    state: "error",
    message: "The check failed. Try again.",
  });
  expect(lines).toContain("Could not name a model; it keeps its id.");
  expect(lines).toContain("Could not price a model; it shows no price.");
  expect(lines).toContain("The codex check failed.");
});

test("a subscription's usage is read once a minute, within a limit, and only while its agent is ready", async () => {
  const { registry, modules, says, clock } = await withProviders({ usageTimeoutMs: 50 });
  const usage = { checkedAt: "2026-01-01T00:00:00Z", windows: [] };
  // The spy calls whatever this variable holds, so the answer can change while the count of reads
  // goes on.
  let answer = async (): Promise<ProviderUsage> => ({ state: "ready", provider: "claude", usage });
  const read = vi.fn(() => answer());
  modules.claude.usage = read;
  // No look has been made, so the usage is refused without a read; the count of one below includes
  // only the later calls.
  expect(await registry.usage("claude")).toEqual({
    state: "unavailable",
    message: "Claude subscription usage is unavailable. Check the provider and try again.",
  });
  says("claude", []);
  await registry.check("claude");
  const both = await Promise.all([registry.usage("claude"), registry.usage("claude")]);
  expect(both).toEqual([1, 2].map(() => ({ state: "ready", provider: "claude", usage })));
  await registry.usage("claude");
  expect(read).toHaveBeenCalledTimes(1);

  // Two minutes are past the one for which an answer is kept. The new read never settles, so only
  // the limit of 50 ms ends it, and asking again right away does not start a third read.
  clock.now += 2 * MINUTE;
  answer = () => new Promise(() => {});
  expect(await registry.usage("claude")).toMatchObject({ state: "unavailable" });
  await registry.usage("claude");
  expect(read).toHaveBeenCalledTimes(2);

  // The account may be another one after a new look.
  clock.now += 2 * MINUTE;
  // The check begins while this read is open and makes the registry forget it, so the caller is
  // told that usage is unavailable.
  const late = registry.usage("claude");
  await registry.check("claude");
  expect(await late).toMatchObject({ state: "unavailable" });
  answer = async () => ({ state: "ready", provider: "claude", usage });
  // The clock has not moved since the read that failed. That this one succeeds shows that the
  // failure was not kept after the new look.
  expect(await registry.usage("claude")).toMatchObject({ state: "ready" });
});

test("closing waits for a check that hangs only so long", async () => {
  const { registry, modules } = await withProviders();
  // This check never settles, so close() returns only because its limit of 10 ms runs out.
  modules.codex.check = () => new Promise(() => {});
  void registry.check("codex");
  await registry.close(10);
  expect(await registry.usage("codex")).toMatchObject({ state: "unavailable" });
});

test("windows read all providers in one sentence, and may start Ollama alone", async () => {
  const { registry, settings, says, checks } = await withProviders();
  const started = vi.fn(async () => {});
  const operations = new ProviderOperations({ registry, settings, ollama: { start: started } });
  const summary = async () => {
    const { state, message } = providerStatusSchema.parse(await operations.providerStatus({ check: true }));
    return [state, message];
  };
  expect(await summary()).toEqual(["not-installed", "No codex."]);
  says("claude", [], { state: "api-key-only", message: "Sign in.", recovery: ["sign-in"] });
  // The state comes from Claude, but the message from Codex, which stands first in the order of
  // providers.
  expect(await summary()).toEqual(["signed-out", "No codex."]);
  says("ollama", []);
  says("api", []);
  // Only ready providers are named, in their fixed order, so Claude is left out.
  expect(await summary()).toEqual(["ready", "Ready: Ollama, API keys."]);

  await operations.startProvider({ provider: "ollama" });
  expect(started).toHaveBeenCalledOnce();
  await expect(operations.startProvider({ provider: "codex" })).rejects.toThrow("Tarnwick can start only Ollama.");
  // Emptied in place, because the fake checks push to this very array.
  checks.length = 0;
  await operations.allowApiKey({ provider: "claude", allowed: true });
  expect(checks).toEqual(["claude"]);
  expect(settings.get("provider.api-key-allowed.claude")).toBe(true);
});
