/*
 * Runs the engine against a scripted sandbox and checks what setups, starts, stops and service
 * requests do, in which order, and with what words they are refused. Each test builds its own
 * sandbox, so nothing carries over between them. `news()` hands back what happened since it was
 * last asked, which is why some calls serve only to empty it. Where the order of events matters,
 * the whole list is compared.
 */
import { expect, test, vi } from "vitest";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";
import type { SetupTarget } from "./app-control.ts";

/**
 * Each entry stands for one case: `plain` has no setup of its own, the condition of `gone` is not
 * met, `docs` has nothing to start, and `odd` names an image that cannot be used.
 */
const APPS = `
setup: [install]
services: {cache: {image: redis}, odd: {image: "no image"}}
apps:
  web: {startup: serve, setup: [build]}
  plain: {startup: serve}
  gone: {startup: serve, setup: [build], when: {exists: missing}}
  docs: {}`;

test("one setup runs, the repository's first, or it is told why not", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  // A success gives the list of events and a refusal gives its text, so one helper serves both
  // kinds of expectation.
  const setUp = async (target: SetupTarget) => {
    const outcome = await engine.setupTarget(THREAD, target);
    return outcome.ok ? news() : outcome.error;
  };
  expect(await setUp({ app: "web" })).toBe("workspace container is not running");
  await engine.start(THREAD, "plain");
  // Drops the events of the start, so that the next list holds setups alone.
  news();
  // An empty `repo` means the workspace root. With both named, the repository's setup comes before
  // the app's.
  expect(await setUp({ repo: "", app: "web" })).toEqual(["set up .repo-setup", "set up web"]);
  expect(await setUp({ app: "web" })).toEqual(["set up web"]);
  // `plain` has nothing to set up itself, so only its repository's step runs. Without
  // `includeRepo` nothing is left, and the next call is refused.
  expect(await setUp({ app: "plain", includeRepo: true })).toEqual(["set up .repo-setup"]);
  expect(await setUp({ app: "plain" })).toBe("no setup commands are defined for this target");
  expect(await setUp({ app: "docs" })).toBe("unknown app: docs");
  expect(await setUp({ app: "gone" })).toBe("app is not available in this workspace: gone");
  const oneRepository = 'This sandbox has one repository, at the workspace root: use repo "." (not api).';
  expect(await setUp({ repo: "api" })).toBe(oneRepository);

  world.exitCode = 2;
  expect(await setUp({ app: "web" })).toBe("web's setup failed (exit 2)");
  // The two marker lines are left out of the message, and the rest is joined with bars.
  world.logs = { "setup .repo-setup": "@@TWK_CMD 1 install\nresolving\nno such package\n@@TWK_END 2 2 1" };
  expect(await setUp({ repo: "." })).toBe("repo setup failed (exit 2): resolving | no such package");
  world.apps = null;
  expect(await setUp({ app: "web" })).toBe("This project has no apps.yml, so there is no setup to run.");
});

test("only what is declared and runs here can be steered", async () => {
  const { engine, news, world } = scriptedSandbox(APPS);
  world.workspace = null;
  await expect(engine.controlService(THREAD, "cache", "stop")).rejects.toThrow("has no workspace yet");
  await expect(engine.start(THREAD, "docs")).rejects.toThrow("docs has no startup command in apps.yml");
  // The refused start came after the workspace was prepared, so there is one to read now.
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready" });
  await expect(engine.stop(THREAD, "api")).rejects.toThrow("apps.yml declares no app named api.");
  await expect(engine.controlService(THREAD, "web", "start")).rejects.toThrow("declares no service named web.");
  await expect(engine.controlService(THREAD, "odd", "start")).rejects.toThrow("odd is not run here: Its image is not");
  // Every refusal above came before a container was created.
  expect(news()).toEqual([]);

  await engine.controlService(THREAD, "cache", "start");
  expect(news()).toEqual(["created container 1", "started all services: cache"]);
  expect(world.mode).toBe("full");
});

test("setups that run again come before everything starts anew", async () => {
  const { engine, news } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  expect(news()).toEqual([
    "created container 1",
    "started with-sandbox services: cache",
    "launched web",
    "launched plain",
  ]);
  await engine.rerunSetup(THREAD);
  expect(news()).toEqual([
    "found container 1",
    "stopped web,plain,gone,.repo-setup",
    "cleared setup of web,plain,gone,.repo-setup",
    "launched web",
    "launched plain",
  ]);
});

test.each(["setups run again", "the sandbox is rebuilt"])(
  "new tools and runners come when %s, though nothing is to be launched",
  async (when) => {
    const { deps, engine } = scriptedSandbox("tools: [jq]");
    const ensure = vi.fn(async () => ({ state: "installed" as const, tools: ["jq"] }));
    const shellEnv = vi.fn(async () => ({ kept: [], failed: [] }));
    Object.assign(deps.containers, { shellEnv, toolchain: { ensure } });
    if (when === "setups run again") await engine.rerunSetup(THREAD);
    else {
      engine.rebuildSandbox(THREAD);
      // The rebuild goes on after its call returns, so its status is polled until it is done.
      await vi.waitFor(() => expect(engine.rebuildStatus(THREAD)?.state).toBe("completed"));
    }
    const container = expect.objectContaining({ container: "container" });
    // Exactly once: the tools must not be installed a second time by the launch that follows.
    expect(ensure).toHaveBeenCalledExactlyOnceWith(container, ["jq"], expect.anything());
    expect(shellEnv).toHaveBeenCalled();
  },
);

test("apps that are stopped amid their setup leave dotenv files with their secrets", async () => {
  const { deps, engine } = scriptedSandbox(APPS);
  await engine.start(THREAD);
  const shellEnv = vi.fn(async () => ({ kept: [], failed: [] }));
  // Replaced only after the start, so that the calls counted are those of the stop.
  deps.containers.shellEnv = shellEnv;
  await engine.stop(THREAD);
  expect(shellEnv).toHaveBeenCalled();
});
