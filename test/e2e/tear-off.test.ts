/*
 * Tears a tab off with real mouse moves and checks that a second window takes it over whole. Two
 * stored threads are opened as tabs, a message is begun in the second, and that tab is dragged
 * outside without a pause. The first window must then keep one tab, and the new one must have the
 * other with its unsent words.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { storeThreads } from "#test/stored-threads.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const SHIPPING = "Why is shipping charged twice?";
const UPGRADE = "Upgrade to Node 24";

const tabsOf = (page: Page) => page.getByRole("tab").allTextContents();
const message = (page: Page) => page.getByRole("tabpanel", { name: UPGRADE }).getByRole("textbox", { name: "Message" });

describeWith("Chromium", "a tab that is torn off", () => {
  test("faster than a window starts arrives with its thread and what was being written", async () => {
    const dataDir = join(await temporaryFolder(), "data");
    await storeThreads(dataDir, [UPGRADE, SHIPPING]);
    const application = await startApplication({ dataDir });
    const page = await application.firstPage();
    // The thread to tear off is opened last, so its panel is in front when the message is filled
    // in.
    for (const title of [SHIPPING, UPGRADE]) {
      await page.getByRole("link", { name: title }).click();
      await page.getByRole("tabpanel", { name: title }).waitFor();
    }
    await message(page).fill("Half a sentence");

    // The pointer comes, takes the tab and lets it go outside, all before the window that it calls for is there.
    await application.desktop({ do: "move-cursor", to: { x: 1_900, y: 1_060 } });
    // The middle of the tab: one at x 100 with a width of 80 is taken at 140.
    const { x, y, width, height } = (await page.getByRole("tab", { name: UPGRADE }).boundingBox())!;
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(1_000, 400, { steps: 2 });
    await page.mouse.up();

    await expect.poll(() => tabsOf(page)).toEqual([SHIPPING]);
    // The new window comes some time after the drop, so its page can be picked only once there are
    // two.
    await expect.poll(async () => (await application.pages()).length).toBeGreaterThan(1);
    const tornOff = (await application.pages())[1]!;
    await expect.poll(() => tabsOf(tornOff)).toEqual([UPGRADE]);
    await expect.poll(() => message(tornOff).textContent()).toBe("Half a sentence");
  });
});
