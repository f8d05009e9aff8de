/*
 * Runs a whole controller with the scripted engine and checks when the person hears that a thread
 * has finished. The run asks a question, and a wakeup is set while it still works, so the run's
 * end is not yet the end of the thread. A background loop records how the thread's state changes,
 * while the notification callback records the state at the moment of telling. The wakeup is then
 * cancelled, and the news has to come out at that point.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { setImmediate as otherWork } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { planWakeup } from "#lib/thread-wakeups/plan.ts";
import { SCRIPTED_ENGINE } from "#test/conversation.ts";
import { addProject } from "#test/projects.ts";
import { scriptedModels } from "#test/run-side.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { working } from "#test/temporary-run-side.ts";
import { Controller } from "../facade/controller.ts";
import { startExecution } from "./start.ts";

test("a thread goes on until all that follows its run has ended, and only then is the person told", async () => {
  const controller = await Controller.open(join(await temporaryFolder(), "controller"));
  const told: string[] = [];
  const execution = startExecution(controller, {
    log() {},
    env: { TARN_DOCKER_BIN: "/nowhere" },
    engineDir: SCRIPTED_ENGINE.TARN_LOCAL_ENGINE_DIR,
    repoRoot: null,
    capturePlaywrightDir: null,
    models: scriptedModels,
    // The state is read as the notification is shown, so the last entry tells whether the thread
    // was at rest by then.
    showNotification: ({ title }) => void told.push(`${title}, ${goesOn()}`),
  });
  const threadId = randomUUID();
  const goesOn = () => controller.threads.row(threadId).goesOn;
  /** What the list says of the thread, each time that it changes, until the test ends. */
  const seen: unknown[] = [];
  let isOver = false;
  onTestFinished(async () => {
    isOver = true;
    await controller.close();
  });
  const { id: projectId } = await addProject(controller.database, await temporaryFolder());
  const prompt = JSON.stringify([[working, { ask: "q" }, { done: "Done." }]]);
  const { firstRun } = await controller.startThread({ threadId, projectId, place: "directory", intent: { prompt } });
  // Looks again after other pending work has had its turn, and keeps a value when it differs from
  // the last one kept.
  void (async () => {
    for (; !isOver; await otherWork()) if (goesOn() !== seen.at(-1)) seen.push(goesOn());
  })();

  const { coordinator } = execution.threadRuns;
  const answer = { token: "q", decision: "answer", text: "Yes" } as const;
  await vi.waitFor(() => expect(controller.runs.get(firstRun.id).status).toBe("running"));
  // Ten minutes outlast the test, so the wakeup is still pending when the run ends.
  const plan = planWakeup({ action: "set", reason: "The build", delaySeconds: 600 }, new Date());
  const { wakeup } = controller.wakeups.setWakeup(threadId, firstRun.id, plan);
  await vi.waitFor(() => coordinator.answer(firstRun.id, answer));
  await vi.waitFor(() => expect(seen).toEqual(["working", "later"]));
  // Without this wait the next check could pass simply because the run's end was not yet dealt
  // with.
  await vi.waitFor(() => expect(controller.runs.get(firstRun.id).responseClassification).not.toBeNull());
  expect(told.filter((title) => !title.startsWith("Tarn has a question"))).toEqual([]);

  controller.wakeups.cancel(wakeup.id);
  // Nothing is awaited from here to the last check, so the notification must be given within this
  // call.
  execution.wakeupEnded(threadId);
  expect(seen.slice(0, 2)).toEqual(["working", "later"]);
  expect(told.at(-1)).toBe("Tarn — run finished, null");
});
