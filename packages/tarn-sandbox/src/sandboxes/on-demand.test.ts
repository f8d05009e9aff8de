import { expect, test } from "vitest";
import { scriptedSandbox, settled, THREAD } from "#test/scripted-sandbox.ts";
import { SandboxEngine } from "./engine.ts";

const SERVICES = "services: {cache: {image: redis}, mail: {image: mailpit}}";
const APPS = `${SERVICES}\napps: {web: {port: 3000, startup: serve}}`;

test("services and apps start when they are asked for, and come back with the sandbox", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  world.workspace = null;
  expect(await engine.requestStart(THREAD)).toBe("none");
  await engine.ensureForRun({ id: "copy", hostPath: "/copy" });
  expect(news()).toEqual(["created container 1"]);

  world.workspace = { id: "copy", hostPath: "/copy", status: "prepared", checkpoint: null };
  expect(await Promise.all([engine.requestStart(THREAD), engine.requestStart(THREAD)])).toEqual([
    "starting",
    "starting",
  ]);
  expect(engine.summary(THREAD).runtime).toBe("starting");
  await settled();
  expect(news()).toEqual(["found container 1", "started all services: cache,mail", "launched web"]);
  expect(await engine.requestStart(THREAD)).toBe("ready");

  expect(await engine.sleepSandbox(THREAD, "idle")).toBe(true);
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
  world.apps = APPS;
  await engine.requestStart(THREAD);
  await settled();
  expect(news()).toContain("launched web");
});

test("the next controller finishes the start in which the last one ended", async () => {
  const { deps, engine, news } = scriptedSandbox(APPS);
  const services = deps.containers.services!;
  deps.containers.services = { ...services, ensure: () => new Promise(() => {}) };
  await engine.requestStart(THREAD);
  await settled();
  expect(news()).toEqual(["created container 1"]);

  deps.containers.services = services;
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

  deps.containers.apps.launch = launch;
  news();
  expect(await engine.requestStart(THREAD)).toBe("starting");
  await settled();
  expect(news()).toContain("launched web");
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready", apps: [{ status: "up" }] });
});
