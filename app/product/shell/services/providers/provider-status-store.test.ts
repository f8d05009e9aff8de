/*
 * Tests the store on top of a real device status with a scripted bridge: what it derives from the
 * provider, classifier and runtime reads, how its actions exclude each other, and when reading
 * goes on or ends. `open` finishes one plain read before it returns, so request lists start with
 * that read. The clock is faked, and polling moves only when a test advances it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RuntimeStatus } from "#ipc/provider.ts";
import { classifierStatus, providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createDeviceStatus } from "./device-status.ts";
import { createProviderStatusStore } from "./provider-status-store.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const running: RuntimeStatus = { state: "ready", message: "" };

/**
 * Answers passed in are spread last and so replace the defaults. The status is returned as well,
 * because disposing it is what ends the polling.
 */
async function open(answers: ScriptedAnswers = {}) {
  const bridge = scriptedBridge({
    "provider.status": () => providerStatus({ codex: { state: "ready" } }),
    "classifier.status": () => classifierStatus(),
    "runtime.status": () => running,
    "provider.allowApiKey": () => null,
    "runtime.prepareImage": () => null,
    ...answers,
  });
  const status = createDeviceStatus(bridge);
  const store = createProviderStatusStore(bridge, status);
  await status.refresh(false);
  return { bridge, status, store };
}

test("is complete when a provider, a classifier's model and the runtime are there", async () => {
  expect((await open()).store.complete.value).toBe(true);
  // A classifier without a selected model is enough to make the whole incomplete, while
  // `anyProviderReady` does not depend on it.
  const { store } = await open({ "classifier.status": () => classifierStatus({ selection: null }) });
  expect([store.complete.value, store.anyProviderReady.value]).toEqual([false, true]);
});

// Two reads fail here and the classifier's message is the one told. The providers keep their
// answer, since each status holds its own failure.
test("what cannot be read is empty, and the first failure is told", async () => {
  const { store } = await open({
    "classifier.status": () => fail("failed", "No classifier."),
    "runtime.status": () => fail("failed", "No runtime."),
  });
  expect(store.providers.value?.codex.state).toBe("ready");
  expect([store.classifier.value, store.error.value, store.loading.value]).toEqual([null, "No classifier.", false]);
});

// The code "unavailable" makes a failure final, so its course is "steady" and no retry is set. The
// store counts as complete even though neither the classifier nor the runtime gave an answer.
test("what this build lacks is no failure, and nothing to wait for", async () => {
  const { store } = await open({
    "classifier.status": () => fail("unavailable", "This is not available in Tarnwick yet."),
    "runtime.status": () => fail("unavailable", "This is not available in Tarnwick yet."),
  });
  expect([store.error.value, store.complete.value]).toEqual([null, true]);
});

test("Ollama counts as starting until it answers", async () => {
  const answers = ["not-running", "not-running", "ready"] as const;
  const { store, bridge } = await open({ "provider.start": () => null });
  // Swapped in after `open` has done its own read, so `looks` counts only the reads that
  // `startOllama` causes. The function uses `looks` only when called, which is after the
  // declaration below has run.
  bridge.answers["provider.status"] = () => providerStatus({ ollama: { state: answers[looks++] ?? "ready" } });
  let looks = 0;
  void store.startOllama();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(store.busy.value).toBe("start-ollama");
  await vi.advanceTimersByTimeAsync(10_000);
  // Three looks are two "not-running" answers and one "ready"; the rest of the ten seconds brings
  // no further read.
  expect([store.busy.value, store.providers.value?.ollama.state, looks]).toEqual([null, "ready", 3]);
});

test("reads again while something is under way, until it is disposed", async () => {
  const loading = classifierStatus({ availability: { state: "loading", message: "Wait." } });
  // `open` takes the first reply. The second look comes 300 ms later and the third 700 ms after
  // that; it finds the classifier ready and ends the polling, which leaves the last reply for the
  // refresh further down.
  const replies = [loading, loading, classifierStatus(), loading];
  const { store, status, bridge } = await open({ "classifier.status": () => replies.shift() ?? loading });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(bridge.requests("classifier.status")).toEqual([{ check: false }, { check: false }, { check: false }]);

  await store.refresh(false);
  // The fourth answer is "loading" again and has set a timer for another look. Disposing clears
  // it, so the count stays at four.
  status.dispose();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(bridge.requests("classifier.status")).toHaveLength(4);
});

test("loads are shared, and a check that comes during a mere look follows it", async () => {
  const { store, bridge } = await open();
  // The first plain read goes out at once, the other plain one joins a load, and both checks end
  // up in a single request after it. With the read from `open` that makes three.
  const loads = [store.refresh(false), store.refresh(true), store.refresh(false), store.refresh(true)];
  expect(store.checking.value).toBe(true);
  await Promise.all(loads);
  expect(store.checking.value).toBe(false);
  expect(bridge.requests("runtime.status")).toEqual([{ check: false }, { check: false }, { check: true }]);
});

test("an action runs alone, and its failure shows until the next one", async () => {
  const { store, bridge } = await open({ "provider.start": () => fail("failed", "Ollama did not start.", "unknown") });
  const started = store.startOllama();
  // Called in the same tick, without awaiting the start: `busy` has to be set before the first
  // action yields, or this one would reach the bridge too.
  void store.buildImage();
  expect(store.busy.value).toBe("start-ollama");
  await started;
  expect([store.busy.value, store.error.value]).toEqual([null, "Ollama did not start."]);
  expect(store.failedAction.value).toBe("start-ollama");
  // A failed start is still followed by a check, so the store shows how Ollama really stands.
  expect(bridge.requests("provider.status").at(-1)).toEqual({ check: true });
  expect(bridge.requests("runtime.prepareImage")).toEqual([]);

  // The next action clears the earlier failure, and after it a plain read is enough.
  const allowed = store.allowApiKey("codex", true);
  expect(store.busy.value).toBe("api-key-codex");
  await allowed;
  expect(store.error.value).toBeNull();
  expect(bridge.requests("provider.status").at(-1)).toEqual({ check: false });
});

// `FollowedStatus` counts replacements and drops an answer whose read began before the latest one.
// Without that, the older classifier answer could put the former selection back.
test("a model that is chosen during a load stays chosen", async () => {
  const chosen = classifierStatus({ selection: null });
  const { store, bridge } = await open({ "classifier.select": () => chosen });
  // Takes the resolver once the provider read has begun. Holding that read back keeps the refresh
  // pending until the selection is done.
  let answer = () => {};
  bridge.answers["provider.status"] = async () => {
    await new Promise<void>((resolve) => {
      answer = resolve;
    });
    return providerStatus({});
  };
  const loaded = store.refresh(false);
  await store.select("codex:other");
  answer();
  await loaded;
  expect(store.classifier.value?.selection).toBeNull();
});
