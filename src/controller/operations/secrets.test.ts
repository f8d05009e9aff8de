/*
 * Follows a secret from the save operation into a running sandbox and out again, once for each
 * scope. A real controller stores the secret, a scripted sandbox engine stands for the runtime,
 * and a mock records what is written to the shell environment.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import { addProject } from "#test/projects.ts";
import { scriptedSandbox } from "#test/scripted-sandbox.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { BackgroundWork } from "../base/background-work.ts";
import type { Execution } from "../execution/execution.ts";
import type { Controller } from "../facade/controller.ts";
import { run } from "./run.ts";

/**
 * Declares `API_KEY` for the app `web`, the same pair that the secret below is saved under.
 */
const APPS = "apps: {web: {startup: serve, secrets: [API_KEY]}}";

test.each<SavedSecret["scope"]>(["project", "thread"])(
  "a running sandbox gets a value that is saved for the %s, and loses it when it is removed",
  async (scope) => {
    // Its keychain "opens" a value by leaving it as it is.
    const controller: Controller = await temporaryController({
      // Refers to `controller` before it is assigned, which works because the callback runs only
      // when secrets are unlocked later. Handing back the ciphertext as the value lets the test
      // search for the same text it saved.
      unlockSandboxSecrets: async (...asked) => {
        const sealed = controller.sandboxSecrets.store.ciphertexts(...asked);
        return { ok: true, secrets: sealed.map(({ ciphertext, ...place }) => ({ ...place, value: ciphertext })) };
      },
    });
    const folder = await temporaryFolder();
    await writeFile(join(folder, "apps.yml"), APPS);
    const { id: projectId } = await addProject(controller.database, folder);
    const threadId = randomUUID();
    await controller.startThread({ threadId, projectId, place: "directory", intent: { prompt: "Go" } });

    const { deps, engine } = scriptedSandbox(APPS, { secrets: { saved: controller.sandboxSecrets } });
    const write = vi.fn<NonNullable<typeof deps.containers.shellEnv>>(async () => ({ kept: [], failed: [] }));
    deps.containers.shellEnv = write;
    // Ties whatever sandbox is asked about to this thread and project, so that a refresh for
    // either scope finds it.
    Object.assign(deps.sandboxes, { sandboxOfWorkspace: () => threadId, projectOf: () => projectId });
    // The sandbox has to be up before the save, since the test is about one already running.
    await engine.ensureForRun({ id: "copy", hostPath: "/copy" });

    const background = new BackgroundWork(() => {});
    // Holds just the three fields this test supplies; the cast hides that the rest are absent.
    const execution = { background, closed: false, runtime: { sandboxes: engine } } as Execution;
    const secret = { threadId, app: "web", name: "API_KEY", scope };
    const written = () => JSON.stringify(write.mock.lastCall);
    await run(controller, "saveSandboxSecret", { ...secret, ciphertext: "c2VhbGVk" }, execution);
    // Polled because the write may come after the operation has answered.
    await expect.poll(written).toContain("c2VhbGVk");
    await run(controller, "removeSandboxSecret", secret, execution);
    // The last call still contains the value until another write happens, so this passes only
    // after a second write without it.
    await expect.poll(written).not.toContain("c2VhbGVk");
  },
);
