/*
 * Follows saved secrets from the controller's operations into the status that a window reads. The
 * scripted engine reports the declared secrets, the controller's store holds the saved ones, and
 * `status` joins the two.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { environmentStatusSchema } from "#ipc/environment.ts";
import { addProject } from "#test/projects.ts";
import { scriptedSandbox } from "#test/scripted-sandbox.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { run } from "../../operations/run.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { ContainerRuntime } from "./container-runtime.ts";
import { ThreadEnvironment } from "./thread-environment.ts";

/**
 * Only JOB_KEY is declared; MAIL_KEY, saved below, is the undeclared one.
 */
const APPS = "apps: {worker: {startup: work, secrets: [JOB_KEY]}}";

test("a window sees every saved secret, also one that no apps file declares", async () => {
  const controller = await temporaryController();
  const folder = await temporaryFolder();
  await writeFile(join(folder, "apps.yml"), APPS);
  const { id: projectId } = await addProject(controller.database, folder);
  const threadId = randomUUID();
  await controller.startThread({ threadId, projectId, intent: { prompt: "Go" } });
  const { deps, engine } = scriptedSandbox(APPS, { secrets: { saved: controller.sandboxSecrets } });
  // Ties the scripted engine to the real thread and project, so that it looks up saved secrets
  // under their ids.
  Object.assign(deps.sandboxes, { sandboxOfWorkspace: () => threadId, projectOf: () => projectId });
  // Only what `status` touches is supplied: without a latest build the reply has no build, and the
  // activity hub is not used on this path.
  const environment = new ThreadEnvironment({
    controller,
    runtime: { sandboxes: engine, projectImages: { latestBuild: () => null } } as unknown as ContainerRuntime,
    activity: {} as ActivityHub,
    log() {},
  });

  const secret = { threadId, app: "worker", name: "MAIL_KEY", scope: "project" };
  await run(controller, "saveSandboxSecret", { ...secret, ciphertext: "c2VhbGVk" }, null);
  // Gives false for a status that is not ready, so the comparisons below also prove the state.
  const secrets = async () => {
    const status = environmentStatusSchema.parse(await environment.status({ threadId }));
    return status.state === "ready" && status.secrets;
  };
  const place = { app: "worker", hint: null, sandboxValue: false };
  const declared = { ...place, name: "JOB_KEY", projectValue: false };
  // The declared secret comes first. MAIL_KEY was saved for the project, so only its
  // `projectValue` is true.
  expect(await secrets()).toEqual([declared, { ...place, name: "MAIL_KEY", projectValue: true }]);
  await run(controller, "removeSandboxSecret", secret, null);
  // Without a value, only a declaration keeps a secret in the list.
  expect(await secrets()).toEqual([declared]);
});
