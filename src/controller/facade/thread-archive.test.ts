/*
 * Checks how archiving a thread stops its runs, above all a prompt that comes back to the queue
 * only after the working run has ended. Each test starts from the same busy thread and passes its
 * own `cancel` to `setThreadArchived`. The test plays the run side itself: `cancel` leaves a
 * running run alone, and `end` finishes it later.
 */
import { expect, test, vi } from "vitest";
import { addProject } from "#test/projects.ts";
import { task } from "#test/runs.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { CancelRun } from "./thread-archive.ts";

/** A thread whose run works and has taken a steering prompt that its model did not see yet. A third prompt waits. */
async function busyThread() {
  const controller = await temporaryController();
  const { runs, database } = controller;
  const project = await addProject(database, await temporaryFolder());
  const threadId = crypto.randomUUID();
  const start = { threadId, projectId: project.id, intent: { prompt: "Go" } };
  const working = (await controller.startThread(start)).firstRun.id;
  runs.transition(working, "running");
  const submit = async (prompt: string, queueIntent: "current_work" | "next_task") => {
    const submission = { runId: crypto.randomUUID(), threadId, intent: { prompt, queueIntent } };
    return (await controller.submitRun(submission)).run.id;
  };
  const steering = await submit("Left", "current_work");
  const queued = await submit("Next", "next_task");
  // Once claimed, the steering prompt belongs to the working run and no longer counts as live. It
  // returns when `end` restores it.
  expect(runs.claimCurrentWork(working, steering, false)).toBe(true);

  /** What the run side does when the engine of the working run has stopped. */
  const end = () => {
    runs.transition(working, "cancelled");
    runs.restoreUndeliveredPrompts(working);
  };
  const cancel = vi.fn<CancelRun>(async (runId) => {
    // A working run only hears of it and ends later.
    if (runs.get(runId).status === "queued") runs.transition(runId, "cancelled");
  });
  return { controller, runs, threadId, working, steering, queued, end, cancel };
}

test("an archived thread comes to rest, with the prompt that its stopped run gives back", async () => {
  const { controller, runs, threadId, working, steering, queued, end, cancel } = await busyThread();
  // A worker is left to the run that it works for.
  runs.insertWorker({ ...task, id: crypto.randomUUID(), parentRunId: working });
  expect(await controller.setThreadArchived(threadId, true, cancel)).toMatchObject({ archivedAt: expect.any(String) });
  // The working run comes first as the older one. The worker is passed over because its parent is
  // still running, and the steering prompt because it is not live.
  expect(cancel.mock.calls).toEqual([[working], [queued]]);

  end();
  // The archive lets other work go first before it looks again, so the prompt is still live at
  // this point and the next line has to poll.
  expect(runs.liveIds(threadId)).toEqual([steering]);
  await vi.waitFor(() => expect(runs.liveIds(threadId)).toEqual([]));
  expect(cancel).toHaveBeenLastCalledWith(steering);
});

test("a restored thread keeps what its stopped run gives back", async () => {
  const { controller, threadId, steering, end, cancel } = await busyThread();
  await controller.setThreadArchived(threadId, true, cancel);
  // Restoring drops the record of what is being stopped, so the later end of the run finds nothing
  // to do for this thread.
  await controller.setThreadArchived(threadId, false, cancel);
  end();
  await controller.close();
  expect(cancel).not.toHaveBeenCalledWith(steering);
});

test("a thread whose run cannot be stopped is not archived", async () => {
  const { controller, threadId, cancel } = await busyThread();
  const changed = vi.fn();
  controller.onThreadChanged(changed);
  cancel.mockRejectedValue(new Error("Stuck."));
  await expect(controller.setThreadArchived(threadId, true, cancel)).rejects.toThrow("Stuck.");
  // The two live runs are the working and the queued one. The first failure ends the loop, so
  // neither was cancelled and the thread is restored.
  expect(controller.threads.row(threadId)).toMatchObject({ archivedAt: null, liveRunCount: 2 });
  // The notice comes from the path that undoes the archiving. The error then leaves `setArchived`
  // before its own notice.
  expect(changed).toHaveBeenCalledExactlyOnceWith(threadId);
});
