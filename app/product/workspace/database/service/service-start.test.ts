/*
 * Plays a start of the services from the request to its outcome, with a scripted bridge below the
 * real database service and fake timers in place of the waits. The helper `start` replaces the
 * list of connections by a counter that turns the selected one ready at a chosen look, and returns
 * what was asked, the error and how often `onReady` ran.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, shallowRef } from "vue";
import type { DbConnectionSummary } from "#shared/db-browser/types.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createDatabaseBrowserService } from "./database-browser-service.ts";
import { useServiceStart } from "./service-start.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const stopped: DbConnectionSummary = {
  id: "service:db",
  ref: { source: "service", name: "db" },
  kind: "postgres",
  label: "db",
  detail: "",
  envVar: null,
  status: "stopped",
};
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Starts the services, and has the database answer at this look at the list, or never. */
async function start(answer: ScriptedAnswers["environment.activate"], readyAt = Number.POSITIVE_INFINITY) {
  const bridge = scriptedBridge({ "environment.activate": answer! });
  const selectedConnection = shallowRef(stopped);
  const onReady = vi.fn();
  let looks = 0;
  const scope = effectScope();
  const { startError, startServices } = scope.run(() =>
    useServiceStart({
      threadId: THREAD,
      service: createDatabaseBrowserService(bridge),
      selectedConnection,
      async reloadConnections() {
        // With `readyAt` 3, the first two looks leave the connection stopped and the third makes
        // it ready. Infinity is never reached, so the time limit has to end the wait.
        if (++looks === readyAt) selectedConnection.value = { ...stopped, status: "ready" };
      },
      onReady,
    }),
  )!;
  void startServices();
  // The second call comes while the first is running and must do nothing, which the single entry
  // in `asked` proves.
  void startServices();
  // Each look that finds no ready database sets a new timer, so this returns only once success, a
  // failure or the time limit has stopped the polling.
  await vi.runAllTimersAsync();
  scope.stop();
  const asked = bridge.calls.map(({ operation, request }) => [operation, request]);
  return { asked, error: startError.value, ready: onReady.mock.calls.length, looks };
}

test("the services are started without the apps, and the database is shown once it answers", async () => {
  expect(await start(() => ({ state: "starting" }), 3)).toEqual({
    asked: [["environment.activate", { threadId: THREAD, services: true }]],
    error: null,
    ready: 1,
    looks: 3,
  });
});

// Three ways to fail: nothing to start, a request that is rejected with its own message, and a
// start that is accepted but never makes the database ready.
test.each<[ScriptedAnswers["environment.activate"], string]>([
  [() => ({ state: "none" }), "Services could not be started. Rerun setup from the Environment tab."],
  [() => fail("failed", "Docker is off."), "Docker is off."],
  [() => ({ state: "ready" }), "The service did not come up in time. Check the Environment tab for its logs."],
])("a start that leads to no database says why (%#)", async (answer, error) => {
  expect(await start(answer)).toMatchObject({ error, ready: 0 });
});
