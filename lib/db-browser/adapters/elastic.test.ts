/*
 * Runs the database browser against a search engine started for the test, and checks both what the
 * browser answers and what the engine then holds. Most tests open their own shop of three
 * documents, ask for one action through "ask", and compare the reply. Tests that write also look
 * at the stored documents as text, or at the list of writes the engine received, since a good
 * reply alone would not show that nothing else was touched. One test needs no engine, because it
 * only looks at the text of the edits.
 */
import { expect, test } from "vitest";
import type { DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import { startSearchEngine } from "#test/search-engine.ts";
import { changeStatements } from "../change-statements.ts";

const table = { schema: null, name: "shop" };
/**
 * Differs from run to run, but toEqual needs something under this key.
 */
const elapsedMs = expect.any(Number);

/**
 * Kept as text, because JavaScript can't hold these numbers: as a number, 9007199254740993 would
 * become 9007199254740992 before the test began.
 */
const ANN = '{"name":"Ann Lee","total":9007199254740993,"at":{"city":"Oslo","zips":[9007199254740995,1]}}';
/**
 * ANN as a row: objects become dotted names, a list stays one cell, and only the numbers too long
 * for JavaScript turn into texts. The 1 beside such a number stays a number.
 */
const ANN_ROW = {
  _id: "a",
  _score: 1,
  name: "Ann Lee",
  total: "9007199254740993",
  "at.city": "Oslo",
  "at.zips": ["9007199254740995", 1],
};

/**
 * A new engine for each call, so no test sees the writes of another. The names are chosen for
 * their edge cases: a document called "..", and an alias and an index that start with a point.
 */
async function openShop() {
  const engine = await startSearchEngine({
    shop: {
      mapping: {
        properties: {
          name: { type: "text", fields: { raw: { type: "keyword" } } },
          total: { type: "long" },
          at: { properties: { city: { type: "keyword" }, zips: { type: "long" } } },
        },
      },
      aliases: ["store", ".hidden"],
      documents: { a: ANN, b: '{"name":"Bo Dahl","total":5}', "..": '{"name":"Cy","total":50}' },
    },
    ".tasks": { mapping: {}, documents: {} },
  });
  // The slash at the end is deliberate: esUrlExport has to cut it, as each path brings its own.
  const ask = databaseBrowserOf({ url: `${engine.url}/`, variable: "ELASTICSEARCH_URL" });
  return { ...engine, ask };
}

test("shows indices, aliases and what a mapping says", async () => {
  const { ask } = await openShop();
  // toEqual allows no further entries, so this also proves that ".hidden" and ".tasks" are left
  // out.
  expect(await ask("catalog")).toEqual({
    status: "ok",
    entries: [
      { schema: null, name: "shop", kind: "index", estimatedRows: 3, health: "yellow" },
      { schema: null, name: "store", kind: "alias", estimatedRows: null, aliasOf: "shop" },
    ],
  });
  // "at" is missing from the list because an object without a type is shown through its children.
  // The lengths must agree, so an extra column would fail.
  const types = ["_id keyword", "_score float", "name text", "total long", "at.city keyword", "at.zips long"];
  expect(await ask("describe", { table })).toMatchObject({
    description: {
      kind: "index",
      columns: types.map((column) => ({ name: column.split(" ")[0], type: column.split(" ")[1] })),
      identity: { kind: "document-id", columns: ["_id"] },
      settings: { number_of_shards: "1" },
    },
  });
  expect(await ask("describe", { table: { schema: null, name: "gone" } })).toEqual({
    status: "engine-error",
    message: "elasticsearch: no such index [gone]",
  });
});

// Pages count from 0: page 2 with one row each skips "a" and "b", and ".." is the last. The final
// filter has no value, so it is dropped and every document is found.
test.each([
  [{ pageSize: 1 }, ["a"], true],
  [{ pageSize: 1, page: 2 }, [".."], false],
  [{ search: " Dahl " }, ["b"], false],
  // Whole values are in the sub-field.
  [{ filters: [{ column: "name", op: "equals", value: "Ann Lee" }] }, ["a"], false],
  [{ filters: [{ column: "name", op: "contains", value: "Lee" }] }, ["a"], false],
  [{ filters: [{ column: "name", op: "in", value: "Cy, Bo Dahl," }] }, ["b", ".."], false],
  [{ filters: [{ column: "total", op: "gt", value: "5" }] }, ["a", ".."], false],
  [{ filters: [{ column: "at.city", op: "isNull" }] }, ["b", ".."], false],
  [{ filters: [{ column: "at.city", op: "equals" }] }, ["a", "b", ".."], false],
])("finds the documents of %j", async (query, ids, hasMore) => {
  const { ask } = await openShop();
  // Only the ids are compared, but their order and number count too.
  const rows = ids.map((_id) => ({ _id }));
  expect(await ask("rows", { table, query })).toMatchObject({ status: "ok", result: { rows, hasMore } });
});

test("a change leaves everything else as it is stored, long numbers too", async () => {
  const { ask, documents } = await openShop();
  expect(await ask("rows", { table, query: { pageSize: 1 } })).toMatchObject({ result: { rows: [ANN_ROW], total: 3 } });
  // "shown" still has its _score, as a row sent back from the grid would. A replace has to drop
  // it, while checkedFields refuses that name in an insert or an update.
  const { _id, ...shown } = ANN_ROW;
  // The long numbers go in as texts. The mapping calls these fields "long", so exactNumbers has to
  // send them as bare numbers again.
  const ops: DbRowOp[] = [
    { op: "replace", key: { _id }, values: { ...shown, name: "Ann" } },
    { op: "update", key: { _id: "b" }, patch: { total: "9007199254740997", "at.city": "Rome" } },
    // Nothing may take this name for the folder above.
    { op: "delete", key: { _id: ".." } },
    { op: "insert", values: { name: "Di" } },
  ];
  // What is read back after a save comes from the document itself, not from a search, so it has no
  // score.
  const { _score, ...row } = ANN_ROW;
  expect(await ask("mutate", { table, ops })).toEqual({
    status: "ok",
    result: {
      replaced: [{ key: { _id }, row: { ...row, name: "Ann" } }],
      updated: [
        { key: { _id: "b" }, row: { _id: "b", name: "Bo Dahl", total: "9007199254740997", "at.city": "Rome" } },
      ],
      deleted: [{ _id: ".." }],
      inserted: [{ _id: "made-2", name: "Di" }],
      elapsedMs,
    },
  });
  // Compared as text, since parsing would round the long numbers and hide a loss. That "a" and "b"
  // are still here shows that deleting ".." reached just that document.
  expect(documents("shop")).toEqual({
    a: ANN.replace("Ann Lee", "Ann"),
    b: '{"name":"Bo Dahl","total":9007199254740997,"at":{"city":"Rome"}}',
    "made-2": '{"name":"Di"}',
  });
});

test("writes only what was changed of a document, with objects whole", async () => {
  const { ask, documents } = await openShop();
  // Has a point in a name at the top and in a name inside "visits", which a row shows differently:
  // "visits" stays one cell with its object whole.
  const log = { "log.level": "info", visits: { "a.b": 5, c: 1 }, name: "Ann", at: { city: "Oslo" }, shipped: true };
  // Stored through the console, because an edit would turn "log.level" into a "level" within
  // "log".
  await ask("query", { text: `PUT /shop/_doc/log\n${JSON.stringify(log)}`, mode: "run" });
  const stored = () => JSON.parse(documents("shop")["log"]!);
  const key = { _id: "log" };
  // The row as it was before the edit. It lacks "shipped", so the save can't know of that field
  // and has to leave it alone.
  const before = { ...key, _score: 1, "log.level": "info", visits: log.visits, name: "Ann", "at.city": "Oslo" };
  // Against "before", this changes "visits" and "name" and takes "at.city" away. "log.level" is
  // the same in both, so it is not sent and its point does not stop the save.
  const values = { "log.level": "info", visits: { "a.b": 6 }, name: "Di" };
  expect(await ask("mutate", { table, ops: [{ op: "replace", key, values, before }] })).toMatchObject({
    result: { replaced: [{ row: { shipped: true, visits: { "a.b": 6 } } }] },
  });
  // "at" has to go entirely, not stay behind as an empty object. "visits" loses its "c", which a
  // partial document would have kept.
  const { at: _at, ...left } = log;
  expect(stored()).toEqual({ ...left, ...values });

  const { "log.level": _level, ...withoutLevel } = values;
  // Three ways to touch "log.level": setting it, removing it, and replacing the document without a
  // "before", where every name counts as set. In each, the script finds the dotted name in the
  // stored document and stops before it writes.
  for (const op of [
    { op: "update", key, patch: { "log.level": "warn" } },
    { op: "replace", key, values: withoutLevel, before: values },
    { op: "replace", key, values },
  ]) {
    expect(await ask("mutate", { table, ops: [op] })).toMatchObject({
      status: "partial",
      message: "A field of this document has a point in its name, so it can't be edited here.",
    });
  }
  expect(stored()).toEqual({ ...left, ...values });
});

test("tells what each edit will send", () => {
  // Has no mapping, so no field counts as numeric and texts are sent as they are.
  const description: DbTableDescription = {
    table,
    kind: "index",
    columns: [{ name: "_id", type: "keyword", nullable: false, default: null, primaryKey: true, references: null }],
    primaryKey: ["_id"],
    indexes: [],
    identity: { kind: "document-id", columns: ["_id"] },
  };
  const ops: DbRowOp[] = [
    { op: "update", key: { _id: "a b" }, patch: { "at.city": "Rome" } },
    { op: "delete", key: { _id: "b" } },
  ];
  // The space in the id is escaped, the dotted name becomes an object, and a delete has no second
  // line.
  expect(changeStatements("opensearch", table, ops, description)).toEqual([
    'POST /shop/_update/a%20b?refresh=true\n{"doc":{"at":{"city":"Rome"}}}',
    "DELETE /shop/_doc/b?refresh=true",
  ]);
});

test("stops at the first document that is gone, and says what was done", async () => {
  const { ask, documents } = await openShop();
  // The second delete finds "b" already gone, which ends the script, so the third is never sent.
  const ops: DbRowOp[] = [
    { op: "delete", key: { _id: "b" } },
    { op: "delete", key: { _id: "b" } },
    { op: "delete", key: { _id: "a" } },
  ];
  // failedOp counts from 0, so 1 is the second edit. The first stays done and is reported as such.
  expect(await ask("mutate", { table, ops })).toEqual({
    status: "partial",
    result: { updated: [], deleted: [{ _id: "b" }], inserted: [], elapsedMs },
    message: 'Document "b" no longer exists.',
    failedOp: 1,
  });
  expect(Object.keys(documents("shop"))).toEqual(["a", ".."]);
});

test("saves more than fits an argument of a program", async () => {
  const { ask, documents } = await openShop();
  // Each "(" takes three bytes once escaped, and the id is in two of the five lines of an edit.
  // That makes about 3000 bytes for each edit and 150,000 for all 50, above the 131,072 that Linux
  // allows for one argument. The ids stay within the limit of 512 bytes, as this counts them
  // unescaped.
  const ops = Array.from({ length: 50 }, (_, at): DbRowOp => {
    return { op: "replace", key: { _id: `${at}${"(".repeat(500)}` }, values: { at } };
  });
  expect(await ask("mutate", { table, ops })).toMatchObject({ status: "ok" });
  // A replace without "before" is a PUT, which creates what does not exist: 3 documents and 50 new
  // ones.
  expect(Object.keys(documents("shop"))).toHaveLength(53);
});

// The limit for an id counts bytes, not characters: 171 euro signs of three bytes each make 513,
// one too many.
test.each<[op: DbRowOp, message: string]>([
  [{ op: "update", key: { _id: "a" }, patch: {} }, "An update needs at least one changed field."],
  [{ op: "insert", values: { _id: "x" } }, `"_id" is engine metadata and can't be edited.`],
  [{ op: "insert", values: { " ": 1 } }, "A field name can't be blank."],
  [{ op: "insert", values: { "a..b": 1 } }, 'Unsupported field name: "a..b"'],
  [
    { op: "insert", values: { at: 1, "at.city": 2 } },
    'Field "at.city" conflicts with another field in the same change.',
  ],
  [{ op: "delete", key: { _id: "€".repeat(171) } }, 'That document "_id" is longer than Elasticsearch allows.'],
])("refuses all edits for %j", async (op, message) => {
  const { ask, writes } = await openShop();
  // The good delete comes first on purpose. All edits are compiled before any is sent, so a bad
  // one later in the list must keep this one from running too.
  const ops = [{ op: "delete", key: { _id: "b" } }, op];
  expect(await ask("mutate", { table, ops })).toEqual({ status: "engine-error", message });
  expect(writes).toEqual([]);
});

const NOT_TRIED = { count: 0, tag: "no dry run for this request" };

/** Requests that write, some of which look as if they only read. */
test.each([
  ["DELETE /shop/_doc/a", { count: 1 }, { count: 1, tag: "deleted" }],
  ["PUT /shop/_doc/_search\n{}", { count: 1 }, { count: 1, tag: "created" }],
  ["POST /shop/_doc/_search\n{}", { count: 1 }, { count: 1, tag: "created" }],
  ["POST /shop/_doc?x=/_search\n{}", { count: 1 }, { count: 1, tag: "created" }],
  ["POST /shop/_doc#/_search\n{}", { count: 1 }, { count: 1, tag: "created" }],
  ["DELETE /shop", NOT_TRIED, { count: 0, tag: "acknowledged" }],
  ['POST /shop/_bulk\n{"index":{}}\n\n{"total":1}', NOT_TRIED, { count: 1 }],
  ["post /shop/_delete_by_query?conflicts=proceed", { count: 3 }, { count: 3 }],
  ["POST /shop/_delete_by_query?q=total:5", { count: 1 }, { count: 1 }],
  ['POST /store/_delete_by_query\n{"query":{"term":{"total":9007199254740993}}}', { count: 1 }, { count: 1 }],
])("%s writes only when it is run", async (text, tried, done) => {
  // The dry run and the real run use the same engine, so anything the first wrote would show in
  // the second.
  const { ask, writes } = await openShop();
  const result = { kind: "affected", elapsedMs };
  expect(await ask("query", { text, mode: "dryRun" })).toEqual({
    status: "ok",
    result: { ...result, committed: false, ...tried },
  });
  expect(writes).toEqual([]);
  expect(await ask("query", { text, mode: "run" })).toEqual({
    status: "ok",
    result: { ...result, committed: true, ...done },
  });
  // Counts requests, not documents: a delete by query that removes all three is still one write.
  expect(writes).toHaveLength(1);
});

test("one request reaches one document, whatever its path looks like", async () => {
  const { ask, documents } = await openShop();
  await ask("query", { text: "PUT /shop/_doc/[1-3]\n{}", mode: "run" });
  // The brackets have to arrive as part of one id; documents called "1", "2" and "3" would mean
  // that curl had expanded them.
  expect(Object.keys(documents("shop"))).toEqual(["a", "b", "..", "[1-3]"]);
});

test.each([
  ["POST /_all/_search", { kind: "rows", total: 3 }],
  ['POST /shop/_search\n{"size":1}', { kind: "rows", rows: [ANN_ROW], total: 3, hasMore: false }],
  ['GET /shop/_search\n{"query":{"term":{"name":"x"}}}', { kind: "rows", columns: ["_id", "_score"], rows: [] }],
  ["HEAD /gone", { kind: "raw", text: "HTTP 404" }],
  ["GET /shop/_count", { kind: "raw", text: '{\n  "count": 3\n}' }],
])("%s shows its answer at once", async (text, result) => {
  const { ask } = await openShop();
  // A request that only reads gives its real answer even in a dry run. A search without hits keeps
  // its two metadata columns, and a HEAD, which has no body, shows its status.
  expect(await ask("query", { text, mode: "dryRun" })).toMatchObject({ status: "ok", result });
});

test.each([
  [" \n ", "There is nothing to run."],
  ["GET", "Start with a method and a path, e.g. `GET /my-index/_search`."],
  ["PATCH /shop", "PATCH is not a method this console runs."],
  ["GET shop", 'A path starts with "/": "shop"'],
  ["GET /$(id)", 'That path has characters this console will not send: "/$(id)"'],
  ["GET /gone/_count", "elasticsearch: no such index [gone]"],
  ['GET /shop/_search\n{"query":{"query_string":{"query":"/"}}}', "elasticsearch: Failed to parse query [/]"],
])("%j is refused", async (text, message) => {
  const { ask } = await openShop();
  // Asked as a real run, so the dry run has no part in the refusal. Messages that begin with
  // "elasticsearch:" carry the engine's own reason. "$(id)" matters because esCurlLine puts a path
  // in double quotes, where bash would still run it.
  expect(await ask("query", { text, mode: "run" })).toEqual({ status: "engine-error", message });
});

test("tells which line of a bulk request is wrong", async () => {
  const { ask } = await openShop();
  expect(await ask("query", { text: "POST /_bulk\n{}\n\n{", mode: "run" })).toMatchObject({
    message: expect.stringMatching(/^Line 2 of the bulk body is not valid JSON: /),
  });
});
