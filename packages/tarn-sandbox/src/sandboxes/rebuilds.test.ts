/*
 * Runs rebuilds against a scripted sandbox, and checks when one is refused, joined, failed or
 * completed, and what happens to the container in each case.
 */
import { expect, test, vi } from "vitest";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";

const APPS = "tools: [jq]\nsetup: [install]\napps: {web: {startup: serve}, docs: {setup: [build]}}";

test("a rebuild ends no program that the person runs in a terminal", async () => {
  const { deps, engine, news } = scriptedSandbox(APPS);
  deps.activity.terminalsAtWork = async () => true;
  await engine.start(THREAD);
  // Reading the news here discards the events of the start, so the later check sees only what the
  // rebuild did.
  news();
  engine.rebuildSandbox(THREAD);
  await vi.waitFor(() => expect(engine.rebuildStatus(THREAD)?.state).toBe("failed"));
  expect(engine.rebuildStatus(THREAD)?.error).toContain("runs a program in a terminal");
  // No event means that the refusal came before the container was touched.
  expect(news()).toEqual([]);
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready" });
});

test("a rebuild that is asked for twice happens once, and keeps the container when its tools can't be built", async () => {
  // The test holds this promise open, which keeps the rebuild at its toolchain step while the
  // active state is examined.
  const { promise: isBuilt, resolve: build } = Promise.withResolvers<boolean>();
  const prepare = vi.fn(() => isBuilt);
  const images = { prepare, forkTier: async () => ({ tier: "base" as const, image: "base" }) };
  const { deps, engine, news, world } = scriptedSandbox(APPS, { tiers: { images } });
  await engine.start(THREAD);
  const { launch } = deps.containers.apps;
  // Makes the restart fail at its launch, so the rebuild begins from a sandbox whose last start
  // went wrong. The real launch is put back before that.
  deps.containers.apps.launch = () => Promise.reject(new Error("No supervisor."));
  await expect(engine.restart(THREAD)).rejects.toThrow("No supervisor.");
  deps.containers.apps.launch = launch;
  world.archived = true;
  news();

  const { operationId } = engine.rebuildSandbox(THREAD);
  // The second request gets the id of the first instead of an operation of its own.
  expect(engine.rebuildSandbox(THREAD)).toEqual({ operationId });
  // The world is marked as archived, yet the sweep returns nothing while the rebuild is active.
  expect(await engine.sweep()).toEqual([]);
  const progress = "Waiting for the saved toolchain to build";
  expect(engine.rebuildStatus(THREAD)).toEqual({ operationId, state: "active", progress, error: null });
  build(false);
  await vi.waitFor(() => expect(engine.rebuildStatus(THREAD)?.state).toBe("failed"));
  const error = "The toolchain build did not finish; the current workspace container was kept.";
  expect(engine.rebuildStatus(THREAD, operationId)).toEqual({ operationId, state: "failed", progress, error });
  // An id is only found under the sandbox that it belongs to.
  expect(engine.rebuildStatus("another", operationId)).toBeNull();
  expect(news()).toEqual([]);

  prepare.mockResolvedValue(true);
  // A failed operation is no longer active, so this request begins a new one.
  expect(engine.rebuildSandbox(THREAD).operationId).not.toBe(operationId);
  await vi.waitFor(() => expect(engine.rebuildStatus(THREAD)?.state).toBe("completed"));
  expect(news()).toEqual(["removed container", "created container 2", "launched web", "launched docs"]);
  // One call for the failed rebuild and one for the completed one; the joined request added none.
  expect(prepare).toHaveBeenCalledTimes(2);
  expect(await engine.read(THREAD)).toMatchObject({ state: "ready", apps: [{ status: "up" }] });
});
