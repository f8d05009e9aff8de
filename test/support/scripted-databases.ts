/*
 * Sets up a window on a thread with one scripted PostgreSQL database and drives the page to its
 * table. The columns and rows that a test gives feed all the answers about the table, so catalog,
 * count, description and pages agree with one another. The bridge has to be connected through
 * `prepare` before `open` can find anything to click.
 */
import type { Page } from "playwright-core";
import type { DbColumn, DbRow, DbTableDescription } from "#shared/db-browser/types.ts";
import { bridgePage } from "./bridged-page.ts";
import { conversationOf } from "./conversation-snapshot.ts";
import { providerStatus } from "./provider-records.ts";
import { type ScriptedAnswers, type ScriptedBridge, scriptedBridge } from "./scripted-bridge.ts";

/**
 * Shared by the loaded conversation and the address that `open` goes to; the two have to match.
 */
const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

/**
 * A column named "id" becomes the primary key unless `more` says otherwise, in line with the key
 * that the table description names.
 */
export const column = (name: string, type: string, more: Partial<DbColumn> = {}): DbColumn => ({
  name,
  type,
  nullable: true,
  default: null,
  primaryKey: name === "id",
  references: null,
  ...more,
});

/** What the window hears of a thread with one PostgreSQL database, in which every table holds the same rows. */
function databaseAnswers(columns: readonly DbColumn[], rows: readonly DbRow[]): ScriptedAnswers {
  // Any table name gets this description. The key is fixed to "id", so the given columns should
  // include one of that name.
  const description = (name: string): DbTableDescription => ({
    table: { schema: "public", name },
    kind: "table",
    columns: [...columns],
    primaryKey: ["id"],
    indexes: [],
    identity: { kind: "primary-key", columns: ["id"] },
  });
  // Pages count from zero. With 120 rows and a page size of 50, page 1 holds rows 50 to 99 and has
  // more, since 120 > 100; page 2 holds the last 20 and has none, since 120 is not above 150. The
  // filters and sorting of a query are not applied.
  return {
    "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
    "runQueue.status": () => ({ active: [], waiting: [] }),
    "provider.status": () => providerStatus({}),
    "runtime.status": () => ({ state: "ready", message: "" }),
    "threads.list": () => [],
    "projects.list": () => [],
    "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD }, []) }),
    "environment.status": () => ({ state: "none" }),
    "dbBrowser.connections": () => {
      // The source and name here also make up the connection's id, "service:db".
      const ref = { source: "service" as const, name: "db" };
      const about = { kind: "postgres", label: "db", detail: "postgres:17.4", envVar: null, status: "ready" } as const;
      return { status: "ok", connections: [{ id: "service:db", ref, ...about }] };
    },
    "dbBrowser.catalog": () => ({
      status: "ok",
      entries: [{ schema: "public", name: "orders", kind: "table", estimatedRows: rows.length }],
    }),
    "dbBrowser.describe": ({ table }) => ({ status: "ok", description: description(table.name) }),
    "dbBrowser.count": () => ({ status: "ok", count: rows.length }),
    "dbBrowser.rows": ({ query: { page, pageSize } }) => ({
      status: "ok",
      result: {
        columns: columns.map(({ name }) => name),
        rows: rows.slice(page * pageSize, (page + 1) * pageSize),
        page,
        pageSize,
        hasMore: rows.length > (page + 1) * pageSize,
        truncatedCells: false,
        elapsedMs: 38,
      },
    }),
  };
}

type DatabaseOptions = { columns: readonly DbColumn[]; rows: readonly DbRow[]; answers?: ScriptedAnswers };

/** A window whose thread has that database. `open` brings the table up once the page is there. */
export function scriptedDatabase({ columns, rows, answers }: DatabaseOptions) {
  // A test's own answers are spread last and so replace the default for the same operation, while
  // the others stay.
  const bridge: ScriptedBridge = scriptedBridge({ ...databaseAnswers(columns, rows), ...answers });
  return {
    bridge,
    prepare: (page: Page) => bridgePage(page, bridge),
    async open(page: Page): Promise<void> {
      // Changing only the hash moves the window to the thread without reloading the page.
      await page.evaluate(`location.hash = "/thread/${THREAD}"`);
      await page.getByRole("button", { name: "Database", exact: true }).click();
      // More than one button may match, and Playwright refuses to click an ambiguous locator;
      // `first` settles on one.
      await page.getByRole("button", { name: "Maximize" }).first().click();
      await page.getByRole("button", { name: "orders" }).click();
      // Returns only once a cell is visible, so a test can work with the grid straight away.
      await page.locator("[data-grid-cell]").first().waitFor();
    },
  };
}
