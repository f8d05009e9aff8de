/*
 * Follows two stored threads through one window's tabs, a split, a window of their own and a
 * restart on the same data. Real mouse moves do the dragging, while the desktop helper moves the
 * cursor where the page's mouse can't go, lists the windows and quits the application. The widths
 * measured before the quit are what the second start must show again, so the layout has to be
 * settled by then.
 */
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { type Application, startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { storeThreads } from "#test/stored-threads.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const SHIPPING = "Why is shipping charged twice?";
const UPGRADE = "Upgrade to Node 24";

const tabsOf = (page: Page) => page.getByRole("tab").allTextContents();
const sidebar = (page: Page) => page.getByRole("complementary", { name: "Sidebar" });
const pane = (page: Page, title: string) => page.getByRole("tabpanel", { name: title });
/**
 * Rounded, so that fractions of a pixel don't count. An element that isn't visible has no box and
 * makes this throw.
 */
const widthOf = async (element: Locator) => Math.round((await element.boundingBox())!.width);
/**
 * In this order: sidebar, shipping, upgrade. The checks on `before` go by the index.
 */
const widths = (page: Page) => Promise.all([sidebar(page), pane(page, SHIPPING), pane(page, UPGRADE)].map(widthOf));

/** Takes hold of an element and moves it, without letting go. */
async function pull(page: Page, handle: Locator, toX: number): Promise<void> {
  // Takes the handle by its middle. The button stays down, so the caller has to let go; the move
  // comes in five steps, so that the page sees a drag under way and not one jump.
  const { x, y, width, height } = (await handle.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(toX, 400, { steps: 5 });
}

async function drag(page: Page, handle: Locator, toX: number): Promise<void> {
  await pull(page, handle, toX);
  await page.mouse.up();
}

/** The titles of the windows that the person sees. */
async function shownWindows({ desktop }: Application): Promise<string[]> {
  const windows = await desktop<{ title: string; visible: boolean }[]>({ do: "windows" });
  return windows.filter(({ visible }) => visible).map(({ title }) => title);
}

describeWith("Chromium", "the window", () => {
  test("keeps threads in tabs, side by side and in windows of their own, and is there again as it was left", async () => {
    const dataDir = join(await temporaryFolder(), "data");
    // The threads are in the data directory before the application starts on it.
    await storeThreads(dataDir, [UPGRADE, SHIPPING]);
    const application = await startApplication({ dataDir });
    const page = await application.firstPage();

    const search = page.getByRole("searchbox", { name: "Search threads" });
    await search.fill("shipping");
    // Once the other thread is gone from the list, the filter has taken effect.
    await page.getByRole("link", { name: UPGRADE }).waitFor({ state: "detached" });
    await page.getByRole("link", { name: SHIPPING }).click();
    await pane(page, SHIPPING).waitFor();
    await search.clear();
    await page.getByRole("link", { name: UPGRADE }).click();
    await pane(page, UPGRADE).waitFor();
    // Tabs stand in the order of opening, not in that of storing.
    expect(await tabsOf(page)).toEqual([SHIPPING, UPGRADE]);

    // Into the left half of the page.
    await drag(page, page.getByRole("tab", { name: SHIPPING }), 400);
    await pane(page, SHIPPING).waitFor();
    expect(await pane(page, UPGRADE).isVisible()).toBe(true);

    const message = (of: Page) => pane(of, UPGRADE).getByRole("textbox", { name: "Message" });
    // Neither the text nor the file is sent: both have to go along into the new window.
    await message(page).fill("Half a sentence");
    const file = { name: "fees.txt", mimeType: "text/plain", buffer: Buffer.from("5 %") };
    await pane(page, UPGRADE).getByTestId("prompt-composer").locator("input[type=file]").setInputFiles(file);

    // Out of the window, where the next one opens under the cursor. The page's own mouse can't leave it, so it lets go
    // over the thread's own pane, which takes nothing.
    await pull(page, page.getByRole("tab", { name: UPGRADE }), 1_000);
    await application.desktop({ do: "move-cursor", to: { x: 1_900, y: 1_060 } });
    // The second window is there while the button is still held, so letting go comes only after
    // it.
    await expect.poll(() => shownWindows(application)).toHaveLength(2);
    await page.mouse.up();
    await expect.poll(() => tabsOf(page)).toEqual([SHIPPING]);
    const titles = [SHIPPING, UPGRADE].map((title) => `${title} · Tarnwick`);
    await expect.poll(() => shownWindows(application)).toEqual(titles);
    // The second page belongs to the torn-off window, which the wait above made sure of.
    const tornOff = (await application.pages())[1]!;
    expect(await tabsOf(tornOff)).toEqual([UPGRADE]);
    await expect.poll(() => message(tornOff).textContent()).toMatch(/^Half a sentence Text 1: fees.txt/);

    // Opens the thread in the first window again, so that it has two panes to split and measure.
    await page.keyboard.press("Control+k");
    await page.getByRole("combobox", { name: "Search threads, pages and actions" }).fill("node 24");
    await page.getByRole("option", { name: UPGRADE }).waitFor();
    await page.keyboard.press("Enter");
    await pane(page, UPGRADE).waitFor();
    await page.getByRole("tab", { name: SHIPPING }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Split left" }).click();
    await drag(page, page.getByRole("button", { name: "Resize or toggle sidebar" }), 340);
    // The separator stands at 700 and the sidebar ends at 340, which leaves 360 for the left pane.
    await drag(page, page.getByRole("separator", { name: "Resize thread panes" }), 700);
    const before = await widths(page);
    // A precision of -1 allows a difference of less than 5 pixels, so 336 to 344 would pass.
    expect(before[0]).toBeCloseTo(340, -1);
    expect(before[1]).toBeCloseTo(700 - 340, -1);
    await application.desktop({ do: "quit" });
    // The next start uses the same data directory, so the first process must have ended.
    await application.exited;

    const again = await (await startApplication({ dataDir })).firstPage();
    await pane(again, SHIPPING).waitFor();
    expect(await tabsOf(again)).toEqual([SHIPPING, UPGRADE]);
    // The panes may take a moment to find their widths, but then these must be the same to the
    // pixel.
    await expect.poll(() => widths(again)).toEqual(before);
    expect(
      await sidebar(again)
        .getByRole("link", { name: /Node|shipping/ })
        .allTextContents(),
    ).toHaveLength(2);
  });
});
