/*
 * Tries the changes and files tools beside a thread, with a scripted model in place of a real one.
 * One helper starts the server, the application and a repository, and opens a thread on it; each
 * test then works in the page and compares what it shows with the files on disk. The tests are
 * about timing: an agent that changes files under a reader, an agent and a person who change the
 * same file, and a reload or quit right after typing.
 */
import { globSync } from "node:fs";
import { appendFile, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const lines = (count: number) => Array.from({ length: count }, (_, line) => `line ${line + 1}\n`).join("");

/** A thread of the application in front of the person, whose agent does what the steps say. */
async function openThread(place: "sandbox" | "directory", files: Record<string, string>, steps: ModelStep[]) {
  // Small requests beside the run's own offer no tools.
  const server = await modelServer(({ body }) => (body.tools?.length ? steps.shift() : { text: "implementing" }));
  const application = await startApplication({
    env: { TARN_OLLAMA_BASE_URL: `${server.url}/v1`, TARN_DOCKER_BIN: "/nowhere/docker" },
  });
  // The files given are what the repository starts with, so later changes show against them.
  const folder = await createRepository(join(await temporaryFolder(), "shop"), files);
  const page = await showNewThread(application, folder, {
    prompt: "Go on",
    engineId: "api:custom-openai/scripted",
    place,
  });
  return { application, folder, page };
}

const textOf = (page: Page) => page.locator(".monaco-editor .view-lines");

describeWith("Chromium", "a thread's tools", () => {
  test("show what an agent changes while it works, and keep the place of who reads it", async () => {
    // The test opens these gates itself: `more` once it has noted where the reader is, `end` after
    // its checks, so that the agent is still at work during them.
    const [more, end] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    const append = (text: string) => ({ tool: "Bash", input: { command: text } });
    const { page } = await openThread("directory", { "main.txt": lines(300), "b.txt": "b\n" }, [
      { tools: [append("sed -i 's/^line \\(.*\\)5$/LINE \\15/' main.txt")] },
      {
        tools: [append("sed -i '1i new first line' main.txt; echo c > above.txt; echo more >> b.txt")],
        until: more.promise,
      },
      { text: "Done.", until: end.promise },
    ]);
    await page.getByTestId("workspace-rail-changes").click();
    const diffs = page.getByRole("region", { name: "Diffs" });
    await diffs.getByText("LINE 5", { exact: true }).waitFor();
    await diffs.evaluate((element) => element.scrollTo(0, 2_400));
    const read = diffs.locator(".diff-cell", { hasText: /LINE 155$/ });
    // The position is noted only after this scroll, and before the agent may go on.
    await read.scrollIntoViewIfNeeded();
    const place = await read.boundingBox();

    more.resolve();
    await page.getByRole("navigation", { name: "Changed files" }).getByText("above.txt").waitFor();
    await expect.poll(() => read.innerText()).toContain("156");
    expect((await read.boundingBox())?.y).toBe(place?.y);
    end.resolve();
  });

  test("keep what was typed when they are moved, and overwrite nothing that an agent wrote", async () => {
    // No steps, as the test itself writes what an agent would. The `\r\n` line ends are there to
    // see that saving keeps them.
    const { application, page } = await openThread("sandbox", { "notes.txt": "one\r\ntwo\r\n" }, []);
    await page.getByTestId("workspace-rail-files").click();
    await page.getByRole("treeitem", { name: "notes.txt" }).click();
    await textOf(page).click();
    // From the very start of the text, so that the first line becomes "mine one".
    await page.keyboard.press("ControlOrMeta+Home");
    await page.keyboard.type("mine ");
    await page.getByTestId("workspace-rail-changes").click();
    // At once: what was just opened and typed is there again.
    await page.reload();

    const tab = page.getByTestId("workspace-tab-files");
    const pane = page.locator("[data-workspace-pane]");
    const { height } = (await pane.boundingBox())!;
    // Dropped 40 pixels above the lower edge, the tab gets a pane of its own there, which makes
    // two.
    await tab.dragTo(pane, { targetPosition: { x: 200, y: height - 40 } });
    await expect.poll(() => pane.count()).toBe(2);
    expect(await textOf(page).innerText()).toContain("mine");

    // A sandbox thread works on a copy below the data directory, so that is the file to change and
    // to read, not the one in the repository.
    const [copy] = globSync(join(application.dataDir, "controller/workspaces/*/files/notes.txt"));
    // Written past the editor, which still holds the text from before.
    await appendFile(copy!, "agent\r\n");
    await textOf(page).click();
    await page.keyboard.press("ControlOrMeta+S");
    await page.getByText("This file changed since you opened it").waitFor();
    // The refused save left the file as the agent wrote it, without "mine".
    expect(await readFile(copy!, "utf8")).toBe("one\r\ntwo\r\nagent\r\n");

    // The text is there again after the window was loaded anew.
    await page.reload();
    await expect.poll(() => textOf(page).innerText()).toContain("mine");
    await textOf(page).click();
    await page.keyboard.press("ControlOrMeta+S");
    // Choosing one's own text replaces the whole file: the agent's line is gone, and the line ends
    // are still `\r\n`.
    await page.getByRole("button", { name: "Save mine" }).click();
    await expect.poll(() => readFile(copy!, "utf8")).toBe("mine one\r\ntwo\r\n");
  });

  test("show a place in the text of a previewed file, and keep what is typed right before a quit", async () => {
    const { application, page } = await openThread("sandbox", { "guide.md": lines(12) }, []);
    await page.getByTestId("workspace-rail-files").click();
    await page.getByRole("treeitem", { name: "guide.md" }).click();
    await textOf(page).waitFor();
    await page.getByRole("button", { name: "View", exact: true }).click();
    // The preview has to be in place of the text first, or the search would not show that a hit
    // leads back to the text.
    await textOf(page).waitFor({ state: "hidden" });
    await page.keyboard.press("ControlOrMeta+Shift+F");
    await page.getByRole("combobox", { name: "Search in all files" }).fill("line 12");
    await page.getByRole("option", { name: "line 12" }).click();
    await page.locator(".workspace-reference-line").first().waitFor();

    // Noted before the quit, as the page can't be asked afterwards.
    const address = page.url();
    await textOf(page).click();
    // Nothing saves this or waits for it: the quit follows at once.
    await page.keyboard.type("mine");
    await application.desktop({ do: "quit" });
    await application.exited;
    const { dataDir } = application;
    const next = await (await startApplication({ dataDir, env: { TARN_DOCKER_BIN: "/nowhere/docker" } })).firstPage();
    // Only the hash is taken over from the old address, which brings the new window to the same
    // place.
    await next.evaluate(`location.hash = ${JSON.stringify(new URL(address).hash)}`);
    await expect.poll(() => textOf(next).innerText()).toContain("mine");
  });
});
