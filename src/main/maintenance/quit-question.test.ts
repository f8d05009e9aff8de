/*
 * Plays quits against real `MaintenanceTasks` with a fake process: one with nothing under way, two
 * that are refused during a backup, and one that is agreed to and cuts the backup off.
 */
import { expect, test, vi } from "vitest";
import type { MaintenanceTask } from "#ipc/maintenance.ts";
import type { Child, Platform } from "#platform/types.ts";
import { MaintenanceTasks } from "./maintenance-tasks.ts";
import { QuitQuestion } from "./quit-question.ts";

/** A process that removes what was cut off at once, and goes on with anything else until it is killed. */
function maintenanceProcess(did: string[]): Child {
  const exits: ((code: number | null) => void)[] = [];
  const answers: ((message: unknown) => void)[] = [];
  return {
    pid: 1,
    post(message) {
      const { task } = message as MaintenanceTask;
      did.push(task);
      // An export gets no answer, so it stays under way until `kill`.
      if (task === "removeCutOffBackups") for (const answer of answers) answer({ ok: true, value: null });
    },
    // `splice(0)` empties the list while telling, so a second `kill` does not report the same exit
    // twice.
    kill: () => exits.splice(0).forEach((tell) => void tell(null)),
    onMessage: (listener) => void answers.push(listener),
    onExit: (listener) => void exits.push(listener),
  };
}

test("a quit in the middle of a backup asks first, and leaves nothing of it", async () => {
  const did: string[] = [];
  const tasks = new MaintenanceTasks(() => maintenanceProcess(did));
  const message = vi.fn<Platform["message"]>(async () => 0);
  // Anything logged fails the test.
  const question = new QuitQuestion({ tasks, message, log: expect.fail });
  expect([question.isNeeded, await question.mayEnd()]).toEqual([false, true]);
  expect(message).not.toHaveBeenCalled();

  const ended = vi.fn();
  const task = {
    task: "exportBackup",
    dataDir: "/data",
    destination: "/disk",
    appVersion: "1",
    isInUse: true,
  } as const;
  tasks.run(task).finally(ended);
  // Two quits at once share one dialog, and its answer 0 lets the backup go on.
  expect(await Promise.all([question.mayEnd(), question.mayEnd()])).toEqual([false, false]);
  expect(message).toHaveBeenCalledOnce();
  expect(tasks.underWay).toBe("exportBackup");

  // 1 stands for ending all the same.
  message.mockResolvedValueOnce(1);
  expect(await question.mayEnd()).toBe(true);
  expect(did).toEqual(["exportBackup", "removeCutOffBackups"]);
  // `ended` has no calls: an abandoned run neither resolves nor rejects, so its `finally` does not
  // run.
  expect([question.isNeeded, ended.mock.calls]).toEqual([false, []]);
});
