/*
 * Runs a thread in a Docker sandbox, removes its copy, and runs it twice more to see which run
 * hears that the copy is new. The scripted models are wrapped, so that `prepare` notes the flag
 * and then works as before. Each run has to be done before the next step, since the flags are
 * compared in order.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { SCRIPTED_ENGINE } from "#test/conversation.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { addProject } from "#test/projects.ts";
import { createRepository } from "#test/repository.ts";
import { scriptedModels } from "#test/run-side.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { reclaimWorkspace } from "../storage/reclaim-workspace.ts";
import { startExecution } from "./start.ts";

describeWith("a Docker engine", "a thread whose copy was removed", () => {
  test("tells its next run once that the copy is a new one", async () => {
    const controller = await temporaryController();
    const { database, runs, workspaces } = controller;
    testDocker(database.runtimeInstallationId);
    const told: unknown[] = [];
    const models: typeof scriptedModels = {
      ...scriptedModels,
      prepare(input, sandbox) {
        told.push(input.copyRenewed);
        return scriptedModels.prepare(input, sandbox);
      },
    };
    const engineDir = SCRIPTED_ENGINE.TARN_LOCAL_ENGINE_DIR;
    startExecution(controller, {
      ...{ log() {}, env: process.env, engineDir, repoRoot: null, capturePlaywrightDir: null, models },
      warmSandboxTiers: false,
    });
    const { id: projectId } = await addProject(
      database,
      await createRepository(await temporaryFolder(), { a: "felt" }),
    );
    const intent = { prompt: JSON.stringify([[{ done: "Done." }]]) };
    const threadId = randomUUID();
    const isDone = (runId: string) => vi.waitFor(() => expect(runs.get(runId)).toMatchObject({ status: "done" }));
    const { firstRun } = await controller.startThread({ threadId, projectId, place: "sandbox", intent });
    await isDone(firstRun.id);
    // Comes after the run is done, so that no work loses its copy midway.
    await reclaimWorkspace(database, workspaces.forThread(threadId)!.id);
    // The first turn finds the copy gone and gets a new one; the second finds that one in place.
    for (let turn = 0; turn < 2; turn++) {
      const { run } = await controller.submitRun({ runId: randomUUID(), threadId, intent });
      await isDone(run.id);
    }
    // One entry for each run. The first run's copy replaces no other, so it counts as not renewed.
    expect(told).toEqual([false, true, false]);
  });
});
