/*
 * Drives the built page in a real browser against a real PostgreSQL server. The page's calls go
 * through a scripted bridge: those about the database are answered by the database browser, the
 * rest by fixed records. Before each test the table is made anew and the page is opened on it, so
 * a test can edit through the grid and then ask the server directly what was stored. Some tests
 * swap a single bridge answer to delay a reply, refuse it or lose it.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import { type DatabaseServer, startPostgres } from "#test/database-servers.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
/**
 * This is 2^53 + 1. As a JavaScript number it would round to 9007199254740992, the key of the
 * other row, so it has to stay text all the way.
 */
const ID = "9007199254740993";

/** A value of every kind, beside a row whose key differs only beyond what a number holds. */
const HATS = `CREATE TABLE hats (
  id bigint PRIMARY KEY, made int NOT NULL CHECK (made > 0), price numeric(30,12), sold timestamptz, day date, clock time,
  bytes bytea, tags text[], doc jsonb, note text, blank text, worn boolean, span interval, big bigint
)`;
/**
 * The values are picked to break under a careless conversion: a price with 29 digits,
 * microseconds, an array with a comma, quotes and a NULL inside, 2.50 with its trailing zero, a
 * note that ends in a space, an empty text that is not NULL, and the largest bigint.
 */
const ROWS = `INSERT INTO hats VALUES
  (${ID}, 1, 12345678901234567.123456789012, '2026-06-03 08:14:09.123456+02', '2026-06-03', '08:14:09.5',
    '\\xdeadbeef', ARRAY['a', 'b,c', '"d"', NULL], '{"a": [1, 2.50], "n": null}', E'two\\n lines ', '', true,
    '2 days 03:00', 9223372036854775807)`;
/**
 * Has the very key that the other one rounds to, so an update that lost precision would hit this
 * row. Its remaining columns are NULL.
 */
const NEIGHBOUR = "INSERT INTO hats (id, made) VALUES (9007199254740992, 1)";

describeWith(["Chromium", "PostgreSQL"], "the database tool", () => {
  const built = builtPage("index.html");
  let server: DatabaseServer;
  let database: ReturnType<typeof databaseBrowserOf>;
  let bridge: ScriptedBridge;
  let page: Page;

  beforeAll(async () => {
    server = await startPostgres();
    database = databaseBrowserOf({ url: server.url });
  });
  // When the server failed to start there is nothing to end, hence the optional call.
  afterAll(() => server?.end());

  beforeEach(async () => {
    // The order matters: the old table goes first, then the table is created and both rows are put
    // in, one statement at a time.
    for (const text of ["DROP TABLE IF EXISTS hats", HATS, ROWS, NEIGHBOUR]) await run(text);
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD }, []) }),
      "environment.summary": () => ({ apps: [], workspaceContainer: "running", runtime: "full", asleep: false }),
      "dbBrowser.connections": (request) => database("connections", request),
      "dbBrowser.catalog": (request) => database("catalog", request),
      "dbBrowser.describe": (request) => database("describe", request),
      "dbBrowser.rows": (request) => database("rows", request),
      "dbBrowser.count": (request) => database("count", request),
      "dbBrowser.mutate": (request) => database("mutate", request),
    });
    // The bridge is attached while the page is being prepared, since the app needs its answers as
    // it starts.
    page = await built.open({ prepare: (opened) => bridgePage(opened, bridge) });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await button("Database").click();
    await button("Maximize").click();
    await page.getByRole("button", { name: "hats" }).click();
    // Only when a cell of the wanted row is drawn may a test begin to use the grid.
    await cell("made").waitFor();
  });

  // Goes past the page straight to the database. It throws on any status but ok, so a failed setup
  // or check can't pass unnoticed.
  async function run(text: string) {
    const answer = await database("query", { text, mode: "run" });
    if (answer.status !== "ok") throw new Error(JSON.stringify(answer));
    return answer.result;
  }
  // The server itself turns the key and the whole row into text, so a comparison sees every digit
  // and space as the server writes them.
  const stored = () => run("SELECT id::text, (h.*)::text AS all FROM hats h ORDER BY id");
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  // Finds the row by its visible key and the cell by its column name within the cell's JSON id.
  // The quotes around the name keep a column from matching one whose name merely contains it.
  const cell = (column: string, id = ID) =>
    page.getByRole("row").filter({ hasText: id }).locator(`[data-grid-cell*='"${column}"']`);
  const changes = () => page.getByLabel("What saving runs").innerText();
  // Suits the fields that Enter closes; editors with a Stage button are handled in the tests
  // themselves.
  async function edit(column: string, text: string) {
    await cell(column).dblclick();
    await page.getByLabel(`${column} value`).fill(text);
    await page.keyboard.press("Enter");
  }

  test("a value of any kind stays as it is when it is only looked at, and an edit changes nothing else", async () => {
    const before = await stored();
    for (const column of [
      "made",
      "price",
      "sold",
      "day",
      "clock",
      "bytes",
      "tags",
      "doc",
      "note",
      "blank",
      "span",
      "big",
    ]) {
      // Opens the editor and closes it again without typing. Some editors close with Stage, the
      // others with Enter, and the next column waits until no field has the focus.
      await cell(column).dblclick();
      const stage = button("Stage");
      await page.locator("input:focus, textarea:focus").waitFor();
      if (await stage.isVisible()) await stage.click();
      else await page.keyboard.press("Enter");
      await expect.poll(() => page.locator("input:focus, textarea:focus").count()).toBe(0);
    }
    // If a value had come back from its editor in another form, it would now count as a change.
    expect(await page.getByText("not saved").count()).toBe(0);

    // One less than the largest bigint, which a number could not tell from it. The statement shown
    // must therefore carry both the value and the key digit by digit.
    await edit("big", "9223372036854775806");
    expect(await changes()).toBe(`UPDATE "public"."hats" SET "big" = '9223372036854775806' WHERE "id" = '${ID}'`);
    await button("Save changes").click();
    await page.getByText("Updated 1 in public.hats").waitFor();
    // The expected state is the earlier one with only this value replaced in its JSON text. The
    // elapsed time differs between runs, so any number will do there.
    const after = JSON.stringify(before).replace("9223372036854775807", "9223372036854775806");
    expect(await stored()).toEqual({ ...JSON.parse(after), elapsedMs: expect.any(Number) });
  });

  test("a text that is pasted into a cell keeps its lines", async () => {
    await cell("doc").click();
    await page.locator(`[data-grid-cell*='"blank"']`).last().dblclick();
    // The paste event is built by hand, with its own clipboard data, so the test does not depend
    // on the system clipboard.
    await page.getByLabel("blank value").evaluate((field) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", "Ann Lee\n12 Elm Road");
      field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    });
    // A single-line input can't hold a line break, so the editor has to become a textarea before
    // the text is staged.
    await page.locator("textarea:focus").waitFor();
    await button("Stage").click();
    await button("Save changes").click();
    await page.getByText("Updated 1 in public.hats").waitFor();
    expect(await run(`SELECT blank FROM hats WHERE id = ${ID}`)).toMatchObject({
      rows: [{ blank: "Ann Lee\n12 Elm Road" }],
    });
  });

  test("the wheel over a number that is edited does not count it down", async () => {
    await cell("price").dblclick();
    const field = page.getByLabel("price value");
    // Read before the wheel turns and compared at the end: all digits must be there, and closing
    // the editor must leave no change behind.
    const before = await field.inputValue();
    await field.hover();
    await page.mouse.wheel(0, 100);
    await page.keyboard.press("Enter");
    await expect.poll(() => field.count()).toBe(0);
    expect([before, await page.getByText("not saved").count()]).toEqual(["12345678901234567.123456789012", 0]);
  });

  test("a new row can be begun before the others are there", async () => {
    // The real answer is held back by a promise, so the rows are still on their way when the new
    // row is begun. It is let go only after the click.
    const read = bridge.answers["dbBrowser.rows"]!;
    const loaded = Promise.withResolvers<void>();
    bridge.answers["dbBrowser.rows"] = async (request) => {
      await loaded.promise;
      return read(request);
    };
    await page.reload();
    await page.getByRole("button", { name: "hats" }).click();
    await button("Row").click();
    loaded.resolve();
    await page.getByLabel("id value").waitFor();
  });

  test("what the server refuses stays, and is saved once it is mended", async () => {
    // Zero breaks the check made > 0. The deletion of the other row is staged beside it, and the
    // refusal has to leave both undone.
    await edit("made", "0");
    await cell("made", "9007199254740992").hover();
    await page.getByRole("row").filter({ hasText: "9007199254740992" }).getByLabel("Row actions").click();
    await page.getByRole("menuitem", { name: "Delete row…" }).click();
    await button("Save changes").click();
    await page.getByText("Nothing was saved").waitFor();
    await page.getByText('violates check constraint "hats_made_check"').waitFor();
    // With 3 the check holds, and the deletion that was kept goes through in the same save, which
    // leaves one row.
    await edit("made", "3");
    await button("Save again").click();
    await page.getByText("Updated 1, deleted 1 in public.hats").waitFor();
    expect(await run("SELECT id::text, made FROM hats")).toMatchObject({ rows: [{ id: ID, made: 3 }] });
  });

  test("a document is not saved over what an app wrote into it after the edit began", async () => {
    await cell("doc").dblclick();
    await page.getByLabel("doc JSON").fill('{"a": 3}');
    await button("Stage").click();
    // Plays the app that writes meanwhile. The operator || adds b to the stored document, and the
    // new note gives the page something visible to wait for once the rows are read again.
    await run(`UPDATE hats SET doc = doc || '{"b": 1}', note = 'newer' WHERE id = ${ID}`);
    await button("Read again").click();
    await page.getByText("newer").waitFor();
    await button("Save changes").click();
    await page.getByText("may have been changed or deleted by someone else").waitFor();
    // That b is still there proves that the staged document did not replace the newer one.
    expect(await run(`SELECT doc->'b' AS b FROM hats WHERE id = ${ID}`)).toMatchObject({ rows: [{ b: 1 }] });
  });

  test("what another window saved is no change any more", async () => {
    await edit("made", "7");
    // A page of the same browser context shares its local storage with the first, and here it gets
    // the same bridge too. The staged change is thus there to be saved without being typed again.
    const other = await page.context().newPage();
    other.setDefaultTimeout(PATIENCE_MS);
    await bridgePage(other, bridge);
    await other.goto(page.url());
    await other.getByRole("button", { name: "Save changes" }).click();
    await other.getByText("Updated 1 in public.hats").waitFor();
    await page.getByText("1 change not saved").waitFor({ state: "detached" });
  });

  test("changes outlive the window, a database that stops, and an answer that is lost", async () => {
    await edit("made", "7");
    await page.getByText("1 change not saved").waitFor();
    await page.reload();
    await expect.poll(changes).toContain(`"made" = '7'`);

    // Keeps the real answer, which the last step needs. First come a stopped service, then a
    // failure with an unknown outcome; the change has to survive both, and a reload after each
    // kind of wait.
    const save = bridge.answers["dbBrowser.mutate"]!;
    bridge.answers["dbBrowser.mutate"] = () => ({ status: "service-stopped", service: "db" });
    await button("Save changes").click();
    await page.getByText("The service db is stopped.").waitFor();
    bridge.answers["dbBrowser.mutate"] = () => fail("failed", "The local controller stopped.", "unknown");
    await button("Save again").click();
    await page.getByText("Perhaps saved").waitFor();
    await page.reload();
    await page.getByText("Perhaps saved").waitFor();

    // The save really happens, but the page is told that it failed. The page has to find out by
    // itself that the database already holds the changes.
    bridge.answers["dbBrowser.mutate"] = async (request) => {
      await save(request);
      return fail("failed", "The local controller stopped.", "unknown");
    };
    await button("Save again").click();
    await page.getByText("The changes are saved in public.hats").waitFor();
    expect(await page.getByLabel("Changes not saved").count()).toBe(0);
    // Sorted by key, the neighbour comes first with its untouched 1, then the edited row with 7.
    expect(await run("SELECT made FROM hats ORDER BY id")).toMatchObject({ rows: [{ made: 1 }, { made: 7 }] });
  });
});
