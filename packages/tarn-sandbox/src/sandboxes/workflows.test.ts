import { expect, test } from "vitest";
import { scriptedSandbox, settled, THREAD } from "#test/scripted-sandbox.ts";

const APPS = `
services: {db: {image: postgres}}
apps: {web: {startup: serve}, docs: {startup: serve, needs: []}}`;
const COPY = { id: "copy", hostPath: "/copy" };

/** A sandbox whose database takes its time to come up. */
function slow() {
  const sandbox = scriptedSandbox(APPS);
  const { promise, resolve } = Promise.withResolvers<void>();
  sandbox.deps.containers.services!.waitReady = () => promise;
  return { ...sandbox, comeUp: resolve };
}

test("a service that comes up slowly holds up neither a terminal nor the person who stops an app", async () => {
  const { comeUp, engine, news } = slow();
  const starting = engine.start(THREAD);
  await engine.ensureForTerminal(COPY);
  await engine.stop(THREAD, "web");
  expect(await engine.sleepSandbox(THREAD, "idle")).toBe(false);
  expect(news()).toEqual(expect.arrayContaining(["launched docs", "stopped web"]));
  comeUp();
  await starting;
  expect(news()).toEqual([]);
});

type Engine = ReturnType<typeof slow>["engine"];

test.each<[string, (engine: Engine) => unknown]>([
  ["the start in the background", (engine) => engine.requestStart(THREAD)],
  ["a restart", (engine) => engine.restart(THREAD)],
  ["a set-up that runs again", (engine) => engine.rerunSetup(THREAD)],
  ["a rebuild", (engine) => engine.rebuildSandbox(THREAD)],
])("what the person stops during %s stays stopped", async (_, begin) => {
  const { comeUp, engine, news } = slow();
  const begun = begin(engine);
  await settled();
  await engine.stop(THREAD, "web");
  comeUp();
  await begun;
  await settled();
  expect(news().filter((what) => what.startsWith("launched"))).toEqual(["launched docs"]);
});

test("neither a set-up that hangs nor an image that is fetched keeps the next prompt waiting", async () => {
  const { deps, engine, news } = scriptedSandbox(APPS.replace("{startup: serve}", "{startup: serve, setup: [build]}"));
  await engine.start(THREAD);
  news();
  const { promise, resolve } = Promise.withResolvers<void>();
  deps.containers.apps.runSetup = () => promise.then(() => 0);
  const settingUp = engine.setupTarget(THREAD, { app: "web" });
  await engine.ensureForRun(COPY);
  const { ensure } = deps.containers.services!;
  deps.containers.services!.ensure = async (...given) => {
    given[3]?.onFetch?.();
    await promise;
    return ensure(...given);
  };
  const starting = engine.restart(THREAD);
  await engine.ensureForRun(COPY);
  expect(news()).toEqual(["found container 1", "found container 1", "stopped web,docs", "found container 1"]);
  resolve();
  expect(await settingUp).toEqual({ ok: true });
  await starting;
});
