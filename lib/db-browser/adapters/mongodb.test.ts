/*
 * Checks the MongoDB adapter from edit previews to queries and writes. The preview test needs no
 * server; the others start one with documents of their own, so a write in one test can't reach the
 * next. They go through "ask", as the browser would, then compare both its answer and what the
 * server holds or has been told to write. ORDER and SHOWN are the same document in two forms, as
 * stored with its exact types and as shown, and many expectations are built from that pair.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import { describeWith, mongoShellFolder } from "#test/machine.ts";
import { startMongoServer } from "#test/mongo-server.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { changeStatements } from "../change-statements.ts";
import { mongoColumns } from "./mongodb-documents.ts";

const table = { schema: null, name: "orders" };
/**
 * The duration differs from run to run, so any number passes.
 */
const elapsedMs = expect.any(Number);

/**
 * An ObjectId is written as 24 hexadecimal digits, so one repeated digit makes a valid id that is
 * easy to tell apart.
 */
const id = (digit: string) => digit.repeat(24);
const oid = (digit: string) => ({ $oid: id(digit) });
/**
 * Canonical Extended JSON holds a date as milliseconds in a text. A date without a time is parsed
 * as midnight UTC, so the machine's time zone plays no part.
 */
const day = (date: string) => ({ $date: { $numberLong: `${Date.parse(date)}` } });

/** A value of every kind. */
const ORDER = {
  _id: oid("a"),
  name: "Ann",
  price: { $numberDecimal: "19.90" },
  number: { $numberLong: "9007199254740993" },
  weight: { $numberDouble: "5.0" },
  paid: day("2027-01-01T10:30:15Z"),
  lines: [oid("1"), oid("2"), { at: day("2027-01-02"), count: { $numberInt: "3" } }],
  to: { city: "Oslo", zip: { $numberInt: "150" } },
  key: { $binary: { base64: "AAECAwQFBgcICQoLDA0ODw==", subType: "04" } },
};
/**
 * ORDER as a row. The decimal and the long number stay texts: 9007199254740993 is 2^53 + 1, which
 * a JavaScript number can't hold, and "19.90" would lose its zero. The nested object is spread
 * over dotted columns, the list stays whole, and the bytes lose their subtype.
 */
const SHOWN = {
  _id: id("a"),
  name: "Ann",
  price: "19.90",
  number: "9007199254740993",
  weight: 5,
  paid: "2027-01-01T10:30:15.000Z",
  lines: [id("1"), id("2"), { at: "2027-01-02T00:00:00.000Z", count: 3 }],
  "to.city": "Oslo",
  "to.zip": 150,
  key: "AAECAwQFBgcICQoLDA0ODw==",
};
/**
 * Differs from ORDER on purpose: "paid" is null and several fields are missing, which gives the
 * sample a column of two types and the filters something to leave out.
 */
const UNPAID = { _id: oid("b"), name: "Bo", price: { $numberDecimal: "5" }, paid: null };

/**
 * Besides the orders there is a collection with an id of bytes, a view, and a system collection
 * that the catalog is expected to leave out.
 */
async function openShop() {
  const server = await startMongoServer({
    orders: { documents: [ORDER, UNPAID] },
    keyed: { documents: [{ _id: ORDER.key, name: "Cy" }] },
    recent: { view: true, documents: [UNPAID] },
    "system.views": { documents: [] },
  });
  return { ...server, ask: await askShell(server.url) };
}

/**
 * The adapter's script runs in a login shell, which reads ".bash_profile" from the home folder.
 * Setting the path there lets the script find mongosh and skip its attempt to install it.
 */
async function askShell(url: string) {
  const home = await temporaryFolder();
  // Login shells start with the system's path.
  await writeFile(
    join(home, ".bash_profile"),
    `export PATH='${mongoShellFolder}/node_modules/.bin:${process.env["PATH"]}'\n`,
  );
  return databaseBrowserOf({ url, variable: "MONGODB_URL", home });
}

test("tells what each edit will run", () => {
  // The columns come from ORDER, so "paid" is known as a date and "number" as a number, and the
  // texts in the edits below can be converted accordingly.
  const columns = mongoColumns([ORDER]);
  const description: DbTableDescription = {
    table,
    kind: "collection",
    columns,
    primaryKey: ["_id"],
    indexes: [],
    identity: { kind: "document-id", columns: ["_id"] },
  };
  const ops: DbRowOp[] = [
    { op: "update", key: { _id: id("a") }, patch: { paid: "2027-01-03", "to.city": "Rome" } },
    { op: "insert", values: { number: "9007199254740995" } },
  ];
  // "to.city" stays a dotted path, so its neighbour "to.zip" would be left alone. The date gains
  // midnight UTC, and 9007199254740995 is written as NumberLong because a plain number would round
  // it.
  expect(changeStatements("mongodb", table, ops, description)).toEqual([
    `db.getCollection("orders").updateOne({"_id":ObjectId("${id("a")}")}, {"$set":{"paid":ISODate("2027-01-03T00:00:00.000Z"),"to.city":"Rome"}})`,
    'db.getCollection("orders").insertOne({"number":NumberLong("9007199254740995")})',
  ]);
});

describeWith("MongoDB's shell", "MongoDB", () => {
  test("shows collections, views and what a sample of documents has", async () => {
    const { ask } = await openShop();
    const entry = { schema: null, kind: "collection" };
    expect(await ask("catalog")).toEqual({
      status: "ok",
      entries: [
        { ...entry, name: "keyed", estimatedRows: 1 },
        { ...entry, name: "orders", estimatedRows: 2 },
        { ...entry, name: "recent", kind: "view", estimatedRows: null },
      ],
    });
    // The order counts, since the columns are compared as a list. "paid" has two types because it
    // is null in one document and a date in the other.
    const types = {
      _id: "objectId",
      name: "string",
      price: "number",
      paid: "null|date",
      number: "number",
      weight: "number",
      lines: "array",
      "to.city": "string",
      "to.zip": "number",
      key: "object",
    };
    expect(await ask("describe", { table })).toMatchObject({
      description: {
        columns: Object.entries(types).map(([name, type]) => ({ name, type })),
        indexes: [{ name: "_id_", definition: '{"_id":1}', unique: false }],
        identity: { kind: "document-id", columns: ["_id"] },
        inferredFromSample: 2,
      },
    });
    // A view can be read but not edited; the delete is answered with a status of its own instead
    // of reaching a document.
    const ops = [{ op: "delete", key: { _id: id("b") } }];
    expect(await ask("mutate", { table: { schema: null, name: "recent" }, ops })).toMatchObject({
      status: "read-only",
    });
    expect(await ask("rows", { table: { schema: null, name: "gone" }, query: {} })).toEqual({
      status: "engine-error",
      message: 'Table "gone" was not found.',
    });
  });

  // Some cases hinge on small differences. The search text is trimmed and ignores case, and an id
  // in capitals finds the same document. The long numbers ending in 993 and 992 would be equal as
  // JavaScript numbers. "19.90" must match a stored decimal. The "." has to be taken literally: as
  // a pattern it would match both names.
  test.each([
    [{ pageSize: 1 }, ["a"], true],
    [{ sort: { column: "name", direction: "desc" } }, ["b", "a"], false],
    [{ search: " nN " }, ["a"], false],
    [{ filters: [{ column: "_id", op: "equals", value: id("A") }] }, ["a"], false],
    [{ filters: [{ column: "number", op: "equals", value: "9007199254740993" }] }, ["a"], false],
    [{ filters: [{ column: "number", op: "equals", value: "9007199254740992" }] }, [], false],
    [{ filters: [{ column: "price", op: "in", value: "19.90, 7" }] }, ["a"], false],
    [{ filters: [{ column: "paid", op: "gte", value: "2027-01-01T10:30" }] }, ["a"], false],
    [{ filters: [{ column: "paid", op: "isNull" }] }, ["b"], false],
    [{ filters: [{ column: "name", op: "startsWith", value: "." }] }, [], false],
  ])("finds the documents of %j", async (query, ids, hasMore) => {
    const { ask } = await openShop();
    const rows = ids.map((digit) => ({ _id: id(digit) }));
    // Rows are compared by their ids alone, but their number and order must agree.
    expect(await ask("rows", { table, query })).toMatchObject({ status: "ok", result: { rows, hasMore } });
  });

  test("a change leaves everything else with the value and the type that it has", async () => {
    const { ask, documents } = await openShop();
    expect(await ask("rows", { table, query: { pageSize: 1 } })).toMatchObject({ result: { rows: [SHOWN], total: 2 } });
    const { _id, ...shown } = SHOWN;
    const key = { _id };
    // The first element of the list is removed, so the remaining ones move up a place and still
    // have to keep their types.
    const changed = { ...shown, name: "Di", lines: shown.lines.slice(1), price: "20.50", "to.city": "Rome" };
    // The edits build on one another: the update of the first document starts from what the
    // replace left. This replace has no earlier values, so it takes the path that writes the whole
    // document.
    const ops: DbRowOp[] = [
      { op: "replace", key, values: changed },
      { op: "update", key, patch: { number: "9007199254740995", weight: 6, "to.zip": 151 } },
      { op: "update", key: { _id: id("b") }, patch: { paid: "2027-01-03T08:00:00" } },
      { op: "insert", values: { _id: id("C"), paid: "2027-01-04", "to.city": "Bonn" } },
    ];
    // The rows are read back after each edit, so the replaced row doesn't yet have the numbers
    // that the following update sets. The id given as capital C comes back in small letters.
    expect(await ask("mutate", { table, ops })).toEqual({
      status: "ok",
      result: {
        replaced: [{ key, row: { _id, ...changed } }],
        updated: [
          { key, row: { _id, ...changed, number: "9007199254740995", weight: 6, "to.zip": 151 } },
          {
            key: { _id: id("b") },
            row: { _id: id("b"), name: "Bo", price: "5", paid: "2027-01-03T08:00:00.000Z" },
          },
        ],
        inserted: [{ _id: id("c"), paid: "2027-01-04T00:00:00.000Z", "to.city": "Bonn" }],
        deleted: [],
        elapsedMs,
      },
    });
    // The rows can't tell types apart, so the stored documents are compared too: 151 is still a
    // 32-bit integer, 6 is still a double, and the decimal keeps the zero of "20.50". Dotted names
    // have become nested objects, in the inserted document as well.
    expect(documents("orders")).toEqual([
      {
        ...ORDER,
        name: "Di",
        price: { $numberDecimal: "20.50" },
        number: { $numberLong: "9007199254740995" },
        weight: { $numberDouble: "6.0" },
        lines: ORDER.lines.slice(1),
        to: { city: "Rome", zip: { $numberInt: "151" } },
      },
      { ...UNPAID, paid: day("2027-01-03T08:00Z") },
      { _id: oid("c"), paid: day("2027-01-04"), to: { city: "Bonn" } },
    ]);
  });

  test("writes only what was changed of a document, and nothing over what others changed meanwhile", async () => {
    const visits = { "example.com": 5 };
    // Set up to disagree with "before" below: "tags" already holds another value and "shipped"
    // wasn't seen. "log.level" is one field with a point in its name, not a path, and a key inside
    // "visits" has a point too.
    const stored = {
      _id: oid("a"),
      name: "Ann",
      old: { a: 1, b: 1 },
      tags: ["new"],
      visits,
      "log.level": 1,
      shipped: true,
    };
    const server = await startMongoServer({ orders: { documents: [stored] } });
    // Not awaited here; the helper below awaits the same promise each time it is called.
    const ask = askShell(server.url);
    const key = { _id: id("a") };
    const before = { ...key, name: "Ann", "old.a": 1, "old.b": 1, tags: [], visits, "log.level": 1 };
    const mutate = async (op: DbRowOp) => {
      const { result, message } = (await (
        await ask
      )("mutate", { table, ops: [op] })) as { result: object; message: string };
      // A refused edit has a message and a successful one doesn't, so one return value serves both
      // kinds of expectation.
      return message ?? result;
    };
    // Leaving both parts of "old" out of the new values is how their removal is asked for.
    const { "old.a": _a, "old.b": _b, _id, ...left } = before;
    const changed = { ...left, name: "Di", visits: { "example.com": 6 } };
    // "tags" is stale in "before" but the same in the new values, so it isn't part of the change
    // and doesn't stand in the way. "shipped" survives because the replace is written as an update
    // of the differences.
    expect(await mutate({ op: "replace", key, values: changed, before })).toMatchObject({
      replaced: [{ row: { name: "Di", shipped: true, visits: { "example.com": 6 } } }],
    });
    const { old: _old, ...kept } = stored;
    // "old" is gone altogether, not left behind as an empty object, and "tags" still has the value
    // that somebody else gave it.
    const now = { ...kept, name: "Di", visits: { "example.com": { $numberInt: "6" } }, "log.level": expect.anything() };
    expect(server.documents("orders")).toEqual([now]);

    const others = "Somebody else has changed this value since. Discard your change to see the present one.";
    const point = "A field of this document has a point in its name, so it can't be edited here.";
    // This time "tags" itself is changed. The edit was based on [], the document holds ["new"],
    // and so it is refused.
    expect(await mutate({ op: "update", key, patch: { tags: ["mine"] }, before: { tags: [] } })).toBe(others);
    // As a path, "log.level" would mean a field "level" inside "log", which isn't the stored
    // field. The next replace doesn't mention the field but is refused as well, since it would
    // write the whole document.
    expect(await mutate({ op: "update", key, patch: { "log.level": 2 } })).toBe(point);
    expect(await mutate({ op: "replace", key, values: { name: "Cy" } })).toBe(point);
    // None of the three refused edits left a trace.
    expect(server.documents("orders")).toEqual([now]);
  });

  test("finds a document by an id of bytes", async () => {
    const { ask, documents } = await openShop();
    // The key is the bare base64 text. The stored id has subtype "04", which is found because the
    // filter tries several subtypes.
    const ops = [{ op: "update", key: { _id: SHOWN.key }, patch: { name: "Di" } }];
    expect(await ask("mutate", { table: { schema: null, name: "keyed" }, ops })).toMatchObject({ status: "ok" });
    expect(documents("keyed")).toEqual([{ _id: ORDER.key, name: "Di" }]);
  });

  test("stops at the first document that is gone, and says what was done", async () => {
    const { ask, documents } = await openShop();
    // The second edit aims at the document that the first one deletes. The third is valid and
    // would succeed if the program went on.
    const ops: DbRowOp[] = [
      { op: "delete", key: { _id: id("b") } },
      { op: "update", key: { _id: id("b") }, patch: { name: "x" } },
      { op: "delete", key: { _id: id("a") } },
    ];
    // "failedOp" counts from zero, so 1 is the update. The delete before it is reported as done
    // and isn't rolled back.
    expect(await ask("mutate", { table, ops })).toEqual({
      status: "partial",
      result: { updated: [], deleted: [{ _id: id("b") }], inserted: [], elapsedMs },
      message: "That document no longer exists.",
      failedOp: 1,
    });
    // ORDER is still there, which shows that the third edit didn't run.
    expect(documents("orders")).toEqual([ORDER]);
  });

  /** Most of these look as if they only read, and the shell would run them all at once. */
  test.each([
    'db.orders.insertOne({ name: "x" })',
    "db.orders.drop /* old */ ()",
    'db.orders["drop"]()',
    "db.orders.dr\\u006fp()",
    "db.orders // all\r.drop()",
    "db.orders.find({ a: `${db.orders.drop()}` })",
    'db.orders.find(eval("db.orders.drop()"))',
    `db.orders.find((() => { if (1) /'/.test(""); return db.orders.drop() })()) //'`,
    "db.orders.find().toArray().map(db.orders.drop, db.orders)",
    "db.orders.find().forEach(order => { db.orders.deleteOne(order) })",
    "db.orders.deleteMany({ a: db.orders.drop() })",
    'db.runCommand({ drop: "orders" })',
    'db.orders.aggregate([{ $out: "copy" }])',
    'db.orders.aggregate([{ "$\\x6fut": "copy" }])',
    'db.orders.aggregate([{ ["$o" + "ut"]: "copy" }])',
  ])("%s writes only when it is run", async (text) => {
    const { ask, writes } = await openShop();
    expect(await ask("query", { text, mode: "dryRun" })).toEqual({
      status: "ok",
      result: { kind: "affected", count: 0, committed: false, tag: "no dry run for this statement", elapsedMs },
    });
    // Has to be checked before the statement is run, since afterwards there are writes either way.
    expect(writes).toEqual([]);
    await ask("query", { text, mode: "run" });
    // Proves that the case is a real one: a statement that wrote nothing even when run would pass
    // the check above for the wrong reason.
    expect(writes).not.toEqual([]);
  });

  // The first text has quotes, a bracket inside a string, characters of two code units and a
  // comment before the closing bracket, which would mislead a simple search for the end of the
  // argument. The second matches both documents but touches one. The third touches no existing
  // document, so its dry run counts 0 although two are inserted.
  test.each([
    ['db.orders.deleteMany({ name: "Ann", to: { $ne: "🙂🙂)" } } // old\n)', 1, { count: 1 }],
    ["db.orders.updateOne({}, { $set: { name: 1 } });", 1, { count: 1 }],
    ['db.orders.insertMany([{ _id: 1 }, { _id: "2" }])', 0, { count: 2 }],
  ])("%s tells what it touches, and what it touched", async (text, count, done) => {
    const { ask, writes } = await openShop();
    expect(await ask("query", { text, mode: "dryRun" })).toMatchObject({ result: { count, committed: false } });
    expect(writes).toEqual([]);
    expect(await ask("query", { text, mode: "run" })).toEqual({
      status: "ok",
      result: { kind: "affected", committed: true, ...done, elapsedMs },
    });
    expect(writes).toHaveLength(1);
  });

  // An answer that isn't a set of rows is shown as JSON indented by two spaces, so the expected
  // text has to be laid out the same way.
  const raw = (value: unknown) => ({ kind: "raw", text: JSON.stringify(value, null, 2) });
  // These pass as reading only, so even a dry run gives the real answer. Several hold what looks
  // like a second statement or a write, but inside a string, a comment or a regular expression.
  test.each([
    ["db.orders.find().limit(1)", { kind: "rows", columns: Object.keys(SHOWN), rows: [SHOWN], hasMore: false }],
    ["// the first;\ndb.orders.find({ name: 'db.drop();' }); /* .drop() */", { kind: "rows", columns: [], rows: [] }],
    ["db.orders.find({ paid: { $gt: new Date(Date.now() - 864e5 * 1e5) } }).count()", raw(2)],
    ["db.orders.countDocuments({ name: /['(]|^a/i })", raw(1)],
    ["db.orders.find().map(order => order.name)", raw(["Ann", "Bo"])],
    [
      'db.orders.aggregate([{ $match: { name: "Ann" } }, { $project: { _id: 0, name: 1 } }])',
      { rows: [{ name: "Ann" }] },
    ],
  ])("%s shows its answer at once", async (text, result) => {
    const { ask } = await openShop();
    // Asked as a dry run on purpose: a statement not recognised as reading would give a count here
    // instead of its answer.
    expect(await ask("query", { text, mode: "dryRun" })).toMatchObject({ status: "ok", result });
  });

  // Unlike the cases above, these are asked in run mode. The last one returns nothing of use
  // itself, so its answer is what it printed.
  test.each([
    ['db.runCommand({ count: "orders" })', '"n": 2'],
    ['db.orders.insertOne({ _id: 1 }) // ";"', '"insertedId": 1'],
    ["db.orders.find().forEach(order => print(order.name))", "Ann\nBo"],
  ])("%s shows its answer when it is run", async (text, answer) => {
    const { ask } = await openShop();
    // Only a part of the text is compared, as the shell's answer may hold further fields.
    expect(await ask("query", { text, mode: "run" })).toMatchObject({
      result: { kind: "raw", text: expect.stringContaining(answer) },
    });
  });

  // Two statements are refused whether a semicolon or just a line break parts them; otherwise the
  // "drop" after a harmless "find" would run too. The message of the last case is JavaScript's own
  // error for calling something that isn't a function.
  test.each([
    [" ; // nothing", "There is nothing to run."],
    ["show collections", "Start with `db.`, e.g. `db.products.find({ stock: { $gt: 0 } })`."],
    ["db.a.find(); db.a.drop()", "One statement at a time."],
    ["db.a.find()\ndb.a.drop()", "One statement at a time."],
    ["db.a.updateMany({", "That statement has an unclosed argument list."],
    ["db.orders.nothing()", "db.orders.nothing is not a function"],
  ])("%j is refused", async (text, message) => {
    const { ask, writes } = await openShop();
    expect(await ask("query", { text, mode: "run" })).toEqual({ status: "engine-error", message });
    // Run mode would have allowed writes, so an empty list means that no part of a refused text
    // reached the data.
    expect(writes).toEqual([]);
  });
});
