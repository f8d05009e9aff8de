/*
 * Works the built gallery page in Chromium by keyboard and pointer, and reads the outcome from
 * focus, roles, attributes and text. Page and kit are set anew before each test, and the helpers
 * below read them when called. Menus, lists and dialogs open outside the kit's own element, so
 * tests look for their content on the whole page. Where the page needs time to settle, a test
 * polls or waits for an element before the next key, since a key sent too early would reach the
 * wrong element.
 */
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";

describeWith("Chromium", "the kit in a window", () => {
  const gallery = builtPage("kit/gallery.html");
  let page: Page;
  /** The controls at work, in the light half. */
  let kit: Locator;

  beforeEach(async () => {
    page = await gallery.open();
    kit = page.locator("main > div").first();
  });

  const press = async (...keys: string[]) => {
    // Held for a moment, as by a finger: a radio button looks whether the arrow is still down.
    for (const key of keys) await page.keyboard.press(key, { delay: 20 });
  };
  // A locator looks again at each use, so polling it follows the focus as it moves.
  const focused = () => page.locator(":focus");
  // The name has to match in full, and where several buttons share it the last one counts.
  const button = (name: string) => kit.getByRole("button", { name, exact: true }).last();

  test("every control has a name for a screen reader", async () => {
    const client = await page.context().newCDPSession(page);
    const { nodes } = await client.send("Accessibility.getFullAXTree");
    const controls = /^(button|checkbox|switch|radio|radiogroup|textbox|searchbox|combobox|tab|tablist|link)$/;
    const nameless = nodes.filter((node) => !node.ignored && controls.test(node.role?.value) && !node.name?.value);
    expect(nameless.map((node) => node.role?.value)).toEqual([]);
    // An almost empty tree would have no nameless controls either, so the page has to show that it
    // was really there.
    expect(nodes.length).toBeGreaterThan(500);
  });

  test("colours follow the Mac, unless the person has chosen", async () => {
    const ground = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor);
    const light = await ground();
    await page.emulateMedia({ colorScheme: "dark" });
    expect(await ground()).not.toBe(light);
    // The system still asks for dark here, so a light ground can only come from the attribute.
    await page.evaluate(() => document.documentElement.setAttribute("data-theme", "light"));
    expect(await ground()).toBe(light);
  });

  test("marks move while work runs, and nothing does where the person wants no motion", async () => {
    const moving = () =>
      page.evaluate(() => document.getAnimations().filter((one) => one.playState === "running").length);
    // This zero needs a page that opened with motion reduced. The same page then has to start
    // moving once the preference is lifted, which shows that there was something to hold still.
    expect(await moving()).toBe(0);
    await page.emulateMedia({ reducedMotion: "no-preference" });
    expect(await moving()).toBeGreaterThan(0);
  });

  test("a menu opens, moves past what is off, and gives the focus back", async () => {
    await button("Thread tools").focus();
    await press("Enter");
    const item = (name: string) => page.getByRole("menuitem", { name });
    const pin = page.getByRole("menuitemcheckbox", { name: "Pin" });
    await pin.waitFor();
    // Down from Pin to the entry with a submenu, right into it, and down once more inside it.
    await press("ArrowDown", "ArrowRight", "ArrowDown");
    await expect.poll(() => focused().textContent()).toContain("ledger");
    await press("ArrowLeft", "ArrowDown");
    // Archive is in the menu but off. That gives the next check its meaning: one step down went
    // past it to the entry that can be chosen.
    expect(await item("Archive").getAttribute("aria-disabled")).toBe("true");
    await expect.poll(() => focused().textContent()).toContain("Delete thread");
    await press("Escape");
    await expect.poll(() => focused().getAttribute("aria-label")).toBe("Thread tools");

    await press("Enter");
    await pin.waitFor();
    await press("Enter");
    // The menu has to be gone before the next Enter, which is meant for the button that has the
    // focus back. That Enter opens the menu again, now with Pin checked.
    await pin.waitFor({ state: "detached" });
    await press("Enter");
    await page.getByRole("menuitemcheckbox", { name: "Pin", checked: true }).waitFor();
  });

  test("a select takes the first letters of a choice", async () => {
    const select = kit.getByRole("combobox", { name: "Period" });
    await select.focus();
    await press("Enter");
    // Seeing the chosen option proves that the list is open. Only then does the letter go to the
    // list.
    await page.getByRole("option", { name: "Last 2 weeks", selected: true }).waitFor();
    await press("a", "Enter");
    expect(await select.textContent()).toContain("All time");
  });

  test("arrows choose among radio buttons, segments and tabs, and skip what is off", async () => {
    const chosen = (name: string) => kit.getByRole("radiogroup", { name }).getByRole("radio", { checked: true });
    // The focus goes to the radio button that is checked, and the arrow both moves it and chooses.
    await chosen("What should happen?").focus();
    await press("ArrowDown");
    expect(await kit.getByText("Refund them now").getByRole("radio").isChecked()).toBe(true);

    await chosen("Mode").focus();
    await press("ArrowRight", "ArrowRight");
    expect(await chosen("Mode").textContent()).toContain("Plan");

    await kit.getByRole("tab", { name: "Rows" }).focus();
    await press("ArrowRight", "ArrowRight");
    expect(await kit.getByRole("tabpanel").textContent()).toContain("Row 12");
  });

  test("a list narrows as the person types, and closes its card once they have chosen", async () => {
    await button("Model").click();
    const field = page.getByRole("combobox", { name: "Find a model" });
    await field.fill("hard");
    // The poll wants exactly one option, so the others are gone before Enter takes the one that is
    // left.
    await expect.poll(() => page.getByRole("option").allTextContents()).toEqual([expect.stringContaining("Deep")]);
    await press("Enter");
    await field.waitFor({ state: "detached" });
    // Opened again, the list has to show the earlier choice as selected, and a search without a
    // result has to say so.
    await button("Model").click();
    await page.getByRole("option", { name: "Deep", selected: true }).waitFor();
    await field.fill("nothing like it");
    await page.getByText("No matches").waitFor();
  });

  test("what opens beside a button stays in a low window, and scrolls to its last choice", async () => {
    const height = 220;
    await page.setViewportSize({ width: 1440, height });
    // Functions, because each one may open only after the one before it has closed.
    const openings = [
      () => button("Thread tools").click(),
      () => kit.getByText("Right-click here").click({ button: "right" }),
      () => kit.getByRole("combobox", { name: "Period" }).click(),
      () => button("Model").click(),
    ];
    for (const open of openings) {
      await open();
      // The role is matched by its beginning, so that menu items with a check mark count too.
      const choices = page.locator("[data-reka-popper-content-wrapper]").locator("[role^=menuitem], [role=option]");
      await choices.first().waitFor();
      await press("End");
      // The whole row has to fit: at a height of 220, a row of 30 that begins at 190 is inside,
      // and one that begins at 191 is not.
      const isInside = async (row: Locator) => {
        const { y, height: rowHeight } = (await row.boundingBox())!;
        return y >= 0 && y + rowHeight <= height;
      };
      await expect.poll(() => isInside(choices.last())).toBe(true);
      await press("Escape");
      // The selector is the same for each opening, so a list that is still closing would be taken
      // for the next one.
      await choices.first().waitFor({ state: "detached" });
    }
  });

  test("a finder goes from column to column, and what is chosen may take the focus", async () => {
    const field = page.getByRole("combobox", { name: "Search threads and actions" });
    // The marked row is not the focused one: the focus stays in the field, and the row carries an
    // attribute.
    const marked = () => page.locator("[role=option][data-highlighted]").textContent();
    await button("Find anything").click();
    await expect.poll(marked).toContain("Export March orders");
    await press("ArrowDown", "ArrowRight");
    expect(await marked()).toContain("Edit the name");
    // Two steps left, from the column on the right across the one where the search began, into the
    // column on the left.
    await press("ArrowLeft", "ArrowLeft");
    expect(await marked()).toContain("Translate the size guide");
    await field.fill("thread");
    await expect.poll(marked).toContain("Pin thread");
    // Only one column is left: the arrow is the field's own.
    await press("ArrowLeft");
    // The caret went one place back, before the last letter of "thread", so the x lands there and
    // gives "threaxd".
    await page.keyboard.type("x");
    expect(await field.inputValue()).toBe("threaxd");
    await page.getByText("No matches").waitFor();

    await press("Escape");
    await expect.poll(() => focused().textContent()).toContain("Find anything");
    await press("Enter");
    await field.fill("name");
    await expect.poll(marked).toContain("Edit the name");
    await press("Enter");
    // The chosen row moves the focus to a field of its own. Closing the finder must not pull it
    // back to the button, as Escape did above.
    await expect.poll(() => focused().getAttribute("aria-label")).toBe("Found name");
  });

  test("what comes under the pointer by a press says nothing before the pointer moves", async () => {
    // Two buttons share one place, and a click on the first puts the second there. The pointer at
    // 210, 210 lies inside both, so the element under it changes while it rests.
    await page.evaluate(() => {
      document.body.insertAdjacentHTML(
        "beforeend",
        `<div data-tooltips-at-once style="position: fixed; inset: 200px auto auto 200px; z-index: 99">
          <button data-tooltip="Before">One</button><button data-tooltip="After" hidden>Two</button></div>`,
      );
      const [before, after] = document.querySelectorAll<HTMLElement>("body > [data-tooltips-at-once] button");
      before!.onclick = () => {
        before!.hidden = true;
        after!.hidden = false;
      };
      after!.onpointerover = () => after!.setAttribute("data-reached", "");
    });
    const tooltip = page.locator("[role=tooltip]:popover-open");
    await page.mouse.move(210, 210);
    await expect.poll(() => tooltip.textContent()).toContain("Before");
    await page.mouse.down();
    await page.mouse.up();
    // The browser reports the new button under the resting pointer by itself. Without waiting for
    // that, the count of zero could be taken before the second tooltip had any cause to open.
    await page.locator("[data-reached]").waitFor();
    expect(await tooltip.count()).toBe(0);
    // Two pixels are enough: the pointer stays on the same button, but now it has really moved.
    await page.mouse.move(212, 210);
    await expect.poll(() => tooltip.textContent()).toContain("After");
  });

  test("a dialog begins at its field, keeps the focus and gives it back", async () => {
    await button("Rename…").click();
    const dialog = page.getByRole("dialog", { name: "Rename project" });
    // Comparing ids shows that the focused element is the very field that the label names.
    await expect.poll(() => focused().getAttribute("id")).toBe(await dialog.getByLabel("Name").getAttribute("id"));
    // Off, but reachable: it says what is missing.
    await press("Tab", "Tab", "Enter");
    await expect.poll(() => focused().getAttribute("aria-description")).toBe("Enter a name first.");
    expect(await page.locator("[role=tooltip]:popover-open").textContent()).toContain("Enter a name first.");
    // Two more steps lead round to the field again without leaving the dialog, as the typed word
    // shows.
    await press("Tab", "Tab");
    await page.keyboard.type("shop");
    expect(await dialog.getByLabel("Name").inputValue()).toBe("shop");
    await press("Escape");
    await expect.poll(() => focused().textContent()).toContain("Rename…");
  });

  test("a confirmation asks for the safe answer first and can be given only once", async () => {
    await button("Delete…").click();
    const dialog = page.getByRole("alertdialog", { name: "Delete this thread?" });
    await expect.poll(() => focused().textContent()).toContain("Cancel");
    await press("Tab", "Enter");
    await dialog.getByRole("button", { name: "Deleting…" }).waitFor();
    // This second Enter comes while the deletion runs. The button keeps the focus and says that it
    // is busy, and the single toast below shows that the deletion was not done twice.
    await press("Enter");
    await expect.poll(() => focused().getAttribute("aria-busy")).toBe("true");
    await dialog.waitFor({ state: "detached" });
    expect(await page.getByText("Thread deleted", { exact: true }).count()).toBe(1);
    await page.getByRole("button", { name: "Undo" }).last().click();
    await kit.getByText("deletion undone").waitFor();
  });

  test("a toast over a dialog can be used, and the dialog stays", async () => {
    await button("Delete…").click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Delete thread" }).click();
    await page.getByText("Thread deleted", { exact: true }).waitFor();
    // The confirmation has to be gone first, so that the dialog opened next is the only one under
    // the toast.
    await page.getByRole("alertdialog").waitFor({ state: "detached" });
    await button("Rename…").click();
    const dialog = page.getByRole("dialog", { name: "Rename project" });
    await dialog.waitFor();
    await page.locator("[data-sonner-toast] button", { hasText: "Undo" }).click();
    expect(await kit.getByTestId("last").textContent()).toBe("deletion undone");
    // A press on the toast is a press outside the dialog, which must not close it.
    expect(await dialog.isVisible()).toBe(true);
  });

  test("a toast changes in place, and its new time counts from then", async () => {
    // The clock is replaced before the click, so that the timers begun by it run only as far as
    // the test lets them.
    await page.clock.install();
    await button("Apply").click();
    await page.clock.runFor(300);
    await page.getByText("Applying…", { exact: true }).last().waitFor();
    await page.clock.runFor(1_000);
    await page.getByText("Applied", { exact: true }).waitFor();
    // One toast, not two: the words changed in the toast that was already there.
    expect(await page.locator("[data-sonner-toast]").count()).toBe(1);
    // By now 1,300 ms have been run off. The 6,000 here begin after the change and have to be
    // enough for the toast to go.
    await page.clock.runFor(6_000);
    await expect.poll(() => page.locator("[data-sonner-toast]").count()).toBe(0);
  });

  test("a toast's buttons leave its words the room for a line", async () => {
    const words = kit.getByText("The export of March orders finished");
    expect(await words.evaluate((text) => text.getClientRects()[0]!.height)).toBeLessThan(30);
  });

  test("the line between panes moves with the arrows", async () => {
    const line = kit.getByRole("separator", { name: "Resize" });
    // Attributes are text, so both readings become numbers before they are compared. A missing
    // attribute would read as 0 both times and fail the test.
    const before = Number(await line.getAttribute("aria-valuenow"));
    await line.focus();
    await press("ArrowRight");
    expect(Number(await line.getAttribute("aria-valuenow"))).toBeGreaterThan(before);
  });
});
