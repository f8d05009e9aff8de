/*
 * Checks when a thread may be made ahead of its first prompt, with the prebuilt environments
 * replaced by mocks. Each test builds its own controller and project, calls `create`, and looks at
 * the reply, at the threads that exist and at what was started or logged.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { SandboxStarter } from "#ipc/threads.ts";
import { SandboxRefused } from "#sandbox/sandboxes/sandbox-refused.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { BackgroundWork } from "../../base/background-work.ts";
import type { PrebuiltEnvironments } from "./starters.ts";
import { Starters } from "./starters.ts";

async function withStarters(environments: PrebuiltEnvironments | null) {
  const controller = await temporaryController();
  const { id: projectId } = await addProject(controller.database, await temporaryFolder());
  const log = vi.fn();
  const changed = vi.fn();
  // One log serves both the starters and their background work, so a single empty list of calls
  // shows that neither reported an error.
  const starters = new Starters({ controller, environments, background: new BackgroundWork(log), changed, log });
  const request: SandboxStarter = {
    threadId: randomUUID(),
    projectId,
    baseBranch: null,
    modelSelection: { kind: "auto" },
    modeSetting: "auto",
  };
  return { controller, starters, request, changed, log };
}

test("a thread is made ahead when its environment is ready, and started once", async () => {
  const isReady = vi.fn(async () => true);
  // The start is refused on purpose: a project without apps must still count as a success, with
  // `changed` called and nothing logged.
  const start = vi.fn(async () => Promise.reject(new SandboxRefused("It has no apps.")));
  const { starters, request, changed, log } = await withStarters({ isReady, start });
  expect(await starters.create(request)).toEqual({ threadId: request.threadId, replay: false });
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(request.threadId));
  // Readiness is now denied, yet the second call succeeds, because a thread that already exists
  // skips that check. It is a replay, so `start` keeps its single call.
  isReady.mockResolvedValue(false);
  expect(await starters.create(request)).toEqual({ threadId: request.threadId, replay: true });
  expect([start.mock.calls, log.mock.calls]).toEqual([[[request.threadId]], []]);
});

// Null environments and a failing readiness check both come out as not ready, the second by way of
// the catch in `ready`. The refusal comes before the thread is created, so the list stays empty.
test.each([
  ["none is built", null],
  ["nobody knows", { isReady: () => Promise.reject(new Error("Docker is gone.")), start: async () => {} }],
])("no thread is made ahead where %s", async (_, environments) => {
  const { controller, starters, request } = await withStarters(environments);
  expect(await starters.ready(request)).toEqual({ ready: false });
  await expect(starters.create(request)).rejects.toThrow("not ready for the selected base yet");
  expect(controller.threads.list()).toEqual([]);
});
