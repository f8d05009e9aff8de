/*
 * Runs one thread's sandbox against a real Docker engine, from a project that was never prepared
 * through start, sleep, wake, restart and a second setup. sandboxOf builds the project and the
 * runtime and hands back small helpers that look up the thread's state or run a command in its
 * container. The steps share one container and one setups.txt, so their order matters: later
 * counts and files rest on what earlier steps left behind.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { EnvironmentStatus } from "#ipc/environment.ts";
import { environmentStatusSchema } from "#ipc/environment.ts";
import { testDocker } from "#test/docker.ts";
import { eventually } from "#test/eventually.ts";
import { describeWith } from "#test/machine.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ContainerRuntime } from "./container-runtime.ts";

/**
 * The reply joins both variables, so the answer "hello 3000" proves that the declared env and the
 * port reached the server's process.
 */
const SERVER = `
require("node:http").createServer((request, response) => response.end(process.env.GREETING + " " + process.env.PORT))
  .listen(process.env.PORT);
`;
/**
 * Each kind of app is here once: web keeps running, crashing prints a line and exits with 3, and
 * tasks has a setup but no startup, so it is reported as idle. Every setup appends a line to
 * setups.txt, whose length therefore tells how many setups have run.
 */
const APPS = `
setup: ["echo repository >> setups.txt"]
services:
  cache: { image: "test/redis:7", ports: ["6379"] }
apps:
  web:
    port: 3000
    env: { GREETING: hello }
    setup: ["echo web >> setups.txt"]
    startup: ["node server.js"]
  crashing: { startup: ["echo 'No such table.'; exit 3"] }
  tasks: { setup: ["echo tasks >> setups.txt"] }
`;

type Ready = Extract<EnvironmentStatus, { state: "ready" }>;

/** A thread's copy of a project with these files, and the engine that runs it. */
async function sandboxOf(files: Record<string, string>) {
  const controller = await temporaryController();
  const { database, threads } = controller;
  const { docker } = testDocker(database.runtimeInstallationId);
  const folder = join(await temporaryFolder(), "shop");
  await mkdir(folder);
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  const { id: projectId } = await addProject(database, folder);
  const threadId = randomUUID();
  threads.start({ threadId, projectId, intent: { prompt: "Go" }, place: "sandbox" });
  // A run that is preparing or running counts as work for the engine's activity checks. With its
  // run done, the thread is not at work when the test puts its sandbox to sleep.
  database.sqlite.exec("UPDATE runs SET status = 'done'");
  const log = vi.fn();
  const open = () =>
    new ContainerRuntime({
      controller,
      env: process.env,
      engineBundle: () => ({ state: "ready", message: "" }),
      changed() {},
      terminalsClosed() {},
      log,
    });
  const runtime = open();
  onTestFinished(() => runtime.sandboxes.close());
  // The cast only spares the callers a check of the state: the schema accepts other states as
  // well, and the first read of the test gets "not-prepared".
  const read = async ({ sandboxes } = runtime) => {
    const status = environmentStatusSchema.parse(await sandboxes.read(threadId));
    return status as Ready;
  };
  const standing = async () => Object.fromEntries((await read()).apps.map(({ name, status }) => [name, status]));
  // There is a workspace only once the thread has been prepared, so this and the container's name
  // are looked up at each call and must not be used before the first start.
  const copy = () => controller.workspaces.forThread(threadId)!;
  const container = () => runtime.containers.receipt(copy().id)!.receipt.name;
  const inside = (command: string) => docker("exec", container(), "bash", "-lc", command);
  return {
    controller,
    docker,
    folder,
    log,
    open,
    runtime,
    sandboxes: runtime.sandboxes,
    threadId,
    read,
    standing,
    copy,
    container,
    inside,
  };
}

describeWith("a Docker engine", "a thread's sandbox", () => {
  test("starts its services and apps on request, sleeps, and wakes with them", async () => {
    const { container, controller, docker, inside, log, read, runtime, sandboxes, standing, threadId } =
      await sandboxOf({
        "server.js": SERVER,
        "apps.yml": APPS,
      });
    expect(await read()).toMatchObject({ state: "not-prepared" });
    // Before the first start there is nothing to wake, so a mere request starts nothing. The
    // explicit start below does the preparing.
    expect(sandboxes.requestStart(threadId)).toBe("none");

    const started = environmentStatusSchema.parse(await sandboxes.start(threadId)) as Ready;
    expect(started).toMatchObject({ state: "ready", workspaceContainer: "running", runtime: "full", idle: ["tasks"] });
    // Polled, because the apps reach their final status in their own time. The exact match also
    // shows that tasks, which has no startup, is not listed among the apps.
    await eventually(standing).toEqual({ web: "up", crashing: "error" });
    const { apps, services } = await read();
    expect(services).toMatchObject([{ name: "cache", status: "up", host: "localhost:6379" }]);
    // Fetched from the host through the app's hostUrl, while 3000 in the answer is the port that
    // the process sees inside the container.
    expect(await (await fetch(apps[0]!.hostUrl!)).text()).toBe("hello 3000");
    // Sorted, since the order in which the setups ran is not what counts here. Three lines mean
    // that each ran exactly once.
    expect(inside("sort setups.txt").split("\n")).toEqual(["repository", "tasks", "web"]);
    expect(inside("cd /workspace && tarn-run web env | grep GREETING")).toBe("GREETING=hello");
    const crash = await sandboxes.logs(threadId, { kind: "app", name: "crashing" });
    expect(crash.content).toContain("No such table.");
    expect((await sandboxes.logs(threadId, { kind: "setup", name: "web" })).content).toMatch(/@@TWK_SETUP_END \d+ 0/);
    // Names are held against the declared apps, so one that looks like a path is refused instead
    // of being looked up.
    await expect(sandboxes.logs(threadId, { kind: "app", name: "../web" })).rejects.toThrow("not declared");

    // Stopping or starting by name touches this app alone: crashing keeps its error.
    await sandboxes.stop(threadId, "web");
    expect(await standing()).toEqual({ web: "stopped", crashing: "error" });
    await sandboxes.start(threadId, "web");
    await eventually(standing).toMatchObject({ web: "up" });

    // The file lies in /tmp, outside the workspace folder, so finding it after the wake shows that
    // the container's own file system outlived the sleep. The "|| true" keeps the exec from
    // failing where redis-cli does.
    docker("exec", container(), "sh", "-c", "echo kept > /tmp/kept; echo saved | redis-cli -x set key || true");
    expect(await sandboxes.sleepSandbox(threadId, "idle")).toBe(true);
    expect(await read()).toMatchObject({ workspaceContainer: "stopped", asleep: { reason: "idle" } });
    expect(sandboxes.summary(threadId)).toMatchObject({ workspaceContainer: "stopped", asleep: true });
    // Without -a, docker ps lists running containers only, so empty output means that nothing with
    // this workspace's label still runs.
    expect(
      docker("ps", "-q", "--filter", `label=com.tarn.local.workspace=${controller.workspaces.forThread(threadId)!.id}`),
    ).toBe("");

    expect(sandboxes.requestStart(threadId)).toBe("starting");
    // Asking again while the start is under way gets the same answer and is no error.
    expect(sandboxes.requestStart(threadId)).toBe("starting");
    // What had crashed before the sleep stays as it was: it did not end with its container.
    await eventually(standing).toEqual({ web: "up", crashing: "error" });
    expect((await read()).services).toMatchObject([{ name: "cache", status: "up" }]);
    expect(inside("cat /tmp/kept")).toBe("kept");
    // Still three lines: waking starts the apps again but does not repeat their setups.
    expect(inside("sort setups.txt").split("\n")).toEqual(["repository", "tasks", "web"]);

    expect(await sandboxes.restartSandbox(threadId)).toEqual({ ok: true });
    await eventually(standing).toMatchObject({ web: "up" });
    await runtime.sandboxes.rerunSetup(threadId);
    // Three lines from the first start and three from this second round make 6.
    await eventually(() => inside("sort setups.txt").split("\n").length).toBe(6);
    expect(log.mock.calls.flat().filter((line) => /Could not/.test(line))).toEqual([]);
  });
});
