/*
 * Runs the database browser against a real SQLite file and checks its replies to catalog,
 * describe, rows, mutate and query requests. openShop gives a test its own folder with a shop.db
 * filled from SETUP, so one test's changes never reach another. Requests go through the browser,
 * while the sql helper runs the sqlite3 program on the same file, to add tables and to see what is
 * stored. Comparing that output before and after a request is how a test shows that nothing
 * changed.
 */
import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import type { DbRow, DbRowOp } from "#shared/db-browser/types.ts";
import { sleep } from "#shared/waiting.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/**
 * 9007199254740993 is 2^53 + 1, which a JavaScript number cannot hold. 9e999 is beyond a double
 * and becomes infinity, 'text' sits in a BLOB column, and the column any has no type. The table
 * hidden has a column with one of the rowid's names, and strict_key has no rowid and a key (b, a)
 * in another order than its columns.
 */
const SETUP = `
  CREATE TABLE teams (id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE);
  INSERT INTO teams VALUES (1, 'red'), (9007199254740993, 'blue');
  CREATE TABLE people (
    name TEXT, team INTEGER REFERENCES teams ON DELETE CASCADE, score REAL, photo BLOB, any,
    loud TEXT AS (upper(name))
  );
  INSERT INTO people VALUES
    ('Ann', 9007199254740993, 0.1, x'00ff', x''), ('', 1, 9e999, zeroblob(5000), 1.5), (NULL, NULL, 12.0, 'text', 'X');
  CREATE VIEW fans AS SELECT * FROM people;
  CREATE TABLE hidden (oid INTEGER, b);
  CREATE TABLE strict_key (a, b, PRIMARY KEY (b, a)) WITHOUT ROWID;
`;

async function openShop() {
  const folder = await temporaryFolder();
  // execFileSync throws when the program ends with a code other than 0, so a script that fails
  // stops the test here.
  const sql = (script: string) =>
    execFileSync("sqlite3", [join(folder, "shop.db")], { input: script, encoding: "utf8" });
  sql(SETUP);
  const browser = databaseBrowserOf({ folder });
  const ask = (method: Parameters<typeof browser>[0], request: object = {}) =>
    browser(method, { connection: { source: "file", path: "shop.db" }, ...request });
  const mutate = (name: string, ops: DbRowOp[]) => ask("mutate", { table: { schema: null, name }, ops });
  // An error reply has no result, so a refused query throws here instead of passing as an empty
  // list.
  const rows = async (name: string, query: object = {}) => {
    const page = (await ask("rows", { table: { schema: null, name }, query })) as { result: { rows: DbRow[] } };
    return page.result.rows;
  };
  return { ask, folder, mutate, rows, sql };
}

describeWith("SQLite", "a SQLite file", () => {
  test("shows its tables and what they are made of", async () => {
    const { ask } = await openShop();
    // Arrays are compared item by item and by length, so this also checks the order by name and
    // that no internal table is listed.
    expect(await ask("catalog")).toMatchObject({
      entries: ["fans", "hidden", "people", "strict_key", "teams"].map((name) => ({
        schema: null,
        name,
        kind: name === "fans" ? "view" : "table",
        estimatedRows: null,
      })),
    });
    // id counts as nullable because its declaration has no NOT NULL. Its default is auto_increment
    // because a single INTEGER key is the rowid, which SQLite fills in when an insert leaves it
    // out.
    expect(await ask("describe", { table: { schema: null, name: "teams" } })).toEqual({
      status: "ok",
      description: {
        table: { schema: null, name: "teams" },
        kind: "table",
        columns: [
          {
            name: "id",
            type: "INTEGER",
            nullable: true,
            default: "auto_increment",
            primaryKey: true,
            references: null,
          },
          { name: "name", type: "TEXT", nullable: false, default: null, primaryKey: false, references: null },
        ],
        primaryKey: ["id"],
        indexes: [{ name: "sqlite_autoindex_teams_1", definition: "implicit unique constraint index", unique: true }],
        identity: { kind: "primary-key", columns: ["id"] },
      },
    });
    // Only people can use the rowid: fans is a view, hidden has a column oid, and strict_key has
    // no rowid, so even its declared key gives no identity.
    const identities = ["people", "fans", "hidden", "strict_key"].map(async (name) => {
      const reply = await ask("describe", { table: { schema: null, name } });
      return (reply as { description: { identity: { kind: string } } }).description.identity.kind;
    });
    expect(await Promise.all(identities)).toEqual(["rowid", "none", "none", "none"]);
  });

  // By falling score the rowids are 2 (infinity), 3 (12) and 1 (0.1), so page 1 of size 1, counted
  // from 0, is [3]. The value "9" has to compare as a number, since as texts 12.0 comes before 9.
  // Empty text and NULL are told apart: one finds row 2, the other row 3.
  test.each([
    [{ sort: { column: "score", direction: "desc" }, pageSize: 1, page: 1 }, [3]],
    [{ sort: { column: "_rowid", direction: "desc" } }, [3, 2]],
    [{ search: "AN" }, [1]],
    [{ filters: [{ column: "score", op: "gt", value: "9" }] }, [2, 3]],
    [{ filters: [{ column: "team", op: "in", value: "1, 9007199254740993" }] }, [1, 2]],
    [{ filters: [{ column: "name", op: "equals", value: "" }] }, [2]],
    [{ filters: [{ column: "name", op: "isNull" }] }, [3]],
  ])("finds the rows of %j", async (query, rowids) => {
    const { rows } = await openShop();
    // At most two rowids are compared, so a longer answer is checked by its beginning.
    expect((await rows("people", query)).slice(0, 2).map((row) => row["_rowid"])).toEqual(rowids);
  });

  test("sorts by a column's own collation", async () => {
    const { rows, sql } = await openShop();
    // Byte order puts capitals first and would give Apple, Zebra, banana. Only a sort that keeps
    // the column's NOCASE gives the order expected below.
    sql("CREATE TABLE fruit (name TEXT COLLATE NOCASE); INSERT INTO fruit VALUES ('banana'), ('Zebra'), ('Apple')");
    const sorted = await rows("fruit", { sort: { column: "name", direction: "asc" } });
    expect(sorted.map(({ name }) => name)).toEqual(["Apple", "banana", "Zebra"]);
  });

  test("gives and takes values of every kind unchanged", async () => {
    const { mutate, rows, sql } = await openShop();
    const [ann, nobody, last] = await rows("people");
    expect(ann).toEqual({
      _rowid: 1,
      name: "Ann",
      team: "9007199254740993",
      score: 0.1,
      photo: "X'00FF'",
      any: "X''",
      loud: "ANN",
    });
    // JSON has no infinity, so the stored value travels as the text 1e999.
    expect(nobody).toMatchObject({ name: "", score: "1e999", any: 1.5 });
    // Long bytes are cut, as long texts are.
    expect(nobody!["photo"]).toHaveLength(4_096);
    expect(last).toMatchObject({ name: null, score: 12, photo: "text" });

    // Quote mode prints values as SQL literals, so a changed storage type shows too: 'text'
    // differs from X'…', and 12.0 from 12.
    const stored = () => sql(".mode quote\nSELECT * FROM people");
    const before = stored();
    // The middle row is left out: its photo arrived cut, so writing it back would not restore the
    // stored bytes.
    for (const row of [ann!, last!]) {
      // SQLite refuses a value for a generated column, so loud is taken out of the write and
      // expected back in the row that is read.
      const { loud, ...values } = row;
      const key = { _rowid: row["_rowid"]! };
      expect(await mutate("people", [{ op: "replace", key, values }])).toMatchObject({
        result: { replaced: [{ key, row: { ...values, loud } }] },
      });
    }
    expect(stored()).toBe(before);
  });

  test("saves all edits of a request or none", async () => {
    const { mutate, sql } = await openShop();
    const before = sql(".dump");
    // This edit is valid and comes first in each request, so an unchanged dump shows that the
    // failing edit after it undid it. The apostrophe also tests the quoting of values.
    const rename: DbRowOp = { op: "update", key: { id: 1 }, patch: { name: "it's" } };
    // The last id is one less than a stored one. As a double, 9007199254740993 rounds to
    // 9007199254740992, so a comparison of rounded ids would wrongly rename blue.
    const failures: [DbRowOp, string][] = [
      [{ op: "delete", key: { id: 77 } }, "1 change did not affect exactly one row"],
      [{ op: "insert", values: { name: null } }, "NOT NULL constraint failed: teams.name"],
      [{ op: "update", key: { id: "9007199254740992" }, patch: { name: "x" } }, "1 change did not affect"],
    ];
    for (const [op, message] of failures) {
      expect(await mutate("teams", [rename, op])).toEqual({
        status: "engine-error",
        message: expect.stringContaining(message),
      });
      expect(sql(".dump")).toBe(before);
    }
    // The order of the edits shows in the new id. After the delete the largest id is 1, so SQLite
    // gives 2; an insert before the delete would get 9007199254740994.
    expect(
      await mutate("teams", [
        rename,
        { op: "delete", key: { id: "9007199254740993" } },
        { op: "insert", values: { name: "new" } },
      ]),
    ).toEqual({
      status: "ok",
      result: {
        updated: [{ key: { id: 1 }, row: { id: 1, name: "it's" } }],
        deleted: [{ id: "9007199254740993" }],
        inserted: [{ id: 2, name: "new" }],
        elapsedMs: expect.any(Number),
      },
    });
    // With the team went its people, as the table says.
    expect(sql("SELECT rowid FROM people")).toBe("2\n3\n");
    expect(await mutate("people", [{ op: "insert", values: {} }])).toMatchObject({
      result: { inserted: [{ _rowid: 4, name: null }] },
    });
  });

  test("waits for an app that is writing", async () => {
    const { folder, mutate } = await openShop();
    const app = new DatabaseSync(join(folder, "shop.db"));
    // IMMEDIATE takes the write lock at once, even though nothing is written.
    app.exec("BEGIN IMMEDIATE");
    // Not awaited yet, because the request has to meet the lock while it is held. The pause gives
    // it time for that, and it can report ok only by waiting for the COMMIT.
    const saving = mutate("teams", [{ op: "delete", key: { id: 1 } }]);
    await sleep(300);
    app.exec("COMMIT");
    expect(await saving).toMatchObject({ status: "ok" });
    app.close();
  });

  test("shows what a statement reads, and asks before it writes", async () => {
    const { ask, sql } = await openShop();
    const run = async (text: string, mode = "run") => {
      // The time differs from run to run, so it is dropped to let toEqual compare the rest
      // exactly.
      const { elapsedMs, ...result } = ((await ask("query", { text, mode })) as { result: { elapsedMs: number } })
        .result;
      return result;
    };
    expect(await run("-- all\nSELECT id FROM teams -- of them", "dryRun")).toEqual({
      kind: "rows",
      columns: ["id"],
      rows: [{ id: 1 }, { id: "9007199254740993" }],
      hasMore: false,
      truncatedCells: false,
    });
    expect(await run("VALUES (1), (2)", "dryRun")).toMatchObject({ rows: [{ column1: 1 }, { column1: 2 }] });
    const remove = "DELETE FROM teams RETURNING id AS n -- all";
    expect(await run(remove, "dryRun")).toEqual({ kind: "affected", count: 2, committed: false });
    expect(sql("SELECT count(*) FROM teams")).toBe("2\n");
    // The body holds semicolons, yet all of it is one statement. The trigger leaves a trace in
    // people that the last check looks for.
    await run("CREATE TRIGGER last AFTER DELETE ON teams BEGIN SELECT 1; UPDATE people SET name = 'gone'; END");
    expect(await run(remove)).toMatchObject({ rows: [{ n: 1 }, { n: "9007199254740993" }], total: 2 });
    expect(sql("SELECT count(*) FROM teams")).toBe("0\n");
    expect(await run("VACUUM", "dryRun")).toMatchObject({ committed: false, tag: "statement" });
    expect(await run("VACUUM")).toMatchObject({ committed: true });
    // Nothing is left with a team or with another name than 'gone': the cascade removed the rows
    // with a team, and the trigger renamed the remaining one.
    expect(sql("SELECT team, name FROM people WHERE team OR name <> 'gone'")).toBe("");
  });

  // A mark and not the text of a reply: it makes the test expect an uncommitted count instead of
  // an error message.
  const ASKS = "asks";
  const SEVERAL = "One statement at a time.";

  // A change can stand behind a comment or a WITH, after a line with go or /, which the sqlite3
  // program takes as the end of a statement, or in a dot command. In [teams'] the apostrophe
  // belongs to the name; read as the start of a string, it would hide the semicolon that follows.
  test.each([
    ["DELETE FROM teams -- old", ASKS],
    ["/* SELECT */ DROP TABLE teams", ASKS],
    ["WITH old AS (SELECT 1) DELETE FROM teams", ASKS],
    ["COMMIT", "cannot rollback"],
    ["DELETE FROM teams\ngo\nCOMMIT\ngo\nSELECT 1", "syntax error"],
    ["DELETE FROM teams\n/\nCOMMIT\n/\nSELECT 1", "syntax error"],
    ["DELETE FROM [teams'] ; COMMIT; --']", SEVERAL],
    ["DELETE FROM `teams'` ; COMMIT; --'", SEVERAL],
    ["DELETE FROM teams /* old", "has no end"],
    [".shell touch /workspace/written", "syntax error"],
    ["-- x\n.output /workspace/written", "syntax error"],
    ["SELECT writefile('/workspace/written', 'x')", "safe mode"],
    ["ATTACH '/workspace/written' AS other", "safe mode"],
    ["VACUUM INTO '/workspace/written'", "cannot VACUUM"],
    ["PRAGMA user_version = 5", "readonly"],
  ])("changes nothing at the first %j", async (text, expected) => {
    const { ask, folder, sql } = await openShop();
    const state = () => sql("PRAGMA user_version;\n.dump");
    const before = state();
    const reply = (await ask("query", { text, mode: "dryRun" })) as { message?: string; result?: unknown };
    if (expected === ASKS) expect(reply.result).toMatchObject({ kind: "affected", committed: false });
    else expect(reply.message).toContain(expected);
    expect(state()).toBe(before);
    // A journal left behind, or any other new file in the folder, fails here.
    expect(readdirSync(folder)).toEqual(["shop.db"]);
  });
});
