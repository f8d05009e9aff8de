import { expect, test, vi } from "vitest";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";
import { DockerUnavailable } from "../adapters/docker/docker-program.ts";

/**
 * `web` has a port, a command and a setup step, while `idle` has none of them. So a summary lists
 * `web` alone, and `idle` serves below as an app without logs.
 */
const APPS = `
setup: [install]
services: {cache: {image: redis}}
apps: {web: {port: 3000, startup: serve, setup: [build]}, idle: {}}`;

test("a read that ends after a stop tells nobody that the app still runs", async () => {
  // Counts the requests to serve a preview, which show whether a read still registers the app.
  const ensure = vi.fn(async () => 43_685);
  const server = {
    ensure,
    release: async () => {},
    usedAt: () => null,
    keys: () => [],
    port: null,
    notice: null,
    close: async () => {},
  };
  const { engine, world } = scriptedSandbox(APPS, { previews: { server, projectSlug: () => "shop" } });
  await engine.start(THREAD);
  // The app's answer is held open, so that the read below is still under way when the stop comes.
  const { promise: answer, resolve } = Promise.withResolvers<number>();
  world.answers = () => answer;
  const read = engine.read(THREAD);
  await vi.waitFor(() => expect(engine.summary(THREAD).apps).toEqual([{ name: "web", status: "up" }]));
  await engine.stop(THREAD, "web");
  // Calls made before the stop are allowed, so only those of the late read are left to count.
  ensure.mockClear();
  resolve(200);
  await read;
  expect(ensure).not.toHaveBeenCalled();
  // The late read saw the app answer with 200, yet the summary keeps what the stop brought about.
  expect(engine.summary(THREAD).apps).toEqual([{ name: "web", status: "stopped" }]);
});

test("a failed start is told until the next one, and one for want of Docker until Docker answers", async () => {
  const { engine, world } = scriptedSandbox(APPS);
  const isReady = { state: "ready", workspaceContainer: "none" };
  const message = "Docker is not running. Start Docker, then check again.";
  world.docker = new DockerUnavailable(message);
  await expect(engine.start(THREAD)).rejects.toThrow(message);
  expect(await engine.read(THREAD)).toEqual({ state: "unavailable", path: "apps.yml", message });
  // Docker answers again, and that alone ends the failure: no new start lies between the two
  // reads.
  world.docker = null;
  expect(await engine.read(THREAD)).toMatchObject(isReady);

  world.docker = new Error("No space left on device.");
  await expect(engine.start(THREAD)).rejects.toThrow("No space");
  world.docker = null;
  // Docker works here too, but the failure had another cause and therefore stays.
  expect(await engine.read(THREAD)).toMatchObject({ message: "No space left on device." });
  // Asking afresh passes over the kept failure and shows the stopped app behind it.
  expect(await engine.read(THREAD, { afresh: true })).toMatchObject({ state: "ready", apps: [{ status: "stopped" }] });
  await engine.start(THREAD);
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready", workspaceContainer: "running" });

  // What is wrong with the apps file is over once that is repaired.
  world.apps = "apps: [";
  await expect(engine.start(THREAD)).rejects.toThrow("apps.yml cannot be used");
  expect(await engine.read(THREAD)).toMatchObject({ state: "invalid" });
  // The container was made while the file said 3000, so a plan that asks for 4000 has a port it
  // lacks.
  world.apps = APPS.replace("3000", "4000");
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready", portsPending: true });

  // Without a file the status is bare: neither the failed start nor a message is left in it.
  world.apps = null;
  await expect(engine.start(THREAD)).rejects.toThrow("no apps.yml");
  expect(await engine.read(THREAD)).toEqual({ state: "none" });
});

test("a preview server that does not serve is told of until it does", async () => {
  const ensure = vi.fn<() => Promise<number>>().mockRejectedValue(new Error("Caddy stopped."));
  const server = { ensure, release: async () => {}, usedAt: () => null, keys: () => [], port: null, notice: null };
  const previews = { server: { ...server, close: async () => {} }, projectSlug: () => "shop" };
  const { engine } = scriptedSandbox(APPS, { previews });
  await engine.start(THREAD);
  expect(await engine.read(THREAD)).toMatchObject({
    previewNotice: expect.stringMatching(/does not run.*Caddy stopped\./),
  });
  ensure.mockResolvedValue(43_685);
  await engine.read(THREAD);
  expect(await engine.read(THREAD)).not.toHaveProperty("previewNotice");
});

test("how an app crashed is still told when its sandbox sleeps", async () => {
  const { deps, engine, unitOf, world } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  // The unit has ended with exit code 3, which has to outlive the container that ran it.
  const crashed = { ...unitOf("web"), alive: false, exitCodes: [3] };
  world.units.set("web", crashed);
  const ended = vi.fn(async () => new Map([["web", crashed]]));
  deps.containers.sleeping = { ended, log: async (_, name, kind) => `${kind} log of ${name}` };
  await engine.sleepSandbox(THREAD, "idle");
  // Two reads with a single call of `ended` show that the second is answered from memory.
  for (const _ of ["first", "again"])
    expect(await engine.read(THREAD)).toMatchObject({ apps: [{ status: "error", exitCode: 3 }] });
  expect(ended).toHaveBeenCalledOnce();
  expect(await engine.logs(THREAD, { kind: "app", name: "web" })).toEqual({ content: "app log of web" });
});

test("only declared logs can be read", async () => {
  const { engine, world } = scriptedSandbox(APPS);
  await expect(engine.logs(THREAD, { kind: "app", name: "web" })).rejects.toThrow("Start an app to read its logs.");
  await engine.start(THREAD);
  // There is no entry for the repo setup by itself, so its text can only come out of the combined
  // log of `web`.
  world.logs = {
    "app web": "=== Tarnwick: repo setup ===\nadded 3 packages\n=== Tarnwick: setup for web ===\nbuilt",
    "setup web": "built",
  };
  const read = (kind: "app" | "service" | "setup", name: string) =>
    engine.logs(THREAD, { kind, name }).then(
      ({ content }) => content,
      (error: Error) => error.message,
    );
  const undeclared = "That log is not declared in this sandbox’s environment config.";
  expect(await read("setup", "web")).toBe("built");
  expect(await read("setup", ".repo-setup")).toContain("added 3 packages");
  // A declared service that has written nothing gives empty text, not a refusal.
  expect(await read("service", "cache")).toBe("");
  // Each pair fails for its own reason, such as an app that has no command, a name shaped like a
  // path, a service name that belongs to an app, or a repo setup for an app that is not in the
  // file.
  for (const [kind, name] of [
    ["app", "idle"],
    ["app", "../web"],
    ["app", ".repo-setup"],
    ["service", "web"],
    ["setup", "idle"],
    ["setup", ".repo-setup@api"],
  ] as const)
    expect(await read(kind, name)).toBe(undeclared);
});
