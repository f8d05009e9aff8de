/*
 * Runs the adapter against a real MariaDB server, and checks both its replies and what the server
 * then holds. Requests go through `ask`, while `sql` goes round the adapter with the server's own
 * client, to prepare tables and to read them back. All tests share one server and the tables of
 * the setup, so their order matters: the edits to people and log stay for the tests that follow.
 * The later groups try statements that write in disguise, and a table whose engine has no
 * transactions.
 */
import { execFileSync } from "node:child_process";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import type { DatabaseServer } from "#test/database-servers.ts";
import { startMariaDb } from "#test/database-servers.ts";
import { describeWith } from "#test/machine.ts";
import { changeStatements } from "../change-statements.ts";

/** The modes are those in which a server reads texts otherwise than most, and cuts what is too long. */
const SETUP = `
  SET GLOBAL sql_mode = 'NO_BACKSLASH_ESCAPES';
  CREATE TABLE teams (id bigint PRIMARY KEY, name text) CHARSET utf8mb4;
  INSERT INTO teams VALUES (9007199254740992, 'red'), (9007199254740993, 'blue');
  CREATE TABLE people (
    id int unsigned AUTO_INCREMENT PRIMARY KEY,
    name varchar(5) COLLATE utf8mb4_bin NOT NULL,
    role enum('guest', 'it''s') DEFAULT 'guest',
    team bigint REFERENCES teams (id),
    UNIQUE by_team (team, name)
  );
  INSERT INTO people (name, role, team) VALUES
    ('Ann', 'it''s', 9007199254740993), ('50%_x', 'guest', NULL), ('Bo', 'guest', 9007199254740992);
  CREATE VIEW guests AS SELECT * FROM people WHERE role = 'guest';
  CREATE TABLE log (id int PRIMARY KEY, t text);
  INSERT INTO log VALUES (1, 'a'), (2, 'b');
  CREATE SEQUENCE numbers;
  CREATE PROCEDURE clear_log() DELETE FROM log;
  DELIMITER |
  CREATE FUNCTION wipe() RETURNS int BEGIN DELETE FROM log; RETURN 1; END |
  CREATE TRIGGER hang_up BEFORE UPDATE ON people FOR EACH ROW
    IF NEW.name = 'cut' THEN KILL CONNECTION_ID(); END IF |
`;

const people = { schema: null, name: "people" };

// The names in the first test are a full list of the database's tables. A table added to the setup
// must be added there too.
describeWith("MariaDB", "a MariaDB database", () => {
  let server: DatabaseServer;
  let ask: ReturnType<typeof databaseBrowserOf>;
  const sql = (script: string) => {
    const { hostname, port } = new URL(server.url);
    // Batch mode without column names prints bare values, with tabs between cells and a line break
    // after each row. A count of two is thus the text "2\n".
    return execFileSync("mariadb", ["-h", hostname, "-P", port, "-u", "root", "--batch", "-N", "test"], {
      input: script,
      encoding: "utf8",
    });
  };
  const mutate = (ops: DbRowOp[], table = people) => ask("mutate", { table, ops });
  // An error's message comes back in place of a result, so one expectation can be either a text or
  // an object. Without a mode the statement is only tried, not committed.
  const run = async (text: string, mode = "dryRun") => {
    const { message, result } = (await ask("query", { text, mode })) as { message?: string; result?: unknown };
    return message ?? result;
  };

  beforeAll(async () => {
    server = await startMariaDb();
    // A global mode holds for connections opened after it. The adapter's sessions therefore begin
    // with backslashes that escape nothing, and have to set their own mode.
    sql(SETUP);
    ask = databaseBrowserOf({ url: server.url });
  });
  // If the server did not start there is nothing to end, and the first error stays the one that is
  // seen.
  afterAll(() => server?.end());

  test("shows its tables and what they are made of", async () => {
    expect(await ask("databases")).toMatchObject({ databases: expect.arrayContaining(["mysql", "test"]) });
    // The sequence `numbers` is missing on purpose: information_schema lists it among the tables,
    // but the catalog takes only base tables and views. A view has no estimate of its rows.
    expect(await ask("catalog", { connection: { source: "service", name: "db", database: "test" } })).toEqual({
      status: "ok",
      entries: [
        ["guests", "view", null],
        ["log", "table", 2],
        ["people", "table", 3],
        ["teams", "table", 2],
      ].map(([name, kind, estimatedRows]) => ({
        schema: null,
        name,
        kind,
        estimatedRows,
      })),
    });
    // What most columns have in common; each expected column below overrides only what differs.
    const column = {
      nullable: false,
      default: null,
      primaryKey: false,
      references: null,
    };
    // This server gives a default as an expression. The text default keeps its quotes, and a
    // nullable column without one has the word NULL as a text, whereas `name`, which must be
    // given, has a real null.
    expect(await ask("describe", { table: people })).toEqual({
      status: "ok",
      description: {
        table: people,
        kind: "table",
        columns: [
          { ...column, name: "id", type: "int(10) unsigned", default: "auto_increment", primaryKey: true },
          { ...column, name: "name", type: "varchar(5)" },
          {
            ...column,
            name: "role",
            type: "enum('guest','it''s')",
            nullable: true,
            default: "'guest'",
            enumValues: ["guest", "it's"],
          },
          {
            ...column,
            name: "team",
            type: "bigint(20)",
            nullable: true,
            default: "NULL",
            references: { schema: null, table: "teams", column: "id" },
          },
        ],
        primaryKey: ["id"],
        indexes: [
          { name: "by_team", definition: "by_team (team, name)", unique: true },
          { name: "PRIMARY", definition: "PRIMARY (id)", unique: true },
        ],
        identity: { kind: "primary-key", columns: ["id"] },
      },
    });
    // No query finds a row for this name. The reply has to be an error, not a description without
    // columns.
    expect(await ask("describe", { table: { schema: null, name: "gone" } })).toEqual({
      status: "engine-error",
      message: 'Table "gone" was not found.',
    });
  });

  // Names sort as Bo, Ann, 50%_x when descending, so the second page of one row holds Ann, id 1.
  // The search for 0%_ shows that spaces around it are dropped and that % and _ are plain
  // characters. The two team numbers differ by one just above 2^53, where a double can't tell them
  // apart; only an exact comparison finds Ann alone. The empty item after the last comma matches
  // nothing, and a filter with a search needs both to hold.
  test.each([
    [{}, [1, 2, 3]],
    [{ sort: { column: "name", direction: "desc" }, pageSize: 1, page: 1 }, [1]],
    [{ search: " 0%_ " }, [2]],
    [{ search: "aNN" }, [1]],
    [{ filters: [{ column: "team", op: "gt", value: "9007199254740992" }] }, [1]],
    [{ filters: [{ column: "name", op: "in", value: "Bo, Ann," }] }, [1, 3]],
    [{ filters: [{ column: "name", op: "equals", value: "\\' OR 1=1 -- " }] }, []],
    [{ filters: [{ column: "team", op: "isNull" }], search: "x" }, [2]],
  ])("finds the rows of %j", async (query, ids) => {
    const page = (await ask("rows", { table: people, query })) as { result: { rows: Record<string, number>[] } };
    expect(page.result.rows.map(({ id }) => id)).toEqual(ids);
    // The count is of all rows that match, so it equals the number of ids only where the query
    // asks for no single page.
    if (!("page" in query))
      expect(await ask("count", { table: people, query })).toEqual({ status: "ok", count: ids.length });
  });

  test("has each row on one page, also where the server changes its way from page to page", async () => {
    // With `seq % 3` some 1,670 rows share each value of `v`, so sorting by it alone leaves their
    // order open. The server may walk the index for an early page and sort the table for a later
    // one, and then order equal rows differently.
    sql(`CREATE TABLE many (id int PRIMARY KEY, v int, pad char(100) DEFAULT 'x', KEY (v));
      INSERT INTO many (id, v) SELECT seq, seq % 3 FROM seq_1_to_5000;`);
    const seen = new Set();
    for (let page = 0; page < 6; page++) {
      const query = { page, sort: { column: "v", direction: "desc" } };
      const reply = await ask("rows", { table: { schema: null, name: "many" }, query });
      for (const { id } of (reply as { result: { rows: Record<string, number>[] } }).result.rows) seen.add(id);
    }
    // Six pages of 50 rows give 300 ids. A row that came twice would leave the set smaller.
    expect(seen.size).toBe(300);
    sql("DROP TABLE many");
  });

  test("gives and takes values of every kind unchanged", async () => {
    // The values lie at the edges of their types: ~0 sets all 64 bits, the decimal has more digits
    // than a double keeps, and the key joins bytes with the largest unsigned bigint.
    sql(`
      CREATE TABLE kinds (
        id binary(4), part bigint unsigned, flag bit(1), bits bit(64), price decimal(30, 10), cost decimal(9, 2), ratio double, share float,
        words text, note text, odd text, at datetime(3), moment timestamp(6) NULL, day date, hour time, born year,
        raw blob, doc json, choices set('x', 'y'), place point, ip inet6, done bool, code int(4) zerofill, PRIMARY KEY (id, part)
      ) CHARSET utf8mb4;
      INSERT INTO kinds VALUES (
        X'00ff270a', 18446744073709551615, 1, ~0, 12345678901234567890.1234567891, 7.5, 0.1, 0.1,
        '', NULL, CONVERT(X'09270a0d5c6e2200f09f9880' USING utf8mb4), '2024-02-29 12:34:56.789',
        '2024-02-29 12:34:56.123456', '0001-01-01', '-10:00:01', 1999,
        X'00ff', '{"a": [1, "2"], "b": null}', 'x,y', POINT(1, 2), '::1', true, 7
      );
    `);
    const table = { schema: null, name: "kinds" };
    const { result } = (await ask("rows", { table, query: {} })) as { result: { rows: Record<string, string>[] } };
    const values = result.rows[0]!;
    // Whole numbers too large for a JavaScript number arrive as texts, small ones as numbers. A
    // decimal keeps its last zero, so 7.5 in decimal(9, 2) is "7.50", and bytes are shown as
    // hexadecimal digits.
    expect(values).toMatchObject({
      id: "00FF270A",
      part: "18446744073709551615",
      flag: 1,
      code: 7,
      bits: "18446744073709551615",
      price: "12345678901234567890.1234567891",
      cost: "7.50",
      words: "",
      note: null,
      odd: "\t'\n\r\\n\"\0😀",
      doc: '{"a": [1, "2"], "b": null}',
    });
    // The extra HEX shows the bytes of `odd` themselves, whatever the client does to special
    // characters when it prints them.
    const stored = () => sql("SELECT *, HEX(odd) FROM kinds");
    const before = stored();
    const key = { id: values["id"]!, part: values["part"]! };
    // The row is replaced by exactly what was shown of it. Any loss on the way out or back would
    // change the stored text compared below.
    expect(await mutate([{ op: "replace", key, values }], table)).toMatchObject({
      status: "ok",
      result: { replaced: [{ row: values }] },
    });
    expect(stored()).toBe(before);
    // A cell's value finds its row.
    for (const column of ["id", "bits", "price", "cost", "share", "at", "moment", "hour", "born", "raw", "choices"]) {
      const filters = [{ column, op: "equals", value: String(values[column]) }];
      // The column stands beside the reply so that a failure in the loop names it.
      expect([column, await ask("count", { table, query: { filters } })]).toEqual([column, { status: "ok", count: 1 }]);
    }
    // The letter t is no hexadecimal digit. The value is refused while the SQL is built, before
    // anything is sent.
    expect(await mutate([{ op: "update", key, patch: { raw: "cat" } }], table)).toEqual({
      status: "engine-error",
      message: 'The column "raw" takes pairs of hexadecimal digits.',
    });
  });

  test("saves all edits of a request or none", async () => {
    const before = sql("SELECT * FROM people");
    // A good edit goes first in every failing request, so the unchanged table shows that this one
    // was undone as well.
    const rename: DbRowOp = { op: "update", key: { id: 1 }, patch: { name: "Eve" } };
    // The name "cut" makes the trigger kill the connection in the middle of the transaction. For
    // id 77 the count is 0, which NULLIF turns into a NULL that the NOT NULL column refuses. Six
    // characters don't fit varchar(5), and strict mode makes that an error instead of a cut text.
    const failures: [DbRowOp, string][] = [
      [{ op: "update", key: { id: 2 }, patch: { name: "cut" } }, "Connection was killed"],
      [{ op: "delete", key: { id: 77 } }, "1 change did not affect exactly one row"],
      [{ op: "update", key: { id: 77 }, patch: { name: "x" } }, "1 change did not affect exactly one row"],
      [{ op: "update", key: { id: 2 }, patch: { name: "abcdef" } }, "Data too long for column 'name'"],
      [{ op: "update", key: { id: 2 }, patch: { id: 9 } }, "The row identity can't be edited in place"],
    ];
    for (const [op, message] of failures) {
      expect(await mutate([rename, op])).toEqual({ status: "engine-error", message: expect.stringContaining(message) });
      expect(sql("SELECT * FROM people")).toBe(before);
    }
    // The second rename changes no value, and the server would report 0 changed rows; it passes
    // because an update counts its row beforehand. The first insert is read back by the id that
    // the server chose, the second by the id it was given.
    const ops: DbRowOp[] = [
      rename,
      rename,
      { op: "insert", values: { name: "Cy" } },
      { op: "insert", values: { id: 50, name: "\\'" } },
      { op: "delete", key: { id: 3 } },
    ];
    const eve = { key: { id: 1 }, row: { id: 1, name: "Eve", role: "it's", team: "9007199254740993" } };
    expect(await mutate(ops)).toEqual({
      status: "ok",
      result: {
        updated: [eve, eve],
        inserted: [
          { id: expect.any(Number), name: "Cy", role: "guest", team: null },
          { id: 50, name: "\\'", role: "guest", team: null },
        ],
        deleted: [{ id: 3 }],
        elapsedMs: expect.any(Number),
      },
    });
    expect(await mutate([rename], { schema: null, name: "guests" })).toMatchObject({ status: "read-only" });
  });

  // Each update locks the row with FOR UPDATE when it counts it, so the others queue. With shared
  // locks two edits could both hold the row, each wait for the other to let go, and one would fail
  // as a deadlock.
  test("saves what many change in one row at once", async () => {
    const names = Array.from({ length: 30 }, (_, index) => `n${index}`);
    const replies = names.map((name) => mutate([{ op: "update", key: { id: 1 }, patch: { name } }]));
    for (const reply of await Promise.all(replies)) expect(reply).toMatchObject({ status: "ok" });
  });

  test("tells what an edit will run, as the console takes it", async () => {
    const { description } = (await ask("describe", { table: people })) as { description: DbTableDescription };
    const edit: DbRowOp = { op: "update", key: { id: 2 }, patch: { name: "it's", team: null } };
    const [statement = ""] = changeStatements("mysql", people, [edit], description);
    // Names stand in backticks because they mean names in every mode, while double quotes would
    // mean a text in a console session without ANSI_QUOTES.
    expect(statement).toBe("UPDATE `people` SET `name` = 'it''s', `team` = NULL WHERE `id` = 2;");
    expect(await run(statement)).toMatchObject({ count: 1, committed: false });
  });

  test("shows what a statement reads, and asks before it writes", async () => {
    const elapsedMs = expect.any(Number);
    // Both tables have an `id`, and a row is an object, so the second needs a name of its own or
    // it would overwrite the first. Values of the console are texts, while NULL and the empty text
    // stay apart.
    expect(await run("SELECT a.id, b.id, a.t, NULL, '' FROM log a JOIN log b ORDER BY b.id DESC, a.id -- all")).toEqual(
      {
        kind: "rows",
        columns: ["id", "id (2)", "t", "NULL", ""],
        rows: [
          { id: "1", "id (2)": "2", t: "a", NULL: null, "": "" },
          { id: "2", "id (2)": "2", t: "b", NULL: null, "": "" },
          { id: "1", "id (2)": "1", t: "a", NULL: null, "": "" },
          { id: "2", "id (2)": "1", t: "b", NULL: null, "": "" },
        ],
        hasMore: false,
        truncatedCells: false,
        elapsedMs,
      },
    );
    // `seq_1_to_600` is a table that MariaDB makes up from its name. Of the 550 rows only 500 are
    // shown, and `hasMore` tells of the rest.
    expect(await run("SELECT seq FROM seq_1_to_600 LIMIT 550")).toMatchObject({ rows: { length: 500 }, hasMore: true });
    expect(await run("SHOW TABLES LIKE 'l%'")).toMatchObject({ rows: [{ "Tables_in_test (l%)": "log" }] });
    expect(await run("EXPLAIN DELETE FROM log WHERE id = 1")).toMatchObject({ rows: [{ table: "log" }] });
    expect(await run("SELECT nope")).toMatch(/^ERROR 1054 .* Unknown column 'nope'/);
    // The semicolon within the text and the comment at the end must not count as a second
    // statement.
    const insert = "INSERT INTO log VALUES (3, 'c;') -- new";
    expect(await run(insert)).toEqual({ kind: "affected", count: 1, committed: false, elapsedMs });
    // The try before left the table with its two rows; only the run below adds the third.
    expect(sql("SELECT COUNT(*) FROM log")).toBe("2\n");
    expect(await run(insert, "run")).toEqual({ kind: "affected", count: 1, committed: true, elapsedMs });
    expect(sql("SELECT COUNT(*) FROM log")).toBe("3\n");
    // The sequence from 10 to 1009 gives 1,000 rows. The try tells only their number; the run
    // returns the first 500 and the total.
    const many = "INSERT INTO log SELECT seq, 'new' FROM seq_10_to_1009 RETURNING id, t";
    expect(await run(many)).toMatchObject({ count: 1_000, committed: false });
    expect(await run(many, "run")).toMatchObject({ rows: { length: 500, 0: { id: "10", t: "new" } }, total: 1_000 });
    expect(await run("SELECT t FROM (SELECT 'a' t UNION SELECT '' UNION SELECT NULL) x")).toMatchObject({
      rows: [{ t: "a" }, { t: "" }, { t: null }],
    });
    expect(await run("CREATE TABLE made (id int)", "run")).toMatchObject({ count: 0, committed: true });
    // The function deletes all rows of log although the statement is a SELECT, and it is committed
    // here. Later tests find the table empty.
    expect(await run("SELECT wipe() AS done", "run")).toMatchObject({ rows: [{ done: "1" }] });
    expect(sql("SELECT COUNT(*) FROM log")).toBe("0\n");
  });

  const SEVERAL = "One statement at a time.";
  const CLIENT = "A backslash outside a text begins a command of the client program. Only SQL is run here.";
  const COMMENT = expect.stringMatching(/^The server runs what stands in a comment/);
  const SYNTAX = expect.stringMatching(/^ERROR 1064 /);
  // The answer to a try that may write: nothing is committed, and the person has to confirm.
  const ASKS = expect.objectContaining({ kind: "affected", committed: false });

  const hidden: [string, unknown][] = [
    ["DELETE FROM log -- old", ASKS],
    ["DROP TABLE log", ASKS],
    ["CALL clear_log()", ASKS],
    ["ANALYZE DELETE FROM log", ASKS],
    ["COMMIT", ASKS],
    ["SELECT wipe()", ASKS],
    ["SELECT * FROM log WHERE id = (SELECT NEXT VALUE FOR numbers)", ASKS],
    ["EXPLAIN SELECT * FROM (SELECT wipe()) q", expect.objectContaining({ kind: "rows" })],
    ["SELECT 1 INTO/**/OUTFILE 'written'", ASKS],
    ["/*! DELETE FROM log */", COMMENT],
    ["SELECT 1 /*M!100000 , wipe() */", COMMENT],
    ["SELECT 5--1; DELETE FROM log", SEVERAL],
    // In this server's mode the first text ends at the second quote.
    ["SELECT '\\'; DELETE FROM log; -- '", SYNTAX],
    ["SELECT 1 \\g DELETE FROM log", CLIENT],
    ["system mariadb -e 'DELETE FROM test.log'", ASKS],
    ["delimiter |\nDELETE FROM log|", ASKS],
    ["SELECT 1\ndelimiter |\n| DELETE FROM log|", SYNTAX],
  ];
  test.each(hidden)("changes nothing at the first %j", async (text, expected) => {
    // Reading `next_not_cached_value` does not advance the sequence, so the check itself leaves
    // the state alone.
    const state = () => sql("SELECT COUNT(*) FROM log; SELECT next_not_cached_value FROM numbers");
    const before = state();
    expect(await run(text)).toEqual(expected);
    expect(state()).toBe(before);
  });

  test("never half saves, and asks, where tables can't undo", async () => {
    sql(`
      CREATE TABLE old (id int PRIMARY KEY) ENGINE = MyISAM;
      INSERT INTO old VALUES (1), (2);
      DELIMITER |
      CREATE FUNCTION add_old() RETURNS int BEGIN INSERT INTO old VALUES (3); RETURN 1; END |
    `);
    const table = { schema: null, name: "old" };
    const remove = (id: number): DbRowOp => ({ op: "delete", key: { id } });
    // The first delete would succeed and the second find no row. As MyISAM could not take the
    // first one back, the request is refused before either runs.
    expect(await mutate([remove(1), remove(7)], table)).toEqual({
      status: "engine-error",
      message: "This table's engine, MyISAM, can't undo a change when a later one fails. Save one change at a time.",
    });
    expect(await run("DELETE FROM old")).toMatchObject({ count: 0, committed: false, tag: "statement" });
    // To explain a query on a derived table the server may run the function inside it. For `wipe`
    // a rollback undoes that, but not for a row written to this table, so here even EXPLAIN has to
    // ask.
    expect(await run("EXPLAIN SELECT * FROM (SELECT add_old()) q")).toEqual(ASKS);
    expect(sql("SELECT * FROM old")).toBe("1\n2\n");
    expect(await mutate([remove(1)], table)).toMatchObject({ status: "ok" });
    expect(sql("SELECT * FROM old")).toBe("2\n");
  });
});
