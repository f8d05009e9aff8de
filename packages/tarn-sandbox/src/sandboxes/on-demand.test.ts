/*
 * Drives a scripted engine through starts that are asked for and run in the background.
 * `requestStart` answers before the work is done, so the tests call `settled` before they look at
 * the outcome. `news` gives what happened since it was last read, and a bare `news()` drops what
 * is of no interest to the next check.
 */
import { expect, test } from "vitest";
import { scriptedSandbox, settled, THREAD } from "#test/scripted-sandbox.ts";
import { SandboxEngine } from "./engine.ts";

const SERVICES = "services: {cache: {image: redis}, mail: {image: mailpit}}";
const APPS = `${SERVICES}\napps: {web: {port: 3000, startup: serve}}`;

test("services and apps start when they are asked for, and come back with the sandbox", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  world.workspace = null;
  expect(await engine.requestStart(THREAD)).toBe("none");
  // A run gets its container alone. That is why the start below finds container 1 and has all
  // services still to start.
  await engine.ensureForRun({ id: "copy", hostPath: "/copy" });
  expect(news()).toEqual(["created container 1"]);

  world.workspace = { id: "copy", hostPath: "/copy", status: "prepared", checkpoint: null };
  // The first call registers its activation without awaiting anything, since the sandbox is not
  // full yet. The second finds it and answers "starting" without a start of its own, so the news
  // holds one launch.
  expect(await Promise.all([engine.requestStart(THREAD), engine.requestStart(THREAD)])).toEqual([
    "starting",
    "starting",
  ]);
  expect(engine.summary(THREAD).runtime).toBe("starting");
  await settled();
  expect(news()).toEqual(["found container 1", "started all services: cache,mail", "launched web"]);
  expect(await engine.requestStart(THREAD)).toBe("ready");

  expect(await engine.sleepSandbox(THREAD, "idle")).toBe(true);
  // The stopped container makes a start due. As the sandbox was full before, its services start as
  // `with-sandbox` rather than `all`, which leaves alone what a person stopped.
  expect(await engine.requestStart(THREAD)).toBe("starting");
  await settled();
  expect(news()).toEqual([
    "stopped container",
    "started container 1",
    "started with-sandbox services: cache,mail",
    "launched web",
  ]);
});

test("apps that never ran start in a container that is replaced for their ports", async () => {
  const { engine, news, world } = scriptedSandbox("apps: {web: {startup: serve}}");
  await engine.ensureForRun({ id: "copy", hostPath: "/copy" });
  // The container was made when no port was declared, and the file now asks for port 3000.
  world.apps = APPS;
  await engine.requestStart(THREAD);
  await settled();
  expect(news()).toContain("launched web");
});

test("the next controller finishes the start in which the last one ended", async () => {
  const { deps, engine, news } = scriptedSandbox(APPS);
  const services = deps.containers.services!;
  // A promise that is never settled holds the start at its services, as if the controller had
  // ended there.
  deps.containers.services = { ...services, ensure: () => new Promise(() => {}) };
  await engine.requestStart(THREAD);
  await settled();
  expect(news()).toEqual(["created container 1"]);

  deps.containers.services = services;
  // The second engine has its own activations but shares the dependencies. The first one had
  // marked the sandbox as full before it came to the services, and by that mark `resumeStarts`
  // knows what to finish.
  const next = new SandboxEngine(deps);
  next.resumeStarts();
  expect(await next.requestStart(THREAD)).toBe("starting");
  await settled();
  expect(news()).toContain("launched web");
  expect(await next.requestStart(THREAD)).toBe("ready");
});

test("a start that failed is begun again", async () => {
  const { deps, engine, log, news } = scriptedSandbox(APPS);
  const { launch } = deps.containers.apps;
  deps.containers.apps.launch = async () => {
    throw new Error("The app’s supervisor did not start.");
  };
  await engine.requestStart(THREAD);
  await settled();
  const message = "The app’s supervisor did not start.";
  expect(await engine.read(THREAD)).toEqual({ state: "unavailable", path: "apps.yml", message });
  expect(log).toContain(`Could not start the sandbox's services and apps (${message}).`);

  // The container runs and the mode is full by now, so it is the kept failure that makes the next
  // request start again.
  deps.containers.apps.launch = launch;
  news();
  expect(await engine.requestStart(THREAD)).toBe("starting");
  await settled();
  expect(news()).toContain("launched web");
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready", apps: [{ status: "up" }] });
});

test("a failed start is told once to whoever asks again and again, before the next one begins", async () => {
  const { deps, engine, news } = scriptedSandbox(APPS);
  deps.containers.apps.launch = async () => {
    throw new Error("The app’s supervisor did not start.");
  };
  const ask = async () => {
    const state = await engine.requestStart(THREAD, { heedsFailure: true });
    const told = await engine.read(THREAD);
    await settled();
    return [state, told.state];
  };
  // The first ask starts and fails, the second only tells of the failure, and the third starts
  // again. What the status says during a start depends on timing, so any text will do there.
  expect([await ask(), await ask(), await ask()]).toEqual([
    ["starting", expect.any(String)],
    ["ready", "unavailable"],
    ["starting", expect.any(String)],
  ]);
  // One line for each start: the ask in the middle did not touch the container.
  expect(news().filter((what) => what.includes("container"))).toHaveLength(2);
});

test("a setup that was cut off runs again, and one that is done does not", async () => {
  const { engine, news, unitOf, world } = scriptedSandbox("apps: {tasks: {setup: [fetch]}, web: {startup: serve}}");
  await engine.start(THREAD);
  news();
  expect(await engine.requestStart(THREAD)).toBe("ready");
  // Puts the unit back into its setup phase, as if the setup had been cut off. The container and
  // the mode look started, so the request has to compare the units with the plan to notice.
  world.units.set("tasks", { ...unitOf("tasks"), phase: "setup" });
  expect(await engine.requestStart(THREAD)).toBe("starting");
  await settled();
  expect(news()).toEqual(["found container 1", "launched tasks"]);
});

test("what was stopped starts only when everything is asked for", async () => {
  const { engine, news } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  await engine.stop(THREAD, "web");
  news();
  expect(await engine.requestStart(THREAD)).toBe("ready");
  // `everything` switches `services` on as well, which gets past the early "ready". The services
  // still run, so the app is the only thing launched.
  expect(await engine.requestStart(THREAD, { everything: true })).toBe("starting");
  await settled();
  expect(news()).toEqual(["found container 1", "launched web"]);
});

test("services that were stopped start without the apps that were", async () => {
  const { engine, news } = scriptedSandbox("services: {db: {image: postgres}}\napps: {web: {startup: serve}}");
  await engine.start(THREAD);
  await engine.stop(THREAD, "web");
  await engine.controlService(THREAD, "db", "stop");
  news();
  // Asks for services without `everything`, so `db` starts and the stopped `web` stays down.
  expect(await engine.requestStart(THREAD, { services: true })).toBe("starting");
  await settled();
  expect(news()).toEqual(["found container 1", "started all services: db"]);
});

test("a sandbox counts as starting from the moment that its setups are to run again", async () => {
  const { engine, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  // Not awaited yet, so that the read below happens while the setups are still due.
  const rerun = engine.rerunSetup(THREAD);
  expect(await engine.read(THREAD)).toMatchObject({ runtime: "starting" });
  expect(await rerun).toMatchObject({ runtime: "full" });
  expect(world.mode).toBe("full");
});
