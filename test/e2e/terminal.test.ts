/*
 * Drives the terminal of a thread by keyboard and mouse, and reads what the shell prints from the
 * rows on the screen. The steps build on one another in a single shell, until it is ended and
 * another is started in its place.
 */
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { showNewThread } from "#test/new-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

describeWith(["Chromium", "a Docker engine"], "a terminal", () => {
  test("is a shell in the thread's container, beside the talk", async () => {
    const folder = await temporaryFolder();
    const application = await startApplication();
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await showNewThread(application, folder);
    await page.getByRole("heading", { name: "Run failed" }).waitFor();

    await page.getByRole("button", { name: "Terminal" }).click();
    const screen = page.locator(".xterm-rows");
    await expect.poll(() => screen.textContent()).toContain("Starting shell…");
    // The typed line shows the sum but not its result, so 42 can come only from a shell that ran
    // it.
    await page.keyboard.type("echo $((6 * 7)) $PWD\n");
    await expect.poll(() => screen.textContent()).toContain("42 /workspace");
    // Prints a word that carries a link. Clearing first puts it in the top row, where the fixed
    // position below hits it.
    await page.keyboard.type("clear; printf '\\033]8;;https://example.com/\\033\\\\MANUAL\\033]8;;\\033\\\\\\n'\n");
    await expect.poll(() => screen.textContent()).toMatch(/^MANUAL/);
    const link = { position: { x: 20, y: 8 } };
    await page.locator(".xterm-screen").hover(link);
    await page.locator(".xterm-screen").click(link);
    const look = () => application.desktop<{ openedLinks: string[] }>({ do: "look" });
    await expect.poll(async () => (await look()).openedLinks).toEqual(["https://example.com/"]);
    // The shell has a use of its own for the keys that close a tab and open the palette.
    await page.keyboard.type("echo lost");
    // In the shell, Control+k cuts what follows the cursor, here nothing, and Control+w cuts the
    // word before it. "echo lost" becomes "echo ", and typing "kept" completes it.
    for (const key of ["Control+k", "Control+w"]) await page.keyboard.press(key);
    await page.keyboard.type("kept\n");
    await expect.poll(() => screen.textContent()).toContain("echo kept");
    await page.keyboard.type("exit 3\n");
    await page.getByText("The shell has ended.").waitFor();
    await page.getByRole("button", { name: "Start again" }).click();
    // The old shell's last command must be gone from the screen.
    await expect.poll(() => screen.textContent()).not.toContain("exit 3");
  });
});
