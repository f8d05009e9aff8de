/*
 * Tests the project list of the threads service and the contextual ask service, both over a
 * scripted bridge. The first test walks one service through its states in order, from loading to
 * ready to unavailable, so its steps depend on each other.
 */
import { expect, test } from "vitest";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createContextualAskService } from "./contextual-ask.ts";
import { createThreadsService } from "./threads-service.ts";

const id = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const resolveSelection = async () => ({ kind: "model", engineId: "codex:one" }) as const;

test("projects are loaded when someone asks, and a failure keeps those that were known", async () => {
  const project = { id, name: "App", slug: "app", path: "/code/app", kind: "git", remoteHost: null } as const;
  // One success, then one failure, used up in this order.
  const replies = [() => [{ ...project, isDefault: true }], () => fail("failed", "Stopped.")];
  const bridge = scriptedBridge({ "projects.list": () => replies.shift()!() });
  const { projects } = createThreadsService({ bridge, resolveSelection });
  expect([bridge.calls, projects.availability.value.state]).toEqual([[], "loading"]);

  // The two calls must share one load: a second request would take the failing reply, and the
  // state below would not be "ready".
  await Promise.all([projects.refresh(), projects.refresh()]);
  const known = [{ id, label: "App", detail: "/code/app", isDefault: true }];
  expect([projects.options.value, projects.availability.value]).toEqual([known, { state: "ready" }]);

  // A caller that left tells nothing of the projects.
  await projects.refresh({ signal: AbortSignal.abort() });
  expect(projects.availability.value.state).toBe("ready");
  await projects.refresh();
  expect(projects.availability.value).toEqual({ state: "unavailable", reason: "error", message: "Stopped." });
  // The failure changes the state but not the list from the first load.
  expect(projects.options.value).toEqual(known);
});

test("a side question is a run of its own, with a model that was resolved for it", async () => {
  // Echoes the run id it was sent, so the id in the result is the one that the request carried.
  const bridge = scriptedBridge({ "runs.contextualAsk": ({ runId }) => ({ runId, status: "preparing" }) });
  const question = { threadId: id, prompt: "Why?", modelSelection: { kind: "auto" }, attachments: [] } as const;
  const { runId, status } = await createContextualAskService(bridge, { resolveSelection }).ask(question);
  // Stays "queued" although the bridge answered "preparing": the status is not taken from the
  // reply.
  expect(status).toBe("queued");
  const sent = { threadId: id, runId, prompt: "Why?", engineId: "codex:one" };
  // The empty attachments are left out of the request, and the model selection has become a plain
  // engineId.
  expect(bridge.requests("runs.contextualAsk")).toStrictEqual([sent]);

  const unresolved = createContextualAskService(bridge, { resolveSelection: async () => null });
  await expect(unresolved.ask(question)).rejects.toThrow("No AI model is ready");
});
