/*
 * Runs the reclaiming of a workspace with a real Maintenance between StorageActions and fakes for
 * the controller, the worker, the task and the dialogs. The tests follow one request through its
 * stages: refused, declined by the person, turned down by the controller, and failed during the
 * cleanup. Each stage is judged by what was said and by whether the task and the restart ran.
 */
import { expect, test, vi } from "vitest";
import type { StorageWorkspace } from "#ipc/storage.ts";
import type { Platform } from "#platform/types.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { Maintenance } from "../maintenance/maintenance.ts";
import type { RunTask } from "../maintenance/maintenance-tasks.ts";
import { StorageActions } from "./storage-actions.ts";

const ID = "7e0a5fa4-8b3c-4f0e-9d63-2f3a1c7e5b10";

const CHANGED = {
  status: "ok" as const,
  files: [],
  counts: { added: 1, modified: 0, deleted: 0, total: 1 },
  truncated: false,
  unverified: 0,
};

/**
 * The answer is the index of the button pressed: 1 reclaims, 0 cancels. The given workspace fields
 * replace those of a copy that can be reclaimed.
 */
function actions(workspace: Partial<StorageWorkspace> = {}, answer = 1) {
  const said: string[] = [];
  // Maintenance gets this same function, so its dialogs land in the list along with those of
  // StorageActions.
  const message = vi.fn<Platform["message"]>(async ({ message, detail }) => {
    said.push(`${message} ${detail}`);
    return answer;
  });
  const copy = { id: ID, threadId: ID, title: "Hats", projectName: "Shop", bytes: 3.5 * 1_024 ** 2, recoveryBytes: 0 };
  const workspaces = [{ ...copy, dockerBytes: 0, blocked: null, error: null, ...workspace }];
  const controller = {
    storageUsage: async () => ({ bytes: 0, dockerBytes: null, measuredAt: "", workspaces, earlier: [], warnings: [] }),
    maintenanceShutdown: vi.fn(async () => {}),
    "delivery.state": async () => ({ kind: "folder" }) as const,
    "workspace.changes": async () => CHANGED,
  };
  const worker = { isGivenUp: false, suspendRecovery: vi.fn(), resumeRecovery: vi.fn() };
  const restart = vi.fn();
  const maintenance = new Maintenance({
    controller,
    worker,
    flushStorage: async () => {},
    message,
    restart,
    log() {},
  });
  // With everything gone from Docker, the closing message has no remark about a later removal.
  const runTask = vi.fn(async () => ({ isGoneFromDocker: true }));
  const storage = new StorageActions({
    dataDir: "/data",
    controller,
    maintenance,
    platform: { message },
    runTask: runTask as RunTask,
  });
  return { controller, restart, runTask, said, storage, worker };
}

// The first row gives the copy another id, so the lookup by ID finds nothing.
test.each<[string, Partial<StorageWorkspace>, string]>([
  ["is unknown", { id: "x" }, "Workspace not found. Refresh storage usage."],
  ["is in use", { blocked: "Archive this thread." }, "Archive this thread."],
  ["can't be read", { error: "Symbolic links." }, "Symbolic links."],
])("a copy that %s is refused before anything is asked", async (_, workspace, refusal) => {
  const { restart, said, storage } = actions(workspace);
  await expect(storage.reclaim(ID)).rejects.toThrow(refusal);
  expect([said, restart.mock.calls]).toEqual([[], []]);
});

test("the person is told what goes, and nothing happens unless they agree", async () => {
  // The megabyte in Docker is what appears as (1.0 MB), and 3.5 MB is the copy's own bytes with no
  // recovery bytes added. The opening sentence follows from a delivery of kind "folder" with one
  // change.
  const { controller, said, storage } = actions({ dockerBytes: 1_024 ** 2 }, 0);
  expect(await storage.reclaim(ID)).toEqual({ cancelled: true });
  expect(said).toEqual([
    expect.stringMatching(
      /for “Hats”\? This thread has changes that were never applied to your folder\.\n\nThis removes approximately 3\.5 MB .*\(1\.0 MB\)/,
    ),
  ]);
  expect(controller.maintenanceShutdown).not.toHaveBeenCalled();
});

test("a controller that has work goes on, and the application with it", async () => {
  const { controller, restart, runTask, storage, worker } = actions();
  // The person has agreed by now. The refusal comes while the controller is asked to stop, so the
  // task must not have run and the worker's recovery must be resumed.
  controller.maintenanceShutdown.mockRejectedValue(new WorkerRequestError("Finish the runs.", "rejected"));
  await expect(storage.reclaim(ID)).rejects.toThrow("Finish the runs.");
  expect(worker.resumeRecovery).toHaveBeenCalledOnce();
  expect([runTask.mock.calls, restart.mock.calls]).toEqual([[], []]);
});

test("a cleanup that fails says so, and the application starts anew", async () => {
  const { restart, runTask, said, storage } = actions();
  runTask.mockRejectedValue(new Error("The disk is gone."));
  await expect(storage.reclaim(ID)).rejects.toThrow("The disk is gone.");
  // The last dialog is the one about the failure; the question came before it.
  expect(said.at(-1)).toMatch(/^Workspace cleanup could not finish\. The disk is gone\. Some workspace files may/);
  // The controller was already stopped, so the restart is due even though the cleanup failed.
  expect(restart).toHaveBeenCalledOnce();
});
