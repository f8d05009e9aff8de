/*
 * Works the database tool in Chromium by keyboard: moving through a large table, editing cells of
 * several types, and running a write from the console. Each test begins with open, which scripts a
 * database and sets the page that the helpers share, so none of them can be used before it. Keys
 * go to the element in focus, and a test follows them by asking which cell has it.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { DbRow } from "#shared/db-browser/types.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import type { ScriptedAnswers } from "#test/scripted-bridge.ts";
import { column, scriptedDatabase } from "#test/scripted-databases.ts";

describeWith("Chromium", "the database tool, without a pointer", () => {
  const built = builtPage("index.html");
  let page: Page;

  async function open(columns: ReturnType<typeof column>[], rows: DbRow[], answers: ScriptedAnswers = {}) {
    const database = scriptedDatabase({ columns, rows, answers });
    page = await built.open({ viewport: { width: 1_400, height: 800 }, prepare: database.prepare });
    await database.open(page);
    return database;
  }
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  /** Row and column of the cell that has the focus. */
  const cell = () =>
    page.evaluate(() => {
      // The id is a JSON array whose first part is dropped and the rest joined, as in "[0] id".
      // The row is named by its id and not by its position: the single row of the second test has
      // id 1 and is "[1]". Outside the cells the answer is null.
      const id = (document.activeElement as HTMLElement).dataset["gridCell"];
      return id ? JSON.parse(id).slice(1).join(" ") : null;
    });
  // Focus can move after the key press has returned, so the cell is polled and not read once.
  const stands = (where: string) => expect.poll(cell).toBe(where);

  test("arrows lead through a table of which only a part is drawn, and one Tab out of it", async () => {
    const names = ["id", ...Array.from({ length: 199 }, (_, index) => `c${index + 1}`)];
    // Each row holds its own index in every column, so here a row's id is also its position.
    const rows = Array.from({ length: 50 }, (_, id) => Object.fromEntries(names.map((name) => [name, id])));
    await open(
      names.map((name) => column(name, "integer")),
      rows,
    );
    await page.getByRole("button", { name: "Filter" }).focus();
    await press("Tab", "Tab");
    await stands("[0] id");
    await press("End");
    await stands("[0] c199");
    await press("ArrowLeft");
    await stands("[0] c198");
    await press("ArrowDown");
    await stands("[1] c198");
    // 50 rows of 200 columns would be 10,000 cells. Fewer than 1,500 in the document shows that
    // only a part is drawn.
    expect(await page.locator("td").count()).toBeLessThan(1_500);

    // What the person scrolls away from goes on from where it was.
    await page.locator(".cell-table").evaluate((table) => table.parentElement!.scrollTo(0, 1_200));
    await press("ArrowDown");
    await stands("[2] c198");
    await press("Home");
    await stands("[2] id");
    // If each cell were a stop for Tab, two presses would end in c2, still within the table.
    await press("Tab", "Tab");
    await expect.poll(() => page.evaluate(() => document.activeElement!.closest("table"))).toBeNull();
  });

  test("each value is edited in its own way, and keeps what its field can't show", async () => {
    // Text fields in a browser normalise line breaks, so "\r\n" can't come back from one
    // unchanged.
    const two = "two\r\nlines";
    await open(
      [
        column("id", "integer"),
        column("qty", "integer", { nullable: false }),
        column("price", "numeric"),
        column("paid", "boolean"),
        column("note", "text"),
        column("at", "timestamp"),
        column("meta", "jsonb"),
      ],
      [{ id: 1, qty: 1, price: 5, paid: true, note: two, at: "infinity", meta: { a: 1 } }],
    );
    const texts = () => page.locator("tbody tr").first().locator("[data-grid-cell]").allInnerTexts();
    // Counted from zero, this is the cell of qty.
    await page.locator("[data-grid-cell]").nth(1).focus();
    await press("Enter");
    await page.keyboard.type("1.5");
    await press("Enter");
    await page.getByRole("alert").getByText("qty takes a whole number.").waitFor();
    // Two Backspaces turn "1.5" back into "1", the value that was there, so Tab can leave the
    // field. It leads on to price, where the next keys are typed.
    await press("Backspace", "Backspace", "Tab");
    // Half a number is no NULL.
    await page.keyboard.type("1e");
    await press("Enter");
    await page.getByRole("alert").getByText("price takes a number.").waitFor();
    // Escape drops the half number and gives the focus back to the cell, which still holds 5.
    await press("Escape");
    await stands("[1] price");
    await press("ArrowRight", "F2");
    await page.getByRole("option", { name: "NULL" }).waitFor();
    // This is the one edit that is meant to last: true becomes false. The list must be open before
    // the arrow is pressed, hence the wait for an option.
    await press("ArrowDown", "Enter");
    await stands("[1] paid");
    await press("ArrowRight", "Enter");
    await page.getByRole("textbox", { name: "note value" }).waitFor();
    await press("Tab", "Tab", "Enter");
    await stands("[1] note");
    // A date field has no way to show "infinity". Opening and closing the editor must leave it as
    // it is.
    await press("ArrowRight", "Enter");
    await press("Enter");
    await stands("[1] at");
    await press("ArrowRight", "Enter");
    // An opening bracket alone is no JSON, so staging it is refused and Escape gives it up.
    await page.getByRole("textbox", { name: "meta JSON" }).fill("[");
    await page.getByRole("button", { name: "Stage" }).press("Enter");
    await page.getByRole("alert").getByText("Not valid JSON").waitFor();
    await press("Escape");
    await stands("[1] meta");
    // Only paid differs from the row as it was opened. The refused entries have left nothing
    // behind.
    expect(await texts()).toEqual(["1", "1", "5", "false", "two lines", "infinity", '{"a":1}']);
    await page.getByText("1 change not saved").waitFor();
  });

  test("a write in the console waits for a yes, and the drawer keeps what was written", async () => {
    // Collects the mode of each query in the order sent. The answer counts as committed only for
    // "run", so the first one is a write that still waits.
    const modes: string[] = [];
    const database = await open([column("id", "integer")], [{ id: 1 }], {
      "dbBrowser.query": ({ mode }) => {
        modes.push(mode);
        return {
          status: "ok",
          result: { kind: "affected", count: 14, committed: mode === "run", elapsedMs: 1 },
        };
      },
    });
    await page.getByRole("button", { name: "Console" }).press("Enter");
    const editor = page.getByRole("textbox", { name: "Statement" });
    await editor.focus();
    await page.keyboard.type("delete from orders");
    await press("ControlOrMeta+Enter");
    await page.getByText("14 rows would change").waitFor();

    // Goes over to the other tab and on again while the write is waiting. The button that confirms
    // it must still be there afterwards.
    await page.getByRole("tab", { name: "Console" }).focus();
    await press("ArrowRight");
    await page.getByText("Ask the database is not available").waitFor();
    await press("ArrowRight");
    const height = () =>
      page.getByRole("region", { name: "Console and Ask" }).evaluate((drawer) => drawer.getBoundingClientRect().height);
    await page.getByRole("separator", { name: "Resize the console" }).focus();
    for (let step = 0; step < 12; step++) await press("ArrowDown");
    // The layout may follow the keys with a delay, so the height is polled until it measures 200
    // pixels.
    await expect.poll(height).toBe(200);

    // Calls made up to here are left out below. A read of the rows from when the table was opened
    // would otherwise pass for the one that must follow the write.
    const reads = database.bridge.calls.length;
    await page.getByRole("button", { name: "Run for real" }).press("Enter");
    await page.getByText("14 rows changed").waitFor();
    // One try and one real run: changing tabs and resizing sent nothing more.
    expect(modes).toEqual(["dryRun", "run"]);
    await expect
      .poll(() => database.bridge.calls.slice(reads).map(({ operation }) => operation))
      .toContain("dbBrowser.rows");
  });
});
