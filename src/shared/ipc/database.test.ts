/*
 * Checks the database browser's messages at the border between window and controller. Requests go
 * through `received`, which yields the request as parsed, with defaults filled in, or the
 * `refused` marker; replies are parsed directly. The cases sit in pairs on both sides of a limit,
 * such as 500 and 501 rows a page, so a moved limit fails a test.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { database } from "./database.ts";

const threadId = "11111111-2222-3333-4444-555555555555";
const connection = { source: "service", name: "db" };
const table = { schema: "public", name: "users" };
/**
 * What an empty query turns into: these four values are the defaults that the schema fills in.
 */
const firstPage = { filters: [], sort: null, page: 0, pageSize: 50 };
/**
 * The value is exactly as long as a filter may be; one character more is refused below.
 */
const filter = { column: "name", op: "equals", value: "x".repeat(4_000) };

test.each([
  ["nothing asked for", {}, firstPage],
  ["the largest page", { pageSize: 500 }, { ...firstPage, pageSize: 500 }],
  ["a larger page", { pageSize: 501 }, refused],
  ["an empty page", { pageSize: 0 }, refused],
  ["the page before the first", { page: -1 }, refused],
  ["ten filters", { filters: Array(10).fill(filter) }, { ...firstPage, filters: Array(10).fill(filter) }],
  ["eleven filters", { filters: Array(11).fill(filter) }, refused],
  ["a longer filter", { filters: [{ ...filter, value: "x".repeat(4_001) }] }, refused],
])("rows are read with %s", (_case, query, expected) => {
  const request = { threadId, connection, table };
  // The table above gives only the expected query, so an accepted case is wrapped in its request
  // again, while the marker is compared as it is.
  expect(received(database["dbBrowser.rows"], { ...request, query })).toEqual(
    expected === refused ? refused : { ...request, query: expected },
  );
});

test("rows are counted without a page and an order", () => {
  const request = { threadId, connection, table };
  // Unknown fields inside the query are dropped, not refused: page 3 and the sort vanish, and the
  // missing filters become an empty list.
  expect(received(database["dbBrowser.count"], { ...request, query: { search: "ada", page: 3, sort: null } })).toEqual({
    ...request,
    query: { search: "ada", filters: [] },
  });
});

/**
 * The nested list, object and null show that a cell may hold any depth of JSON.
 */
const insert = { op: "insert", values: { name: "Ada", tags: ["a", { b: null }] } };

test.each([
  ["200 edits", Array(200).fill(insert), true],
  ["201 edits", Array(201).fill(insert), false],
  ["no edit", [], false],
  ["an update without a key", [{ op: "update", patch: {} }], false],
  ["a date, which no JSON holds", [{ op: "insert", values: { at: new Date(0) } }], false],
  ["a number that is none", [{ op: "insert", values: { n: [Number.NaN] } }], false],
])("a table is edited with %s", (_case, ops, fits) => {
  const request = { threadId, connection, table, ops };
  expect(received(database["dbBrowser.mutate"], request)).toEqual(fits ? request : refused);
});

test.each([
  [{ text: "SELECT 1", mode: "dryRun" }, true],
  [{ text: "SELECT 1" }, false],
  [{ text: "", mode: "run" }, false],
  [{ text: "SELECT 1", mode: "run", page: 1 }, false],
])("the console takes %j: %j", (statement, fits) => {
  const request = { threadId, connection, ...statement };
  expect(received(database["dbBrowser.query"], request)).toEqual(fits ? request : refused);
});

// Strictness covers the top level only: a port inside the connection is dropped, the same port
// beside it refuses the request.
test.each([
  ["a field that the contract lacks", { connection: { ...connection, port: 5432 } }, { threadId, connection }],
  ["such a field beside it", { connection, port: 5432 }, refused],
  ["a database of 128 characters", { connection: { ...connection, database: "d".repeat(128) } }, expect.any(Object)],
  ["a NUL in the database", { connection: { ...connection, database: "a\0b" } }, refused],
  ["a thread that is no id", { threadId: "thread", connection }, refused],
])("a connection arrives with %s", (_case, request, expected) => {
  // The case is spread last so that its own threadId can replace the valid one.
  expect(received(database["dbBrowser.catalog"], { threadId, ...request })).toEqual(expected);
});

// `as const` keeps the names literal, without which they could not index `database`.
test.each([
  ["dbBrowser.rows", { status: "reviving" }],
  ["dbBrowser.query", { status: "engine-error", message: "syntax error" }],
  ["dbBrowser.mutate", { status: "read-only", reason: "A view cannot be edited here." }],
  ["dbBrowser.count", { status: "ok", count: 3 }],
  [
    "dbBrowser.catalog",
    { status: "ok", entries: [{ schema: null, name: "n".repeat(5_000), kind: "keyspace", estimatedRows: 1 }] },
  ],
] as const)("%s may answer %o", (name, reply) => {
  expect(database[name].reply.parse(reply)).toEqual(reply);
});
