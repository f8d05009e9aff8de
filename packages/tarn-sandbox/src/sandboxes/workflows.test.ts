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

test("what the person stops meanwhile does not start in the background either", async () => {
  const { comeUp, engine, news } = slow();
  await engine.requestStart(THREAD);
  await settled();
  await engine.stop(THREAD, "web");
  comeUp();
  await settled();
  expect(news().filter((what) => what.startsWith("launched"))).toEqual(["launched docs"]);
});
