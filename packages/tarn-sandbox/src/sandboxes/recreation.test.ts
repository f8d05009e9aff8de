/*
 * Checks what becomes of apps and services when the container under them is replaced, restarted or
 * ends: who ran comes back, who was stopped or had exited stays so. The tests steer a scripted
 * world through its fields, such as the declared apps, open terminals and a busy run, then drive
 * the engine. What happened is read from news(), which hands over the events since its last call,
 * so a bare news() throws away those of the preparation. Starts in the background need settled()
 * before their events can be compared.
 */
import { expect, test } from "vitest";
import { scriptedSandbox, settled, THREAD } from "#test/scripted-sandbox.ts";
import { SandboxEngine } from "./engine.ts";

/**
 * Web alone has a port, so another argument changes the port list that layoutDiffers compares and
 * leaves worker and job as they were.
 */
const appsAt = (port: number) => `
services: {cache: {image: redis}}
apps: {web: {port: ${port}, startup: serve}, worker: {startup: work}, job: {startup: count}}`;

test("apps go on in a container with other ports, and those that had ended stay so", async () => {
  const { engine, news, unitOf, world } = scriptedSandbox(appsAt(3000));
  await engine.start(THREAD);
  await engine.stop(THREAD, "worker");
  // An exit code marks job as ended by itself, so startsWithSandbox refuses it, as it refuses the
  // stopped worker. Both are therefore carried over instead of launched.
  world.units.set("job", { ...unitOf("job"), alive: false, exitCodes: [3] });

  world.apps = appsAt(4000);
  // An open terminal makes sandboxIdle return before it compares ports, since a new container
  // would end that terminal. The change from 3000 to 4000 stays pending.
  world.terminals = true;
  news();
  await engine.sandboxIdle(THREAD);
  expect(news()).toEqual([]);
  expect(await engine.read(THREAD)).toMatchObject({ portsPending: true });

  world.terminals = false;
  await engine.sandboxIdle(THREAD);
  expect(news()).toEqual([
    "created container 2",
    "carried worker,job",
    "started with-sandbox services: cache",
    "launched web",
  ]);
  expect(await engine.read(THREAD)).toMatchObject({
    portsPending: false,
    apps: [{ status: "up" }, { status: "stopped" }, { status: "error", exitCode: 3 }],
  });
});

test("apps come back after a run also when the next prompt asks for the container before their database is up", async () => {
  const { deps, engine, news, world } = scriptedSandbox(appsAt(3000));
  await engine.start(THREAD, "web");
  world.apps = appsAt(4000);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holding back readiness stops sandboxIdle between the new container and the launch of web. The
  // run's request then falls into that gap, where web is still owed.
  deps.containers.services!.waitReady = () => promise;
  const idle = engine.sandboxIdle(THREAD);
  await settled();
  await engine.ensureForRun({ id: "copy", hostPath: "/copy" });
  news();
  resolve();
  await idle;
  expect(news()).toEqual(["launched web"]);
});

test("services and apps that end because a run needs other ports come back after it", async () => {
  const { engine, news, world } = scriptedSandbox(appsAt(3000));
  await engine.start(THREAD);
  await engine.stop(THREAD, "worker");
  world.apps = appsAt(4000);
  news();
  const copy = { id: "copy", hostPath: "/copy" };
  // A run may replace the container but starts no apps where modes are kept. It marks the
  // workspace as interrupted, and sandboxIdle later takes that mark to start services and apps.
  await engine.ensureForRun(copy);
  expect(news()).toEqual(["created container 2", "carried worker"]);
  await engine.ensureForRun(copy);
  await engine.sandboxIdle(THREAD);
  await settled();
  // The first find is the second run's, the other belongs to the background start. Worker is
  // missing because its stop was carried over.
  expect(news()).toEqual([
    ...["found container 2", "found container 2"],
    ...["started with-sandbox services: cache", "launched web", "launched job"],
  ]);
  expect(world.mode).toBe("full");
});

test("apps that a run interrupted come back though the controller ended with the run", async () => {
  const { deps, engine, news, world } = scriptedSandbox(appsAt(3000));
  await engine.start(THREAD);
  world.apps = appsAt(4000);
  await engine.ensureForRun({ id: "copy", hostPath: "/copy" });
  news();
  // A new engine has an empty relaunch map, so what was interrupted must be learned from the deps
  // that both engines share.
  new SandboxEngine(deps).resumeStarts();
  await settled();
  expect(news()).toEqual(expect.arrayContaining(["launched web", "launched worker", "launched job"]));
});

test("a container whose ports change while nothing was asked to run starts nothing", async () => {
  const { engine, news, world } = scriptedSandbox(appsAt(3000));
  await engine.ensureForRun({ id: "copy", hostPath: "/copy" });
  world.apps = appsAt(4000);
  // The ports differ, so the container is replaced, but the mode is not full and no app is owed,
  // which leaves services and apps alone.
  await engine.sandboxIdle(THREAD);
  expect(news()).toEqual(["created container 1", "created container 2"]);
});

// Without a startup, worker no longer counts as an app and ends too. With null there is no plan,
// and sandboxIdle returns before endUndeclared.
test.each([
  ["worker: {startup: work}", ["ended job"]],
  ["worker: {}", ["ended worker,job"]],
  [null, []],
])(
  "apps that are no longer declared end with the run, beside terminals too, but not when the file is gone (left: %s)",
  async (left, ended) => {
    const { engine, news, world } = scriptedSandbox("apps: {worker: {startup: work}, job: {startup: count}}");
    await engine.start(THREAD);
    news();
    world.apps = left && `apps: {${left}}`;
    world.terminals = true;
    world.busy = true;
    await engine.sandboxIdle(THREAD);
    expect(news()).toEqual([]);
    world.busy = false;
    await engine.sandboxIdle(THREAD);
    expect(news()).toEqual(ended);
  },
);

test("only ports that the container lacks are pending", async () => {
  const { engine, world } = scriptedSandbox(
    "apps: {web: {port: 3000, startup: serve}, api: {port: 4000, startup: serve}}",
  );
  await engine.start(THREAD);
  // The container publishes 3000 and 4000. Declaring 3000 alone makes the layouts differ but lacks
  // nothing, while 5000 is missing from it.
  world.apps = appsAt(3000);
  expect(await engine.read(THREAD)).toMatchObject({ portsPending: false });
  world.apps = appsAt(5000);
  expect(await engine.read(THREAD)).toMatchObject({ portsPending: true });
});

test("apps that ended with Docker during a run come back after it", async () => {
  const { engine, news, world } = scriptedSandbox(appsAt(3000));
  await engine.start(THREAD);
  await engine.stop(THREAD, "worker");
  news();
  await engine.sandboxIdle(THREAD);
  expect(news()).toEqual([]);
  // The run has started the container again.
  for (const unit of world.units.values()) unit.alive = false;
  // Units that are dead without a stop or an exit code count as ended with their container, so web
  // and job return and worker does not.
  world.services.clear();
  await engine.sandboxIdle(THREAD);
  await engine.start(THREAD, "web");
  expect(news()).toEqual(
    expect.arrayContaining(["started with-sandbox services: cache", "launched web", "launched job"]),
  );
  expect(await engine.read(THREAD)).toMatchObject({
    apps: [{ status: "up" }, { status: "stopped" }, { status: "up" }],
  });
});

test("a container restarts with the apps that ran in it", async () => {
  const { engine, news, world } = scriptedSandbox(appsAt(3000));
  expect(await engine.restartSandbox(THREAD)).toEqual({ ok: false, error: "workspace container is not running" });
  await engine.start(THREAD, "web");
  world.busy = true;
  news();
  expect(await engine.restartSandbox(THREAD)).toEqual({ ok: true });
  expect(news()).toEqual([
    "restarted container",
    "found container 1",
    "started with-sandbox services: cache",
    "launched web",
  ]);
  // Who clears up after a stopped run leaves the apps to the run that came after it.
  expect(await engine.resetProcesses("copy")).toBe(true);
  // The world is still busy and whileBusy is not given, so resetProcesses returns right after the
  // restart, before it would launch web.
  expect(news()).toEqual(["restarted container"]);
});
