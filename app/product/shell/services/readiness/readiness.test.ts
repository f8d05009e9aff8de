/*
 * Runs readiness against a bridge with scripted answers and checks what it lets through and what
 * notices it shows. Most tests go through `read`, which wires bridge, device status and readiness
 * together and waits for the first look; they then swap an answer or move the fake clock and read
 * the computed values again. The status object is handed out too, so that a second store can share
 * it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { ref } from "vue";
import type { ControllerStatus } from "#ipc/controller-status.ts";
import type { RuntimeStatus } from "#ipc/provider.ts";
import { providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createDeviceStatus } from "../providers/device-status.ts";
import { createProviderStatusStore } from "../providers/provider-status-store.ts";
import { createReadiness } from "./readiness.ts";

// The looks that follow a status run on timers, so the fake clock lets minutes pass at once.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const ready = () => providerStatus({ codex: { state: "ready" } });
/**
 * Answers are functions that run per request, so a fixed status is wrapped in one.
 */
const runtime = (status: RuntimeStatus) => () => status;
const running = runtime({ state: "ready", message: "" });

async function read(answers: ScriptedAnswers) {
  // The given answers are spread last and win over the defaults, so a case names only what differs
  // from a device where all is ready.
  const bridge = scriptedBridge({ "provider.status": ready, "runtime.status": running, ...answers });
  const status = createDeviceStatus(bridge);
  const readiness = createReadiness(bridge, status);
  await status.refresh(false);
  return { bridge, status, readiness };
}

test("says that it checks until both answered", async () => {
  // Nothing is awaited before the expectations, so both readings are still unknown and the single
  // "checking" notice stands for both.
  const { submit, notices } = createReadiness(scriptedBridge({ "provider.status": ready }));
  const checking = { state: "loading", message: "Checking whether prompts can run…" };
  expect(submit.value).toEqual(checking);
  expect(notices.value).toEqual([{ key: "checking", title: null, availability: checking }]);
});

describe("what hinders a prompt", () => {
  const again = { label: "Check again" };
  // Each row holds a name, the answers that differ, the expected `submit` and the expected
  // notices.
  test.each<[string, ScriptedAnswers, object, object[]]>([
    ["nothing", {}, { state: "ready" }, []],
    [
      "a build without providers and sandbox, said once",
      {
        "provider.status": () => fail("unavailable", "This is not available in Tarnwick yet."),
        "runtime.status": () => fail("unavailable", "Not yet."),
      },
      { message: "Running prompts is not available in this build of Tarnwick yet.", reason: "unsupported" },
      [{ key: "provider", title: null }],
    ],
    [
      "no provider",
      { "provider.status": () => ({ ...providerStatus({}), message: "Install one." }) },
      { message: "Install one.", reason: "setup-required", recovery: again },
      [{ key: "provider", title: "No AI provider is ready" }],
    ],
    [
      "Docker",
      { "runtime.status": runtime({ state: "docker-unavailable", message: "" }) },
      { message: "Not ready yet.", reason: "setup-required" },
      [{ key: "runtime", title: null }],
    ],
    [
      "a failed build",
      { "runtime.status": runtime({ state: "error", message: "No space.", recovery: "build-image" }) },
      { message: "No space.", reason: "error", recovery: { label: "Try the build again" } },
      [{ key: "runtime", title: "The sandbox image could not be built" }],
    ],
    [
      "nothing, in a build without a sandbox",
      { "runtime.status": () => fail("unavailable", "Not yet.") },
      { state: "ready" },
      [],
    ],
    [
      "nothing, while the image is missing",
      { "runtime.status": runtime({ state: "image-missing", message: "Needs 2 GB." }) },
      { state: "ready" },
      [{ key: "image", availability: { message: "Needs 2 GB.", recovery: { label: "Get it now" } } }],
    ],
  ])("%s", async (_name, answers, submit, notices) => {
    const { readiness } = await read(answers);
    expect(readiness.submit.value).toMatchObject(submit);
    // Objects may have more fields than expected, but the array length must match: `[]` means no
    // notice at all, and one entry rules out a second.
    expect(readiness.notices.value).toMatchObject(notices);
  });
});

test("a check that takes too long is told, until it has ended after all", async () => {
  const { bridge, readiness } = await read({
    "provider.status": () => providerStatus({ codex: { state: "checking" } }),
  });
  // The status brings no message of its own here, so the text is the fallback built from "the AI
  // providers".
  expect(readiness.submit.value).toEqual({ state: "loading", message: "Checking the AI providers…" });
  // Five minutes are enough for the check to count as stalled, which turns "loading" into
  // "unavailable".
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  const message = "Checking the AI providers on this Mac is taking too long.";
  expect(readiness.submit.value).toMatchObject({ state: "unavailable", message });

  bridge.answers["provider.status"] = ready;
  // Nobody asks for a look here: the status is still followed after it stalled, and the new answer
  // arrives within ten seconds.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(readiness.submit.value.state).toBe("ready");
});

test("what was set up meanwhile is there everywhere, by itself or once somebody looks again", async () => {
  const { bridge, status, readiness } = await read({
    "provider.status": () => providerStatus({}),
    "runtime.status": runtime({ state: "docker-unavailable", message: "Docker is not running." }),
  });
  // Built on the same status object as readiness, so one look updates both.
  const settings = createProviderStatusStore(bridge, status);
  bridge.answers["runtime.status"] = running;
  await vi.advanceTimersByTimeAsync(10_000);
  // The sandbox came back by itself, so of the two hindrances only the provider's is left.
  expect(readiness.notices.value).toMatchObject([{ key: "provider" }]);
  expect(settings.runtime.value?.state).toBe("ready");

  // That somebody signed in shows only when the controller looks anew.
  bridge.answers["provider.status"] = ({ check }) => (check ? ready() : providerStatus({}));
  // The scripted provider is ready only when asked with `check` set, so this passes only if
  // `lookAgain` asks for that.
  await readiness.lookAgain();
  expect([readiness.submit.value.state, settings.anyProviderReady.value]).toEqual(["ready", true]);
  expect(bridge.requests("runtime.status").at(-1)).toEqual({ check: false });
});

test("while the controller stays away, only bringing it back is offered", async () => {
  const retry = vi.fn();
  // `canRetry` decides the outcome before either reading is looked at, which is why the bridge
  // needs no answers.
  const status = ref<ControllerStatus>({ state: "disconnected", generation: 1, attempt: 5, canRetry: true });
  const { submit } = createReadiness(scriptedBridge(), undefined, { status, retry });
  // The cast is needed because a ready availability has neither field.
  const { message, recovery } = submit.value as { message: string; recovery: { run(): unknown } };
  expect(message).toBe("Tarnwick is disconnected.");
  recovery.run();
  expect(retry).toHaveBeenCalledOnce();
});

test("an image that is being built is followed to its end", async () => {
  // One state per request: the first look takes one and the timers the other two.
  const states: RuntimeStatus["state"][] = ["image-building", "image-building", "ready"];
  const { bridge, readiness } = await read({ "runtime.status": () => ({ state: states.shift()!, message: "" }) });
  expect(readiness.notices.value).toMatchObject([{ availability: { message: "Preparing the sandbox image…" } }]);
  // This returns only when no timer is left, so it also shows that following stops at "ready".
  await vi.runAllTimersAsync();
  expect(readiness.notices.value).toEqual([]);
  // Exactly three requests, as many as there are states, and none asks for a new check.
  expect(bridge.requests("runtime.status")).toEqual([{ check: false }, { check: false }, { check: false }]);
});
