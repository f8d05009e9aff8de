/*
 * Types a prompt and a forum topic without sending either, kills the processes, starts the
 * application again and expects both texts back in their boxes. The two starts share nothing but
 * the data folder, so what the second one shows must come from there. The crash has to wait until
 * KEPT_WORDS finds both texts stored in the page.
 */
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { type Application, startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const TEXT = "Half a sentence";
const POST = "Half a post";

const show = (page: Page, place: string) => page.evaluate(`location.hash = ${JSON.stringify(place)}`);
const topic = (page: Page) => page.getByRole("textbox", { name: "Start a topic" });

/** Kills the application and the browser that draws its windows, neither of which can write anything down any more. */
async function crash({ process: application, exited }: Application): Promise<void> {
  // The pids have to be read while the application lives, since orphaned children get another
  // parent. The column is padded, so " 4121\n 4122\n" becomes [4121, 4122].
  const children = execFileSync("ps", ["-o", "pid=", "--ppid", `${application.pid}`], { encoding: "utf8" });
  // SIGKILL cannot be caught, so no handler gets to save anything on the way out.
  for (const pid of [...children.trim().split(/\s+/).map(Number), application.pid!]) process.kill(pid, "SIGKILL");
  await exited;
}

describeWith("Chromium", "what is being written", () => {
  test("is there again after a crash of all processes", async () => {
    const dataDir = join(await temporaryFolder(), "data");
    const application = await startApplication({ dataDir });
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    const choosing = application.desktop({ do: "answer", with: await temporaryFolder() });
    await page.getByRole("button", { name: "Open a folder" }).click();
    await choosing;
    await page.getByRole("button", { name: "Open folder" }).click();
    const prompt = page.getByRole("textbox", { name: "Prompt" });
    await prompt.fill(TEXT);
    await show(page, "/forum");
    await topic(page).fill(POST);
    // Storing happens some time after typing, hence the poll. As long as the page has not created
    // its database, KEPT_WORDS aborts the upgrade, which would otherwise leave an empty database
    // behind, and gives [], so the poll goes on.
    await expect.poll(() => page.evaluate(KEPT_WORDS)).toEqual([expect.stringContaining(TEXT), POST]);
    await crash(application);

    const next = await (await startApplication({ dataDir })).firstPage();
    await expect.poll(() => next.getByRole("textbox", { name: "Prompt" }).textContent()).toBe(TEXT);
    await show(next, "/forum");
    await expect.poll(() => topic(next).textContent()).toBe(POST);
  });
});

/** Runs in the page: what is safe from a crash. */
const KEPT_WORDS = `(async () => {
  const opening = indexedDB.open("tarn-local-drafts", 1);
  const opened = await new Promise((resolve) => {
    opening.onsuccess = () => resolve(true);
    opening.onupgradeneeded = () => opening.transaction.abort();
    opening.onerror = () => resolve(false);
  });
  if (!opened) return [];
  const reading = opening.result.transaction("drafts").objectStore("drafts").getAll();
  await new Promise((resolve) => reading.addEventListener("success", resolve));
  opening.result.close();
  return reading.result.map(({ words }) => words);
})()`;
