/*
 * Checks how app and service commands decide between doing nothing, starting, and setting up
 * again. `sandboxOf` plays a sandbox whose state moves on with each start, and records what was
 * done to it in `done`. The tests compare that record with the answers, since a skipped command
 * must leave no trace in it. Clocks are faked, so the waits of up to 90 seconds pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EnvironmentApp } from "#ipc/environment.ts";
import type { Caller } from "../host/callers.ts";
import { AppControlAttempts } from "./app-control-attempts.ts";
import { SandboxControl } from "./sandbox-control.ts";
import type { ReadyStatus, ThreadSandbox } from "./thread-sandbox.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * A sandbox whose app goes through the given states, one with each start. It is in the first of them already. Who only
 * looks at it is told that its last start failed.
 */
function sandboxOf(...states: EnvironmentApp["status"][]) {
  const done: string[] = [];
  // An object, so that a test can change the revision after the sandbox was made.
  const source = { revision: "a" };
  const setup = vi.fn<ThreadSandbox["setupTarget"]>(async () => ({ ok: true }));
  const status: ThreadSandbox["status"] = async (_threadId, { afresh } = {}) => {
    // Makes sure the control asks with `afresh`: without it, each command would end in this state
    // and nothing could be started again after a failure.
    if (!afresh) return { state: "unavailable", path: "apps.yml", message: "The sandbox could not start." };
    const [state] = states;
    const web = { name: "web", status: state, exitCode: 1, note: "It ended.", containerUrl: "http://localhost:3000" };
    const postgres = { name: "postgres", status: state, exitCode: null, note: null, host: "localhost:5432" };
    const apps = [{ ...web, log: ["no port"] }];
    return { state: "ready", apps, services: [postgres], idle: ["docs"] } as unknown as ReadyStatus;
  };
  // Notes the action and moves to the next state, but keeps the last one for good. With
  // ("stopped", "error", "exited") the first start leads to "error", the second and all later ones
  // to "exited".
  const starts = (action: string) => async () => {
    done.push(action);
    if (states.length > 1) states.shift();
    return status("t1", { afresh: true });
  };
  const sandbox = {
    status,
    start: starts("start"),
    restart: starts("restart"),
    controlService: starts("service"),
    // Stopping does not move the states on. It answers with no apps, which has to be read as
    // stopped.
    async stop() {
      done.push("stop");
      return { ...(await status("t1", { afresh: true })), apps: [] } as unknown as ReadyStatus;
    },
    setupTarget: setup,
    sourceRevision: async () => source.revision,
  } as Partial<ThreadSandbox> as ThreadSandbox;
  const attempts = new AppControlAttempts();
  const control = new SandboxControl({ sandbox, attempts, log: () => {} });
  const caller = { run: { id: "r1" }, threadId: "t1" } as Caller;
  const signal = new AbortController().signal;
  const settled = async (command: Parameters<SandboxControl["run"]>[1]) => {
    // The timers have to run alongside the command, because it sleeps between its looks at the
    // status and would otherwise never finish.
    const [answer] = await Promise.all([control.run(caller, command, signal), vi.runAllTimersAsync()]);
    return answer;
  };
  return {
    attempts,
    done,
    setup,
    source,
    service: (action: "start" | "stop") => settled({ command: "control_service", container: "postgres", action }),
    web: (action: "start" | "stop" | "restart", reason: "recovery" | "changes" = "recovery", app = "web") =>
      settled({ command: "control_app", app, action, reason }),
  };
}

test("what runs is left alone, and restarted once for what changed in its source", async () => {
  const { done, source, web } = sandboxOf("up");
  // An app that is up is never started, whatever the reason given, and restarted only for changes.
  expect(await web("start", "changes")).toMatchObject({ ok: true, skipped: true });
  expect(await web("restart")).toMatchObject({ ok: true, skipped: true });
  expect(done).toEqual([]);
  // An exact comparison, so a `skipped` field would be noticed.
  expect(await web("restart", "changes")).toEqual({
    command: "control_app",
    app: "web",
    action: "restart",
    ok: true,
    status: "up",
    url: "http://localhost:3000",
  });
  expect(await web("restart", "changes")).toMatchObject({ ok: true, skipped: true });
  // The attempt counts for one revision only, so a new one allows another restart.
  source.revision = "b";
  expect(await web("restart", "changes")).not.toHaveProperty("skipped");
  expect(done).toEqual(["restart", "restart"]);
});

test("an app that does not come up is set up again, once, and then left to the agent", async () => {
  const { done, setup, web } = sandboxOf("stopped", "error", "exited");
  // The setup fails, and yet the app is started once more, as `done` shows below.
  setup.mockRejectedValueOnce(new Error("No disk."));
  expect(await web("start")).toMatchObject({
    ok: false,
    status: "exited",
    exitCode: 1,
    error: "web did not come up after setup + restart: it is exited. (setup also failed: No disk.) It ended.",
    logTail: "no port",
  });
  expect(done).toEqual(["start", "stop", "start"]);
  expect(setup).toHaveBeenCalledWith("t1", { app: "web", includeRepo: true });

  const crashed = sandboxOf("error");
  await crashed.web("start");
  // The failed attempt for the same revision blocks the next start, but not a stop.
  expect(await crashed.web("start")).toMatchObject({
    skipped: true,
    error: expect.stringContaining("already attempted"),
  });
  expect(await crashed.web("stop")).toMatchObject({ ok: true, status: "stopped" });
  // Forgets what the run has tried, after which the same start is carried out again.
  crashed.attempts.release("r1");
  expect(await crashed.web("start")).not.toHaveProperty("skipped");
});

test("an app that is still starting, or that the person stops meanwhile, is left as it is", async () => {
  const slow = sandboxOf("stopped", "starting");
  // The state stays "starting" through the whole wait. That is no failure, so no setup follows.
  expect(await slow.web("start")).toMatchObject({ status: "starting", error: expect.stringContaining("wait_seconds") });
  expect(await slow.web("start")).toMatchObject({ skipped: true, error: expect.stringContaining("already starting") });
  expect(slow.done).toEqual(["start"]);

  // The app ends up stopped after its start, which is taken as somebody's wish. No setup runs, and
  // a later start is allowed.
  const ended = sandboxOf("exited", "stopped");
  expect(await ended.web("start")).toMatchObject({ ok: false, status: "stopped" });
  expect(await ended.web("start")).not.toHaveProperty("skipped");
  const crashed = sandboxOf("stopped", "error", "up");
  // Somebody stops the app during the setup. The second start is left out, although it would have
  // led to "up".
  crashed.setup.mockResolvedValueOnce({ ok: true, wasStopped: true });
  expect(await crashed.web("start")).toMatchObject({ ok: false, status: "stopped" });
  expect(crashed.done).toEqual(["start", "stop"]);
});

test("an app that came up can be started again once it does not run any more", () => {
  const attempts = new AppControlAttempts();
  const claim = (isUp: boolean) => attempts.claim("r1", "web", "a", isUp);
  // The first claim for a revision succeeds and the second is turned away, as long as nothing
  // clears it.
  expect([claim(false), claim(false)]).toEqual([true, false]);
  attempts.hasNotFailed("r1", "web", "a");
  // Having come up, the app may not be claimed while it still runs, but may be once it is down.
  expect([claim(true), claim(false)]).toEqual([false, true]);
});

test("an app comes up after its setup ran again", async () => {
  const { web } = sandboxOf("stopped", "exited", "up");
  expect(await web("start")).toMatchObject({ ok: true, note: "web came up after its setup ran again." });
});

test("a service is waited for, and what is not declared can't be started", async () => {
  expect(await sandboxOf("stopped", "up").service("start")).toMatchObject({ ok: true, host: "localhost:5432" });
  // An unhealthy service may still recover, so it is watched for its full 60 seconds before this
  // error.
  expect(await sandboxOf("stopped", "unhealthy").service("start")).toMatchObject({ error: "postgres is unhealthy." });
  const { web } = sandboxOf("up");
  expect(await web("start", "recovery", "docs")).toMatchObject({
    error: expect.stringContaining("no startup command"),
  });
  // A name of 65 characters does not fit the pattern for app names. That throws, while a
  // well-formed but unknown name is told in the answer.
  await expect(web("start", "recovery", "x".repeat(65))).rejects.toMatchObject({ status: 400 });
});
