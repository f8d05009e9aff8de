/*
 * Runs the provider sources on a faked clock with scripted answers, to pin down when they read
 * again, when they stop waiting and how loads are shared. Re-reads are set with `setTimeout`, so a
 * test has to advance the clock for them to happen. The recorded `provider.status` requests show
 * how many reads took place and which of them asked for a check.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { classifierStatus, model, providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createProviderSources } from "./provider-sources.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const ready = () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } });
/**
 * One checking provider is enough to keep the whole source at "loading", although codex is ready.
 */
const checking = () => providerStatus({ codex: { state: "ready" }, claude: { state: "checking" } });

function open(answers: ScriptedAnswers) {
  const bridge = scriptedBridge({ "classifier.status": () => classifierStatus(), ...answers });
  return { bridge, sources: createProviderSources(bridge), checks: () => bridge.requests("provider.status") };
}

// The reads fall at 0, 300 and 1,000 ms: the waits after the first and second changing answers are
// 300 and 700 ms. The third answer is steady and sets no timer.
test("reads on until no provider is checking, and has only the first read check", async () => {
  const replies = [checking, checking, ready];
  const { sources, checks } = open({ "provider.status": () => replies.shift()!() });
  const loaded = sources.recheck();
  // Advancing by zero lets the first answer arrive without firing the 300 ms wait, so the partial
  // value can be seen while the state is still "loading".
  await vi.advanceTimersByTimeAsync(0);
  expect(sources.providers.value).toMatchObject({ state: "loading", value: [{ provider: "codex" }, {}, {}, {}] });
  await Promise.all([loaded, sources.ensureProviders(), vi.runAllTimersAsync()]);
  expect(sources.providers.value.state).toBe("ready");
  expect(checks()).toEqual([{ check: true }, { check: false }, { check: false }]);
});

test("nobody waits for a provider that checks for too long", async () => {
  const { sources } = open({ "provider.status": checking });
  await Promise.all([sources.ensureProviders(), vi.advanceTimersByTimeAsync(60_000)]);
  expect(sources.providers.value.state).toBe("ready");
});

test("callers share a load, and a check follows a plain one", async () => {
  const { sources, checks } = open({ "provider.status": ready });
  await Promise.all([sources.loadProviders(), sources.ensureProviders(), sources.recheck(), sources.recheck()]);
  expect(checks()).toEqual([{ check: false }, { check: true }]);
  // Providers that have been told once are not read again by a plain load.
  await sources.loadProviders();
  expect(checks()).toHaveLength(2);
});

test("a failure keeps what was known, and is got over by itself", async () => {
  const replies = [() => fail("failed", "Stopped."), ready, () => fail("failed", "")];
  const { sources } = open({ "provider.status": () => (replies.shift() ?? ready)() });
  await sources.ensureProviders();
  expect(sources.providers.value).toEqual({ state: "error", value: null, message: "Stopped." });
  // After a failure `ensureProviders` reads again instead of settling for what was told.
  await sources.ensureProviders();
  await sources.recheck();
  expect(sources.providers.value).toMatchObject({ state: "error", message: "Could not read the models." });
  expect(sources.providers.value.value?.[0]?.models).toHaveLength(1);
  // A failure that is not final is retried after 5 seconds. The scripted replies are used up by
  // then, so `ready` answers.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sources.providers.value.state).toBe("ready");
});
