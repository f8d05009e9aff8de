/*
 * Runs tabs and panes in a real Chromium page, where focus, scrolling, layout and pointer moves
 * can be observed. Each test starts with three threads opened in turn, so the tabs stand as
 * shipping, images, node, and node is shown. The helpers act through tabs, menus and the mouse,
 * then read from the DOM which panes are on screen and which one is active. Since the page follows
 * an action with some delay, most results are polled for.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";

describeWith("Chromium", "thread tabs and panes in a window", () => {
  const app = builtPage("product/shell/frame/panes/fixtures/window.html");
  let page: Page;
  beforeEach(async () => {
    page = await app.open();
    for (const thread of ["shipping", "images", "node"]) await go(thread);
  });
  const pane = (thread: string) => page.locator(`[data-thread-pane="${thread}"]`);
  const tab = (thread: string) => page.locator(`#thread-tab-${thread}`);
  const prompt = (thread: string) => pane(thread).getByRole("textbox", { name: "Prompt" });
  /** The thread in whose page the focus is. */
  const focused = () =>
    page.evaluate(
      () => document.activeElement?.closest("[data-thread-pane]")?.getAttribute("data-thread-pane") ?? null,
    );
  // Panes that stay mounted off screen are inert and left out. The rest come from left to right,
  // the active one with a star: "shipping", "node*" means that node is on the right and active.
  const onScreen = () =>
    page
      .locator("[data-thread-pane]:not([inert])")
      .evaluateAll((panes) =>
        panes
          .sort((one, other) => one.getBoundingClientRect().left - other.getBoundingClientRect().left)
          .map((one) => (one as HTMLElement).dataset["threadPane"]! + (one.matches("[data-focused=true]") ? "*" : "")),
      );
  const shows = (...panes: string[]) => expect.poll(onScreen).toEqual(panes);
  const order = () =>
    page
      .locator("[data-thread-tab-id]")
      .evaluateAll((tabs) => tabs.map((one) => (one as HTMLElement).dataset["threadTabId"]));

  // Waits for the prompt in the thread's own pane, because a changed hash alone does not mean that
  // the page is there.
  async function go(thread: string, anchor = "") {
    await page.evaluate((hash) => (location.hash = hash), `/thread/${thread}${anchor}`);
    await prompt(thread).waitFor();
  }
  async function choose(thread: string, entry: string) {
    await tab(thread).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  }
  // Leaves the button pressed, so the caller can look at the drag before it calls
  // `page.mouse.up()`. The first short move starts the drag close to the tab, before the pointer
  // travels to its goal.
  async function drag(thread: string, x: number, y: number) {
    const from = (await tab(thread).boundingBox())!;
    await page.mouse.move(from.x + 40, from.y + 20);
    await page.mouse.down();
    await page.mouse.move(from.x + 50, from.y + 24, { steps: 3 });
    await page.mouse.move(x, y, { steps: 5 });
    // A still pointer goes on telling where it is, but not one that a test moves.
    await page.mouse.move(x, y + 1);
  }
  const zone = (name: string) => page.locator(`[data-drop-zone=${name}]`);

  test("a thread comes back as it was left: text, place and focus", async () => {
    await prompt("node").fill("Half a sentence");
    await pane("node")
      .locator("> div")
      .evaluate((scroller) => scroller.scrollTo(0, 40));
    // The focus leaves before the thread does.
    await tab("images").focus();
    await tab("images").click();
    await shows("images*");
    expect(await page.title()).toBe("Product images jump while they load");
    await tab("node").click();
    await shows("node*");
    // The click landed on the tab, so this text can be read only once the focus has gone back into
    // the prompt.
    await expect.poll(() => page.locator(":focus").inputValue()).toBe("Half a sentence");
    expect(
      await pane("node")
        .locator("> div")
        .evaluate((scroller) => scroller.scrollTop),
    ).toBe(40);
  });

  test("the window knows how high the composer in its corner is", async () => {
    const height = () => page.locator("output").textContent();
    await expect.poll(height).toBe("96px");
    await tab("images").click();
    await expect.poll(height).toBe("96px");
    // With two panes the composer in the corner belongs to another pane than before, and the
    // height must hold for that one.
    await choose("node", "Split right");
    await expect.poll(height).toBe("96px");
    // No composer is left in the corner here, and the height of the last one must not linger.
    await page.getByRole("button", { name: "New thread" }).click();
    await expect.poll(height).toBe("0px");
  });

  test("arrows go through the tabs and keep the focus there", async () => {
    // Gives node's page a focus to remember. When End comes back to node, the page must not take
    // the focus from the tab, as it does after a click.
    await prompt("node").focus();
    await tab("node").focus();
    // Node is the last tab, so the arrow wraps around to the first.
    await page.keyboard.press("ArrowRight");
    await shows("shipping*");
    await expect.poll(() => page.locator(":focus").getAttribute("id")).toBe("thread-tab-shipping");
    await page.keyboard.press("End");
    await shows("node*");
    await expect.poll(() => page.locator(":focus").getAttribute("id")).toBe("thread-tab-node");
    // Closes the tab in focus. Its neighbour takes over both the screen and the focus, and the
    // closed thread's pane leaves the DOM.
    await page.keyboard.press("Delete");
    await shows("images*");
    await expect.poll(() => page.locator(":focus").getAttribute("id")).toBe("thread-tab-images");
    expect(await pane("node").count()).toBe(0);
  });

  test("two threads stand side by side; a press in one turns to it, and a link reaches only its own", async () => {
    await choose("shipping", "Split left");
    await shows("shipping*", "node");
    await prompt("node").click();
    await shows("shipping", "node*");
    await expect.poll(focused).toBe("node");
    // The digit counts tabs, not panes: node is the second pane but the third tab. Shipping's page
    // has had no focus yet, so none is in a pane after this key; node's page gets its own back.
    await page.keyboard.press("Control+1");
    await shows("shipping*", "node");
    await expect.poll(focused).toBeNull();
    await page.keyboard.press("Control+3");
    await shows("shipping", "node*");
    await expect.poll(focused).toBe("node");
    // Both pages are mounted in one window with one address. Only shipping may see the anchor,
    // while node keeps the route it had.
    await go("shipping", "#prompt-1");
    expect(await pane("shipping").getByTestId("route").textContent()).toBe("/thread/shipping#prompt-1 · prompt-1");
    expect(await pane("node").getByTestId("route").textContent()).toBe("/thread/node · ");
    await pane("shipping").getByRole("button", { name: "Show alone" }).click();
    await shows("shipping*");
  });

  test("the line between two threads moves, and stays when another thread takes a side", async () => {
    await choose("shipping", "Split left");
    const line = page.getByRole("separator", { name: "Resize thread panes" });
    const from = (await line.boundingBox())!;
    // Takes hold in the middle of the line, which is 4 px wide.
    await page.mouse.move(from.x + 2, 300);
    await page.mouse.down();
    // On the way lies a preview, which must not swallow the pointer.
    await page.mouse.move(from.x + 102, 500, { steps: 5 });
    await page.mouse.up();
    const edge = async (thread: string) => Math.round((await pane(thread).boundingBox())!.x);
    // The line moved by 100 px, and the right pane begins 4 px further, behind the line: 104 in
    // all.
    await expect.poll(() => edge("node")).toBe(Math.round(from.x) + 104);
    await choose("images", "Show on the right");
    await shows("shipping", "images*");
    // Images took node's side, and the share that was set by hand must outlast the change.
    expect(await edge("images")).toBe(Math.round(from.x) + 104);
  });

  test("nothing visible lies over what a pane previews", async () => {
    await choose("shipping", "Split left");
    await shows("shipping*", "node");
    const frame = pane("node").getByTitle("Preview");
    // Collects whatever overlaps the preview by its box, apart from the preview and its ancestors.
    // Boxes that merely touch don't count, nor do empty or invisible ones. Stacking is not looked
    // at, so an element beneath would be reported too. The cut to 120 characters keeps a failure
    // readable.
    const covering = await frame.evaluate((preview) => {
      const region = preview.getBoundingClientRect();
      return [...document.body.querySelectorAll("*")]
        .filter((element) => element !== preview && !element.contains(preview))
        .filter((element) => {
          const { left, right, top, bottom, width, height } = element.getBoundingClientRect();
          const overlaps = left < region.right && right > region.left && top < region.bottom && bottom > region.top;
          return overlaps && width > 0 && height > 0 && getComputedStyle(element).visibility === "visible";
        })
        .map((element) => element.outerHTML.slice(0, 120));
    });
    expect(covering).toEqual([]);
  });

  test("a tooltip covers neither the title below the tabs nor what is being written", async () => {
    const tooltip = page.locator("[role=tooltip]:popover-open");
    await tab("images").getByText("Product images").hover();
    await tooltip.getByText("Product images jump while they load").waitFor();
    const [shown, title] = [await tooltip.boundingBox(), await pane("node").getByRole("heading").boundingBox()];
    // The tooltip may reach less than 12 px into the heading's box.
    expect(shown!.y + shown!.height).toBeLessThan(title!.y + 12);

    await page.getByRole("button", { name: "New thread" }).hover();
    await tooltip.getByText("New thread").waitFor();
    // The pointer still rests on the button, so it is the writing that must close the tooltip.
    await prompt("node").focus();
    await page.keyboard.type("Why");
    await tooltip.waitFor({ state: "detached" });
  });

  test("a tab dragged over the page shows where it can go, and goes there", async () => {
    // Node is the thread on screen already, so dropping it on its own page would change nothing
    // and no zone is offered.
    await drag("node", 600, 500);
    expect(await page.getByTestId("thread-drop-overlay").count()).toBe(0);
    await page.mouse.up();

    // With one thread shown, a drop on the right half splits the area and node stays on the left.
    await drag("shipping", 1200, 500);
    await zone("right").getByText("Split right").waitFor();
    await page.mouse.up();
    await shows("node", "shipping*");

    // Now there are two panes, so the drop replaces the thread on that side instead of splitting
    // again.
    await drag("images", 400, 500);
    await zone("left").getByText("Show on the left").waitFor();
    await page.mouse.up();
    await shows("images*", "shipping");
    await expect.poll(() => page.getByTestId("thread-drop-overlay").count()).toBe(0);
  });

  test("a tab that closes while it is dragged ends the drag", async () => {
    await drag("shipping", 1200, 500);
    await zone("right").waitFor();
    // Sent straight to the tab, since the mouse is in the middle of a drag and the focus may be
    // elsewhere.
    await tab("shipping").dispatchEvent("keydown", { key: "Delete" });
    await page.getByTestId("thread-drop-overlay").waitFor({ state: "detached" });
    // The button comes up over what was a drop zone; that must no longer open the closed thread.
    await page.mouse.up();
    await shows("node*");
  });

  test("a tab dragged along the strip takes its new place when it is dropped", async () => {
    const first = (await tab("shipping").boundingBox())!;
    // A height of 20 px lies within the strip, so the drag sorts tabs and does not aim at a pane.
    await drag("node", first.x + 20, 20);
    await expect.poll(async () => (await tab("node").boundingBox())!.x).toBe(first.x);
    // While the button is down the tab is only drawn in its new place; the order in the DOM
    // changes with the drop.
    expect(await order()).toEqual(["shipping", "images", "node"]);
    await page.mouse.up();
    await expect.poll(order).toEqual(["node", "shipping", "images"]);
    await shows("node*");
  });
});
