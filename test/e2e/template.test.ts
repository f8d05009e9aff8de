import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

describeWith("Chromium", "a starter template", () => {
  test("becomes a project with a thread of its own", async () => {
    const parent = await temporaryFolder();
    const application = await startApplication();
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    await page.getByRole("button", { name: "Explore a starter template" }).click();
    // Awaited only after the click, as it is the click that brings the question for a folder.
    const choosing = application.desktop({ do: "answer", with: parent });
    await page.getByRole("button", { name: "Todo app" }).click();
    await choosing;
    await expect.poll(() => page.url()).toMatch(/#\/thread\/[\da-f-]{36}$/);
    await page.getByRole("link", { name: "Todo app" }).first().waitFor();
    // Exact, so it also proves a single commit: two would give the name twice.
    expect(runGit(join(parent, "todo-app"), "log", "--format=%an")).toBe("Tarn\n");
  });
});
