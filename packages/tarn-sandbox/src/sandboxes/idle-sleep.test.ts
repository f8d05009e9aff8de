import { expect, test } from "vitest";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";
import { SandboxEngine } from "./engine.ts";

const APPS = "apps: {web: {port: 3000, startup: serve}}";
const MINUTE = 60_000;

test("a sandbox sleeps once nobody has used it for a quarter of an hour", async () => {
  const { deps, engine, pass, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  await pass(60 * MINUTE);

  const restarted = new SandboxEngine(deps);
  expect(await restarted.sweep()).toEqual([]);
  await pass(14 * MINUTE);
  expect(await restarted.sweep()).toEqual([]);
  await pass(MINUTE);
  expect(await restarted.sweep()).toEqual([THREAD]);
  expect(await restarted.read(THREAD)).toMatchObject({
    workspaceContainer: "stopped",
    runtime: "full",
    asleep: { reason: "idle", at: new Date(world.now).toISOString() },
  });
  expect(await restarted.sweep()).toEqual([]);
});

test("a sandbox sleeps neither in the middle of its setup nor because the machine slept", async () => {
  const { engine, pass, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  const web = world.units.get("web")!;
  const { phase } = web;
  web.phase = "setup";
  await pass(60 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  web.phase = phase;
  await pass(14 * MINUTE);
  expect(await engine.sweep()).toEqual([]);

  await pass(8 * 60 * MINUTE);
  engine.machineWoke();
  await pass(14 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  await pass(MINUTE);
  expect(await engine.sweep()).toEqual([THREAD]);
});

test("who only looks keeps a sandbox awake for two hours", async () => {
  const { engine, pass, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  world.viewing = true;
  let minutes = 0;
  while ((await engine.sweep()).length === 0 && minutes < 300) {
    await pass(5 * MINUTE);
    minutes += 5;
  }
  expect(minutes).toBe(130);
});

test("who uses an app in a browser of their own keeps its sandbox awake, for two hours at most", async () => {
  const { deps, engine, pass, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  const { inspect } = deps.containers.apps;
  let connected = new Set([3000]);
  deps.containers.apps.inspect = async (...given) => ({ ...(await inspect(...given)), connected });
  await pass(20 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  connected = new Set([5432]);
  await pass(14 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  const server = { usedAt: () => world.now - MINUTE, keys: () => [], notice: null };
  deps.previews = { server, projectSlug: () => null } as never;
  await pass(6 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  await pass(100 * MINUTE);
  expect(await engine.sweep()).toEqual([THREAD]);
});

test("no sandbox sleeps while a client works in its database", async () => {
  const { engine, pass } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  const { promise, resolve } = Promise.withResolvers<void>();
  const using = engine.using(THREAD, () => promise);
  await pass(300 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  resolve();
  await using;
  await pass(14 * MINUTE);
  expect(await engine.sweep()).toEqual([]);
  await pass(MINUTE);
  expect(await engine.sweep()).toEqual([THREAD]);
});

test.each(["busy", "terminals"] as const)(
  "an archived thread's sandbox sleeps at once, but not while %s",
  async (use) => {
    const { engine, world } = scriptedSandbox(APPS);
    await engine.start(THREAD);
    world.archived = true;
    world[use] = true;
    expect(await engine.sweep()).toEqual([]);
    world[use] = false;
    expect(await engine.sweep()).toEqual([THREAD]);
    expect(world.asleep).toMatchObject({ reason: "archived" });
  },
);

test("ports that come to be declared while nobody works in the sandbox are published", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  world.apps = APPS.replace("3000", "4000");
  await engine.read(THREAD);
  news();
  for (const use of ["busy", "terminals"] as const) {
    world[use] = true;
    await engine.sweep();
    world[use] = false;
  }
  expect(news()).toEqual([]);
  await engine.sweep();
  expect(news()).toEqual(["created container 2", "launched web"]);
  expect(await engine.read(THREAD)).toMatchObject({ portsPending: false });
});

test("work that goes on keeps a sandbox awake, and work that comes later wakes it", async () => {
  const { deps, engine, news, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  world.archived = true;
  const { promise: isStopped, resolve: stop } = Promise.withResolvers<void>();
  deps.containers.apps.stop = () => isStopped;
  const stopping = engine.stop(THREAD);
  expect(await engine.sweep()).toEqual([]);
  stop();
  await stopping;

  news();
  const [asleep] = await Promise.all([engine.sweep(), engine.start(THREAD)]);
  expect(asleep).toEqual([THREAD]);
  expect(news()).toEqual(["stopped container", "started container 1", "launched web"]);
  expect(world.asleep).toBeNull();
});
