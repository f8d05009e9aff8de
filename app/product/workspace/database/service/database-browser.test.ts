/*
 * Runs the database browser against mocked operations and fake timers, and checks which
 * connection, table and page stay selected as answers change or arrive out of order. Each test
 * sets `listed` through `open`, acts on the browser, lets pending answers settle, and then reads
 * its refs. The tests share the mocks and the `listed`, `holds` and `scope` variables, which is
 * why the hooks renew or stop them around each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type EffectScope, effectScope } from "vue";
import type { DbConnectionSummary, DbRowsResult } from "#shared/db-browser/types.ts";
import { type DatabaseBrowser, useDatabaseBrowser } from "./database-browser.ts";

const connection = (name: string, more: Partial<DbConnectionSummary> = {}): DbConnectionSummary => ({
  id: `service:${name}`,
  ref: { source: "service", name },
  kind: "mysql",
  label: name,
  detail: "",
  envVar: null,
  status: "ready",
  ...more,
});
const hats = { schema: null, name: "hats" };
const entry = { ...hats, kind: "table" as const, estimatedRows: null };
const pageOf = (page: number): DbRowsResult => ({
  columns: [],
  rows: [{ id: page }],
  page,
  pageSize: 50,
  hasMore: false,
  truncatedCells: false,
  elapsedMs: 1,
});

let scope: EffectScope;
let listed: DbConnectionSummary[];
/**
 * Passed to the browser as a function, so a test can flip it while the browser is in use.
 */
let holds = false;
/**
 * `describe` finds nothing by default, so a PostgreSQL table has no default order until a test
 * supplies a description.
 */
const dbBrowser = {
  connections: vi.fn(async () => ({ status: "ok" as const, connections: listed })),
  databases: vi.fn(async () => ({ status: "ok" as const, databases: ["shop"] })),
  catalog: vi.fn(async () => ({ status: "ok" as const, entries: [entry] })),
  describe: vi.fn(async () => ({ status: "not-materialized" as const })),
  count: vi.fn(async () => ({ status: "ok" as const, count: 7 })),
  rows: vi.fn(),
};

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers();
  scope = effectScope();
  holds = false;
  // Echoes the page number that was asked for, so a test can tell from the rows which request they
  // answer.
  dbBrowser.rows.mockImplementation(async ({ query }) => ({ status: "ok", result: pageOf(query.page) }));
});
afterEach(() => {
  // Ends the loaders, whose timers could otherwise ask again after the test.
  scope.stop();
  vi.useRealTimers();
});

async function open(...connections: DbConnectionSummary[]): Promise<DatabaseBrowser> {
  listed = connections;
  // The loaders register their cleanup with the active scope, so the browser has to be created
  // inside `run`.
  const browser = scope.run(() => useDatabaseBrowser({ threadId: "thread", dbBrowser, holds: () => holds }))!;
  await browser.loadConnections();
  return browser;
}
/**
 * Lets answers that are already resolved arrive without moving the clock, so the two seconds
 * before a waking sandbox is asked again don't pass.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

test("the first database that answers is shown, and stays with its table while it is listed", async () => {
  // The stopped connection is listed first, so taking simply the first one would fail here.
  const browser = await open(connection("old", { status: "stopped" }), connection("db"));
  expect(browser.selectedConnectionId.value).toBe("service:db");
  await settled();
  browser.selectTable(hats);
  await browser.reloadConnections();
  // The same id and kind only refresh the summary. The catalog isn't read again, so its count
  // stays at 1.
  expect([browser.tableId.value, dbBrowser.catalog.mock.calls.length]).toEqual(["hats", 1]);

  // The id is the same but the kind is not, which counts as another connection: the table is
  // dropped and the catalog read a second time.
  listed = [connection("db", { kind: "redis" })];
  await browser.reloadConnections();
  expect([browser.tableId.value, dbBrowser.catalog.mock.calls.length]).toEqual([null, 2]);
});

test("a table with changes stays when its sandbox sleeps, and no other takes its place", async () => {
  const file = connection("shop.db", { ref: { source: "file", path: "shop.db" } });
  const browser = await open(file);
  browser.selectTable(hats);
  holds = true;
  listed = [connection("db")];
  // `open` has already used the default answer, so this empty list goes to `loadCatalog` below.
  // Without held changes it would deselect the table.
  dbBrowser.catalog.mockResolvedValueOnce({ status: "ok", entries: [] });
  await browser.reloadConnections();
  await browser.loadCatalog();
  expect([browser.selectedConnection.value, browser.tableId.value]).toEqual([file, "hats"]);
  holds = false;
  await browser.reloadConnections();
  expect([browser.selectedConnectionId.value, browser.tableId.value]).toEqual(["service:db", null]);
});

test("the database that was asked for is shown once it is listed", async () => {
  const browser = await open(connection("db"), connection("cache"));
  // `db` is selected and still listed, yet the service asked for by name comes before it.
  await browser.openService("cache");
  expect(browser.selectedConnectionId.value).toBe("service:cache");
});

test("only the page that was asked for last is shown, also when it comes first", async () => {
  const browser = await open(connection("db"));
  browser.selectTable(hats);
  await settled();
  const slow = Promise.withResolvers<unknown>();
  // `changeQuery` asks at once, so page 1 takes this pending promise and page 2 the default
  // answer, which comes first.
  dbBrowser.rows.mockReturnValueOnce(slow.promise);
  browser.changeQuery({ page: 1 });
  browser.changeQuery({ page: 2 });
  await settled();
  // A late failure has to be dropped like a late answer, or the state would turn to an error above
  // the good rows of page 2.
  slow.reject(new Error("Too late."));
  await settled();
  expect([browser.rows.value?.page, browser.rowsState.value]).toEqual([2, { status: "ok" }]);
});

test("rows of a PostgreSQL table that was asleep come in the order of their keys", async () => {
  const browser = await open(connection("db", { kind: "postgres" }));
  browser.selectTable(hats);
  await settled();
  const identity = { kind: "primary-key", columns: ["id"] } as const;
  // Only the identity is given, since the default order is derived from nothing else. `reload`
  // must wait for it before it asks for rows.
  dbBrowser.describe.mockResolvedValueOnce({ status: "ok", description: { identity } } as never);
  await browser.reload();
  expect(dbBrowser.rows.mock.lastCall![0].query.sort).toEqual({ column: "id", direction: "asc" });
});

test("a page whose rows were deleted makes room for the last one that there is", async () => {
  const browser = await open(connection("db"));
  browser.selectTable(hats);
  await settled();
  dbBrowser.rows.mockResolvedValueOnce({ status: "ok", result: { ...pageOf(4), rows: [] } });
  browser.changeQuery({ page: 4 });
  await settled();
  // The count is 7 and a page holds 50, so the last page is ceil(7 / 50) - 1 = 0. The browser goes
  // there directly instead of stepping back through page 3.
  expect([browser.rows.value?.page, browser.query.value.page]).toEqual([0, 0]);
});

test("rows of a sandbox that is waking come by themselves, unless another table is chosen", async () => {
  const browser = await open(connection("db"));
  dbBrowser.rows.mockResolvedValueOnce({ status: "reviving" }).mockResolvedValueOnce({ status: "reviving" });
  browser.selectTable(hats);
  await settled();
  expect(browser.rowsState.value).toEqual({ status: "reviving" });
  // Runs just the timer that is waiting now. The second `reviving` answer sets another one, which
  // is still pending when the table is deselected.
  await vi.runOnlyPendingTimersAsync();
  expect([browser.rowsState.value, dbBrowser.rows.mock.calls.length]).toEqual([{ status: "reviving" }, 2]);
  browser.selectTable(null);
  await vi.runAllTimersAsync();
  // Deselecting cleared that timer, so the count of requests stays at 2 although all timers were
  // run.
  expect([browser.rowsState.value, dbBrowser.rows.mock.calls.length]).toEqual([{ status: "idle" }, 2]);
});
