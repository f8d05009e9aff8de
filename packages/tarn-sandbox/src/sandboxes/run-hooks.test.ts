/*
 * Checks what a run, a side question and a terminal each get from a sandbox: its container, tools,
 * services, apps and shell environments. Where modes are kept, a run wakes the container alone,
 * and a terminal also brings services and apps back; without them the run starts both itself. A
 * run first calls ensureForRun, whose record of the container toolsForRun relies on, and then asks
 * for tools, services and the report. Events are read through news(), which empties its list with
 * each call.
 */
import { expect, test, vi } from "vitest";
import { scriptedSandbox, settled, THREAD } from "#test/scripted-sandbox.ts";
import type { ToolchainResult } from "../images/tools/sandbox-toolchain.ts";

const COPY = { id: "copy", hostPath: "/copy" };
/**
 * The container's name has to equal the one that ensureForRun records. Otherwise toolsForRun takes
 * the run to be in another container and remembers no result for it.
 */
const RUN = { sandboxId: THREAD, workspace: COPY, container: "container", endpoint: "unix:///docker" };
/**
 * Docs has no startup and is therefore reported as idle, while the setup of web is what onWork
 * gets told. Tests replace the texts jq and 3000 to change the tools or the ports.
 */
const APPS = `
tools: [jq]
services: {cache: {image: redis}, mail: {image: mailpit}}
apps: {web: {port: 3000, setup: [build], startup: [serve]}, docs: {}}`;

test("a run that wakes a sandbox leaves its services and apps asleep, and a terminal brings them back", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  await engine.sleepSandbox(THREAD, "idle");
  news();
  // The container is started rather than found and the mode is still full, so ensureForTerminal
  // starts services and apps in the background.
  await engine.ensureForTerminal(COPY);
  await settled();
  const services = "started with-sandbox services: cache,mail";
  expect(news()).toEqual(["started container 1", "found container 1", services, "launched web"]);

  await engine.sleepSandbox(THREAD, "idle");
  // Waking by a run defers the rest: the mode becomes workspace, servicesForRun gives null, and
  // forRun reports web as stopped without launching it.
  await engine.ensureForRun(COPY);
  expect(await engine.servicesForRun(RUN)).toBeNull();
  expect(await engine.forRun(RUN)).toMatchObject({
    runtime: "workspace",
    path: "apps.yml",
    idle: ["docs"],
    launched: [],
    apps: [{ name: "web", status: "stopped", startup: ["serve"] }],
  });
  expect(news()).toEqual(["stopped container", "started container 1"]);
  expect(world).toMatchObject({ mode: "workspace", asleep: null });
});

test("a question beside a run is told how the apps stand, and starts none", async () => {
  const { engine, news } = scriptedSandbox(APPS);
  await engine.ensureForAside(COPY);
  news();
  expect(await engine.forAside(COPY)).toMatchObject({ apps: [{ name: "web", status: "stopped" }] });
  // Both steps for a side question are covered: ensuring happened before the list was emptied, and
  // forAside merely reads the status.
  expect(news()).toEqual([]);
  await engine.start(THREAD);
  expect(await engine.forAside(COPY)).toMatchObject({ apps: [{ name: "web", status: "up" }] });
});

test("a terminal that needs another container brings services and apps back as well", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  await engine.sleepSandbox(THREAD, "idle");
  world.apps = APPS.replace("3000", "4000");
  news();
  // A terminal may not replace a running container, but this one sleeps, so the changed port can
  // lead to a new one.
  await engine.ensureForTerminal(COPY);
  await settled();
  const services = "started with-sandbox services: cache,mail";
  expect(news()).toEqual(["created container 2", "found container 2", services, "launched web"]);
});

test("where no mode is kept, services and apps start with the run", async () => {
  const { deps, engine, news, unitOf, world } = scriptedSandbox(APPS);
  // Without the runtime store no mode is kept, which turns on the branch where servicesForRun and
  // forRun start things themselves.
  delete deps.runtime;
  const { status } = deps.containers.services!;
  // Mail is started but then reads as exited. It has to move from the started names to the failed
  // ones, with the reason used where a status has no note.
  deps.containers.services!.status = async (...given) => {
    const [cache, mail] = await status(...given);
    return [cache!, { ...mail!, status: "exited" }];
  };
  await engine.ensureForRun(COPY);
  const failed = [{ name: "mail", reason: "Its container exited." }];
  expect(await engine.servicesForRun(RUN)).toEqual({ started: ["cache"], failed });
  const onWork = vi.fn();
  const report = await engine.forRun(RUN, onWork);
  expect(report).toMatchObject({ launched: [{ name: "web", status: "up", exitCode: null }] });
  expect(report).not.toHaveProperty("runtime");
  expect(onWork).toHaveBeenCalledExactlyOnceWith({ setup: true });
  expect(news()).toEqual(["created container 1", "started all services: cache,mail", "launched web"]);

  // What ended by itself is not started by the next run.
  world.units.set("web", { ...unitOf("web"), alive: false, exitCodes: [1] });
  expect(await engine.forRun(RUN)).toMatchObject({ launched: [], apps: [{ status: "error" }] });
});

test("tools are looked for again only when they or the container changed", async () => {
  const { deps, engine, world } = scriptedSandbox(APPS);
  const ensure = vi.fn(async (_: unknown, tools: readonly string[]): Promise<ToolchainResult> => {
    return { state: "installed", tools: [...tools] };
  });
  deps.containers.toolchain = { ensure };
  // Both steps belong together: toolsForRun trusts a remembered result only if ensureForRun has
  // just found the same container again.
  const run = async () => {
    await engine.ensureForRun(COPY);
    return engine.toolsForRun(RUN);
  };
  expect(await run()).toEqual({ state: "installed", tools: ["jq"] });
  // The first call ran in a created container and stored its result as current. Now container,
  // generation and tools give the same key, so ensure is not called again.
  expect(await run()).toEqual({ state: "current", tools: ["jq"] });
  expect(ensure).toHaveBeenCalledTimes(1);
  world.apps = APPS.replace("jq", "ripgrep");
  expect(await run()).toEqual({ state: "installed", tools: ["ripgrep"] });

  // A declaration that can't be parsed yields none before the toolchain is asked, hence still two
  // calls.
  world.apps = "apps: [";
  expect(await run()).toEqual({ state: "none" });
  expect(ensure).toHaveBeenCalledTimes(2);
});

test("only a run that gets a new container has an image with its tools to wait for", async () => {
  const { engine, world } = scriptedSandbox(APPS);
  expect(await engine.toolsToStartWith(COPY)).toEqual(["jq"]);
  await engine.ensureForRun(COPY);
  world.apps = APPS.replace("jq", "ripgrep");
  expect(await engine.toolsToStartWith(COPY)).toEqual([]);
  // The new port means a new container, whose image should hold ripgrep. Before, with equal ports,
  // the run would have gone on in the old one; an open terminal below prevents the replacement
  // again.
  world.apps = world.apps.replace("3000", "4000");
  expect(await engine.toolsToStartWith(COPY)).toEqual(["ripgrep"]);
  world.terminals = true;
  expect(await engine.toolsToStartWith(COPY)).toEqual([]);
});

test("a container that ended under its run comes back with tools, services and apps", async () => {
  const { deps, engine, news, world } = scriptedSandbox(APPS);
  const ensure = vi.fn(async (): Promise<ToolchainResult> => ({ state: "installed", tools: ["jq"] }));
  deps.containers.toolchain = { ensure };
  await engine.ensureForRun(COPY);
  await engine.toolsForRun(RUN);
  await engine.start(THREAD);
  await settled();
  // Clearing the mock makes the last assertion count the calls after the revival alone.
  ensure.mockClear();
  news();
  // Marks the container as gone while the mode stays full, so reviving creates another and starts
  // the apps in the background.
  world.entry = { ...world.entry!, phase: "removed" };
  await engine.reviveForRun(THREAD, COPY);
  await settled();
  expect(news()).toEqual(expect.arrayContaining(["created container 2", "launched web"]));
  expect(ensure).toHaveBeenCalled();
});

test("a side question leaves the container of a working run alone, whatever ports are declared by then", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  await engine.ensureForRun(COPY);
  world.apps = APPS.replace("3000", "4000");
  news();
  // An aside passes false for mayReplace, so container 1 stays despite port 4000. The run after it
  // may replace the container and does.
  await engine.ensureForAside(COPY);
  expect(news()).toEqual(["found container 1"]);
  await engine.ensureForRun(COPY);
  expect(news()).toEqual(["created container 2"]);
});

test("stopping a run spares the person's terminals, and apps beside them", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  world.terminals = true;
  news();
  // With terminals open, resetProcesses ends the commands and returns before any restart, which
  // would take web down too. An explicit restartSandbox is not held back by them.
  await engine.resetProcesses(COPY.id);
  expect(news()).toEqual(["ended commands"]);
  expect(world.units.get("web")).toMatchObject({ alive: true });
  expect(await engine.restartSandbox(THREAD)).toEqual({ ok: true });
});

test.each(["workspace", "full"] as const)(
  "shells have their environments again after a run restarted its sandbox where no app ran, in mode %s",
  async (mode) => {
    const { deps, engine, world } = scriptedSandbox(APPS);
    const shellEnv = vi.fn(async () => ({ kept: [], failed: [] }));
    deps.containers.shellEnv = shellEnv;
    await engine.ensureForRun(COPY);
    // No app was alive, so in mode workspace the reset returns early, while full goes on to the
    // services. The shells must be written before that point to cover both.
    Object.assign(world, { busy: true, mode });
    expect(await engine.restartSandbox(THREAD)).toEqual({ ok: true });
    expect(shellEnv).toHaveBeenCalled();
  },
);
