/*
 * Checks the preview service against a scripted bridge and fake timers: when it reads, when it
 * starts an environment, what listeners hear and what stays behind once they leave. `following`
 * subscribes a first listener at once, so a read is already under way when a test gets its result.
 * Tests then call `settle` to let pending answers arrive, or move the clock to reach the next
 * poll. A listener has to leave before a test ends, or its polling would go on.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EnvironmentApp, EnvironmentStatus } from "#ipc/environment.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createPreviewService, type PreviewState } from "./preview-service.ts";

type Ready = Extract<EnvironmentStatus, { state: "ready" }>;

const threadId = crypto.randomUUID();

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Moving the clock by nothing lets promises settle without reaching the next poll, which is at
 * least two seconds away.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

function app(name: string, fields: Partial<EnvironmentApp> = {}): EnvironmentApp {
  return {
    name,
    status: "up",
    exitCode: null,
    dir: null,
    port: null,
    hmrPort: null,
    hostUrl: null,
    containerUrl: null,
    proxyHost: null,
    startedAt: null,
    readyAt: null,
    note: null,
    ...fields,
  };
}

function ready(fields: Partial<Ready> = {}): Ready {
  return {
    state: "ready",
    path: "apps.yml",
    workspaceContainer: "running",
    portsPending: false,
    apps: [app("web")],
    idle: [],
    services: [],
    unsupported: [],
    runtime: "full",
    ...fields,
  };
}

/** A service whose environment stands as `status` says, with all that a first listener heard. */
function following(answers: ScriptedAnswers) {
  const bridge = scriptedBridge(answers);
  const service = createPreviewService(bridge);
  const heard: PreviewState[] = [];
  const leave = service.subscribe(threadId, (state) => heard.push(state));
  // Counts the polls as the bridge saw them, including the one that subscribing sets off.
  const reads = () => bridge.requests("environment.status").length;
  return { bridge, service, heard, leave, reads };
}

test("a sleeping environment is started once for those who look, and read often until it is up", async () => {
  const asleep = { at: "2026-03-01T10:00:00.000Z", reason: "idle" as const };
  // The scripted answer reads this variable at each call, so assigning to it changes what the next
  // poll finds.
  let status = ready({ workspaceContainer: "stopped", asleep });
  const { bridge, heard, leave, reads } = following({
    "environment.status": () => status,
    "environment.activate": () => ({ state: "starting" }),
  });
  // The first read finds the environment asleep, activates it and reports "starting" in place of
  // the sleeping status.
  await settle();
  expect(heard.map((state) => state.status)).toEqual(["starting"]);

  // The state is now "ready", but an app that is still starting keeps the short interval of two
  // seconds.
  status = ready({ apps: [app("web", { status: "starting" })] });
  await vi.advanceTimersByTimeAsync(2_000);
  status = ready();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(heard.map((state) => state.status)).toEqual(["starting", "ready", "ready"]);

  // With the app up the interval is ten seconds. The three reads so far are the first one and two
  // fast polls; the fourth must come at 10,000 ms and not at 9,999.
  status = ready({ workspaceContainer: "stopped", asleep });
  await vi.advanceTimersByTimeAsync(9_999);
  expect(reads()).toBe(3);
  await vi.advanceTimersByTimeAsync(1);
  expect(heard.at(-1)).toMatchObject({ status: "ready", notice: expect.stringContaining("went to sleep") });
  // Falling asleep again under the eyes of the same listener must not wake the environment a
  // second time.
  expect(bridge.requests("environment.activate")).toHaveLength(1);

  leave();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads()).toBe(4);
  expect(vi.getTimerCount()).toBe(0);
});

// The number is how often activation is requested. Only an environment that has apps, is not
// already starting and can start on demand may be asked.
test.each<[string, EnvironmentStatus, number]>([
  ["one with code and tools only", ready({ runtime: "workspace" }), 1],
  ["one that runs", ready(), 0],
  ["one that is on its way", ready({ runtime: "starting" }), 0],
  ["one without apps", ready({ runtime: "workspace", apps: [] }), 0],
  ["one that starts nothing on demand", ready({ runtime: undefined, workspaceContainer: "stopped" } as Ready), 0],
  ["one without a workspace", { state: "not-prepared", message: "No workspace yet." }, 0],
])("of environments, %s is asked to start as it should", async (_, status, times) => {
  // No answer to the activation is scripted, so the first case also covers a start that does not
  // work out.
  const { bridge, heard, leave } = following({ "environment.status": () => status });
  await settle();
  expect(bridge.requests("environment.activate")).toHaveLength(times);
  // A start that fails keeps nothing from being shown.
  expect(heard).toHaveLength(1);
  leave();
});

test("the answer of an action overtakes a read that began before it", async () => {
  // Holding the answer back keeps the first read open while the stop is carried out.
  const late = Promise.withResolvers<EnvironmentStatus>();
  const { service, heard, leave, reads } = following({
    "environment.status": () => late.promise,
    "environment.stop": () => ready({ apps: [app("web", { status: "stopped" })] }),
  });
  // Reporting the new state aborts the open read, so the older status that arrives next, with
  // `web` still up, is dropped.
  const stopped = await service.stop(threadId, "web");
  late.resolve(ready());
  await settle();
  expect(heard).toEqual([stopped]);
  // The action also arms the next poll. A stopped app is not starting, so that poll comes after
  // ten seconds and makes the second read.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reads()).toBe(2);
  leave();
});

test("a listener that leaves while it is told neither keeps the others from hearing nor the polling alive", async () => {
  const { service, heard, leave } = following({ "environment.status": () => ready() });
  // During one round of telling, this listener removes one that was already told and itself. The
  // one subscribed after it must still hear the state.
  const leaveToo = service.subscribe(threadId, () => {
    leave();
    leaveToo();
  });
  // `leaveLast` is assigned below, which is in time because listeners are told only after a read
  // has come back.
  const last = vi.fn(() => leaveLast());
  const leaveLast = service.subscribe(threadId, last);
  await settle();
  // Three subscriptions restart the read each time, yet one state is told, since the reads that
  // were replaced are aborted.
  expect([heard.length, last.mock.calls.length]).toEqual([1, 1]);
  expect(vi.getTimerCount()).toBe(0);
});

test("a status that can't be read is a state of its own, but an abandoned read is none", async () => {
  const bridge = scriptedBridge({ "environment.status": () => fail("failed", "") });
  const { list } = createPreviewService(bridge);
  const message = "Tarnwick could not read the apps’ status.";
  expect(await list(threadId)).toEqual({ status: "unavailable", message });
  const abandoned = new AbortController();
  const read = list(threadId, { signal: abandoned.signal });
  abandoned.abort();
  // The very reason of the abort must come through, so the caller can tell its own cancelling from
  // a failure.
  await expect(read).rejects.toBe(abandoned.signal.reason);
});

test("an action that fails says why, or at least what failed", async () => {
  const bridge = scriptedBridge({
    "environment.start": () => fail("failed", ""),
    "environment.restart": () => fail("failed", "Docker is not reachable."),
  });
  // The methods are taken off the service and called alone, which works because they don't use
  // `this`.
  const { start, restart } = createPreviewService(bridge);
  await expect(start(threadId, "web")).rejects.toThrow("Could not start web.");
  await expect(restart(threadId, "web")).rejects.toThrow("Docker is not reachable.");
});

test("the app to show first is one that can be shown, and every notice is told", async () => {
  const hostUrl = "http://127.0.0.1:4000";
  const note = "Answers slowly.";
  // `api` comes first but has failed and has no address, so `web` has to be the primary app. Both
  // notices apply and are joined, the one from the status first.
  const status = ready({
    apps: [app("api", { status: "error", exitCode: 1, note }), app("web", { hostUrl })],
    portsPending: true,
    previewNotice: "Trust the certificate.",
  });
  const bridge = scriptedBridge({ "environment.status": () => status });
  const { list } = createPreviewService(bridge);
  expect(await list(threadId)).toEqual({
    status: "ready",
    apps: [
      { name: "api", url: null, status: "error", exitCode: 1, note },
      { name: "web", url: hostUrl, status: "up", exitCode: null, primary: true },
    ],
    notice:
      "Trust the certificate. apps.yml declares ports the sandbox does not publish yet. They apply with the next start of an app, once no run or terminal uses the sandbox.",
  });

  // No app has an address now, so the first one listed is primary.
  bridge.answers["environment.status"] = () => ready({ apps: [app("api"), app("web")] });
  expect(await list(threadId)).toMatchObject({ apps: [{ name: "api", primary: true }, { name: "web" }] });
  bridge.answers["environment.status"] = () => ready({ apps: [], idle: ["docs", "jobs"] });
  expect(await list(threadId)).toMatchObject({
    notice: "apps.yml declares docs, jobs without a startup command, so there is nothing to run.",
  });
});

test("an app's last lines are asked for within what can be told", async () => {
  const bridge = scriptedBridge({ "environment.status": () => ready({ apps: [app("web", { log: ["listening"] })] }) });
  const { logs } = createPreviewService(bridge);
  // 0 is raised to 1, 2.6 is rounded to 3 and 900 is cut to the limit of 500.
  for (const lines of [0, 2.6, 900]) expect(await logs(threadId, "web", lines)).toEqual(["listening"]);
  expect(bridge.requests("environment.status").map(({ logLines }) => logLines)).toEqual([1, 3, 500]);
  expect(await logs(threadId, "gone", 10)).toEqual([]);
});

test.each([
  ["http://127.0.0.1:4000/a", true],
  ["https://web--env-0123abcd.shop.localhost:8443", true],
  ["http://[::1]:3000", true],
  ["http://127.0.0.1.evil.example", false],
  ["http://localhost@evil.example", false],
  ["http://notlocalhost", false],
  ["ftp://localhost/a", false],
  ["no address", false],
])("%s on this computer: %s", async (address, isLocal) => {
  const bridge = scriptedBridge({ "app.openExternal": () => null });
  await createPreviewService(bridge)
    .openExternal(address)
    .catch(() => {});
  // The rejection is swallowed above, so the recorded requests alone decide: a refused address
  // must not reach the bridge.
  expect(bridge.requests("app.openExternal")).toEqual(isLocal ? [{ url: address }] : []);
});
