/*
 * Restarts the application for an update while a run waits for its answer, and checks that the
 * answer still arrives. The model server belongs to the test and outlives both applications, and
 * it holds the run's answer on a promise. That promise is resolved once the second application,
 * started on the same data, knows a controller.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { sendFirstPrompt } from "#test/first-prompt.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const QUESTION = "What are shoes made of?";
const ANSWER = "Shoes are of leather.";

describeWith(["Chromium", "a Docker engine"], "an update", () => {
  test("is installed at a restart, over which agents work on", async () => {
    const restarted = Promise.withResolvers<void>();
    // Its title is asked for, too, by a request without tools.
    const isFromRun = ({ body }: { body: object }) => "tools" in body && JSON.stringify(body).includes(QUESTION);
    const server = await modelServer((prompt) =>
      isFromRun(prompt) ? { text: ANSWER, until: restarted.promise } : { text: "{}" },
    );
    const folder = await temporaryFolder();
    await writeFile(join(folder, "shoes.txt"), "leather\n");
    // Both applications get the same variables, so the second one has the same model server and
    // home folder.
    const env = {
      HOME: await temporaryFolder(),
      DBUS_SESSION_BUS_ADDRESS: "unix:path=/none",
      TARN_CODEX_BIN: "/none",
      TARN_CLAUDE_CODE_BIN: "/none",
      TARN_OLLAMA_BASE_URL: `${server.url}/v1`,
      TARN_LOCAL_TEST_UPDATER: "1",
    };
    const application = await startApplication({ env });
    const { dataDir } = application;
    onTestFinished(() => removeContainersOf(dataDir));
    const page = await sendFirstPrompt(application, folder, QUESTION);
    // The run has to be waiting for the model before the restart, or there would be no work to
    // carry over it.
    await expect.poll(() => server.prompts.some(isFromRun)).toBe(true);
    await expect.poll(() => page.url()).toContain("#/thread/");
    const thread = page.url().split("#")[1]!;

    await application.desktop({ do: "download-update", version: "0.2.0" });
    await application.desktop({ do: "press", in: "menu", path: ["File", "Restart to update"] });
    // The first application must have ended before the next one opens the same data folder.
    expect(await application.exited).toBe(0);
    const next = await startApplication({ dataDir, env, args: [`tarn-local:/${thread}`] });
    await expect.poll(() => next.controllerPid()).not.toBeNull();
    restarted.resolve();
    await (await next.firstPage()).getByTestId("thread-content").getByText(ANSWER).waitFor();
  });
});
