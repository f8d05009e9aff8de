/*
 * Goes through the first window by hand: skips the setup, opens a folder as a project, sends a
 * prompt and lands on the new thread's page. The id in that page's address is then used to look up
 * title, project, prompt and engine in the database. No model has to answer, since the test ends
 * at what is stored and shown of the prompt itself.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const MODEL = "codex:gpt-5";
const PROMPT = "Why is shipping charged twice?";

describeWith("Chromium", "the first thread", () => {
  test("begins with a folder and a prompt", async () => {
    const folder = await temporaryFolder();
    await writeFile(join(folder, "readme.md"), "# Storefront\n");
    await writeFile(join(folder, ".env"), "TOKEN=1\n");
    const application = await startApplication();
    const page = await application.firstPage();
    // A model that was chosen before: no provider answers here.
    const defaultModelSelection = { kind: "model", engineId: MODEL };
    // The preference is changed behind the page's back, so the page is loaded anew to start out
    // with it.
    await page.evaluate(`tarnLocal.invoke("app.preferences.patch", ${JSON.stringify({ defaultModelSelection })})`);
    await page.reload();

    await page.getByRole("button", { name: "Set up later" }).click();
    await page.getByRole("heading", { name: "Open a folder to begin" }).waitFor();
    // Begun before the click and awaited after it, because it is the click that makes the
    // application ask for a folder.
    const choosing = application.desktop({ do: "answer", with: folder });
    await page.getByRole("button", { name: "Open a folder" }).click();
    await choosing;
    await page.getByRole("textbox", { name: "Project name" }).fill("Storefront");
    await page.getByRole("button", { name: "Open folder" }).click();

    const prompt = page.getByRole("textbox", { name: "Prompt" });
    await prompt.fill(PROMPT);
    await prompt.press("Enter");
    await expect.poll(() => page.url()).toMatch(/#\/thread\/[\da-f-]{36}$/);
    // The pattern above has made sure that the address ends in an id of 36 characters: 32 hex
    // digits and four hyphens.
    const threadId = page.url().slice(-36);

    const database = new DatabaseSync(join(application.dataDir, "controller/local.sqlite"), { readOnly: true });
    try {
      // The inner joins give a row only once thread, project and run are all stored.
      const started = database.prepare(`
        SELECT threads.title, projects.name AS project, runs.prompt, runs.engine_id AS engine
        FROM threads JOIN projects ON projects.id = threads.project_id JOIN runs ON runs.thread_id = threads.id
        WHERE threads.id = ?`);
      // Until then get() returns undefined, which spreads to {} and fails the comparison, so the
      // poll runs the statement again.
      await expect
        .poll(() => ({ ...started.get(threadId) }))
        .toEqual({ title: PROMPT, project: "Storefront", prompt: PROMPT, engine: MODEL });
    } finally {
      database.close();
    }
    // The thread's page has it by now, and the way back leads to an empty box.
    await page.getByTestId("thread-content").getByText(PROMPT).waitFor();
    await page.getByRole("link", { name: "New thread" }).click();
    // A locator looks its element up at each use, so this reads the box of the page shown now, not
    // the one filled before.
    expect(await prompt.textContent()).toBe("");
  });
});
