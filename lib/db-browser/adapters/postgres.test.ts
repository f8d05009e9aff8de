/*
 * Runs the PostgreSQL side of the database browser against a real server: it asks for catalogs,
 * descriptions, pages, edits and console statements, and compares the replies with what the
 * database holds. The tests share one server, one setup script and one `ask`, which sends requests
 * the way the app does, while `sql` goes to psql directly and so gives an independent view of the
 * stored state. They also build on each other's data: the list of databases is read before further
 * ones are created, the rows of `people` before they are edited, and those of `log` before the
 * console adds to them.
 */
import { execFileSync } from "node:child_process";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { DbRowOp, DbTableRef } from "#shared/db-browser/types.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import type { DatabaseServer } from "#test/database-servers.ts";
import { startPostgres } from "#test/database-servers.ts";
import { describeWith } from "#test/machine.ts";

/**
 * The team ids lie at the edge of what a JavaScript number holds: 9007199254740993 as a number
 * would become 9007199254740992, and the two teams would be one. The serial key numbers the people
 * 1 to 3 in the order of the insert, which later tests rely on. `wipe` looks like something to
 * read in a SELECT, yet it deletes.
 */
const SETUP = `
  CREATE TYPE "Role" AS ENUM ('guest', 'ADMIN');
  CREATE TABLE teams (id bigint PRIMARY KEY, name text);
  INSERT INTO teams VALUES (9007199254740992, 'red'), (9007199254740993, 'blue');
  CREATE TABLE people (
    id serial PRIMARY KEY, name varchar(5) NOT NULL UNIQUE, role "Role" DEFAULT 'guest', team bigint REFERENCES teams
  );
  INSERT INTO people (name, role, team) VALUES
    ('Ann', 'ADMIN', 9007199254740993), ('50%_x', 'guest', NULL), ('Bo', 'guest', 9007199254740992);
  CREATE VIEW admins AS SELECT * FROM people WHERE role = 'ADMIN';
  CREATE TABLE log (t text, r int);
  INSERT INTO log VALUES ('a', 1), ('b', 2);
  CREATE SEQUENCE numbers;
  CREATE FUNCTION wipe() RETURNS int LANGUAGE sql AS 'DELETE FROM log; SELECT 1';
`;

/**
 * Without a schema the adapter takes "public", so the replies name that one.
 */
const people: DbTableRef = { schema: null, name: "people" };

describeWith("PostgreSQL", "a PostgreSQL database", () => {
  let server: DatabaseServer;
  let ask: ReturnType<typeof databaseBrowserOf>;
  // Goes around the adapter, over a connection of its own, so it sees committed changes alone. A
  // failing script makes psql exit with an error, which execFileSync throws. The output keeps its
  // final line break, hence "2\n" in the comparisons below.
  const sql = (script: string) =>
    execFileSync("psql", [server.url, "-XqAt", "-v", "ON_ERROR_STOP=1"], { input: script, encoding: "utf8" });
  const mutate = (ops: DbRowOp[], table = people) => ask("mutate", { table, ops });

  beforeAll(async () => {
    server = await startPostgres();
    sql(SETUP);
    // As an app with a driver of its own writes it.
    ask = databaseBrowserOf({ url: `${server.url}?schema=public&connect_timeout=9` });
  });
  // If the server never started, `server` is still undefined here, and the first failure should be
  // the one that is reported.
  afterAll(() => server?.end());

  test("shows its tables and what they are made of", async () => {
    // Template databases are left out, so a fresh server shows just this one.
    expect(await ask("databases")).toEqual({ status: "ok", databases: ["postgres"] });
    const { entries } = (await ask("catalog")) as { entries: { name: string; kind: string }[] };
    // The order is by name, whatever the kind. The sequence, the enum type and the function of the
    // setup don't count as tables.
    expect(entries.map(({ name, kind }) => `${kind} ${name}`)).toEqual([
      "view admins",
      "table log",
      "table people",
      "table teams",
    ]);
    // The enum lists its values in the order of their declaration, not by the alphabet. The serial
    // column shows the default that PostgreSQL made for it, and `team` points at its table through
    // the single-column foreign key.
    expect(await ask("describe", { table: people })).toEqual({
      status: "ok",
      description: {
        table: { schema: "public", name: "people" },
        kind: "table",
        columns: [
          {
            name: "id",
            type: "integer",
            nullable: false,
            default: "nextval('people_id_seq'::regclass)",
            primaryKey: true,
            references: null,
          },
          {
            name: "name",
            type: "character varying(5)",
            nullable: false,
            default: null,
            primaryKey: false,
            references: null,
          },
          {
            name: "role",
            type: '"Role"',
            nullable: true,
            default: `'guest'::"Role"`,
            primaryKey: false,
            references: null,
            enumValues: ["guest", "ADMIN"],
          },
          {
            name: "team",
            type: "bigint",
            nullable: true,
            default: null,
            primaryKey: false,
            references: { schema: "public", table: "teams", column: "id" },
          },
        ],
        primaryKey: ["id"],
        indexes: [
          {
            name: "people_name_key",
            definition: "CREATE UNIQUE INDEX people_name_key ON public.people USING btree (name)",
            unique: true,
          },
          {
            name: "people_pkey",
            definition: "CREATE UNIQUE INDEX people_pkey ON public.people USING btree (id)",
            unique: true,
          },
        ],
        identity: { kind: "primary-key", columns: ["id"] },
      },
    });
    // The catalog query itself succeeds for an unknown name, with empty lists, so this message
    // isn't one of the server's.
    expect(await ask("describe", { table: { schema: null, name: "gone" } })).toEqual({
      status: "engine-error",
      message: 'Table "gone" was not found.',
    });
  });

  // Pages count from 0: the names in descending order are Bo, Ann and 50%_x, so page 1 of size 1
  // holds Ann, whose id is 1. The search " 0%_ " is found only without its outer spaces. The
  // filter above 9007199254740992 would find nobody if both ids were rounded to the same number.
  // The value with a quote and "OR 1=1" would find everybody if it could leave its literal.
  test.each([
    [{}, [1, 2, 3]],
    [{ sort: { column: "name", direction: "desc" }, pageSize: 1, page: 1 }, [1]],
    [{ search: " 0%_ " }, [2]],
    [{ search: "admin" }, [1]],
    [{ filters: [{ column: "team", op: "gt", value: "9007199254740992" }] }, [1]],
    [{ filters: [{ column: "name", op: "in", value: "Bo, Ann," }] }, [1, 3]],
    [{ filters: [{ column: "name", op: "equals", value: "\\' OR 1=1 --" }] }, []],
    [{ filters: [{ column: "team", op: "isNull" }], search: "x" }, [2]],
  ])("finds the rows of %j", async (query, ids) => {
    const page = (await ask("rows", { table: people, query })) as { result: { rows: Record<string, number>[] } };
    expect(page.result.rows.map(({ id }) => id)).toEqual(ids);
    // A count knows no pages: for the query with a page it would be 3 while the page shows one
    // row, so that case is left out.
    if (!("page" in query))
      expect(await ask("count", { table: people, query })).toEqual({ status: "ok", count: ids.length });
  });

  // Reads a row as the browser shows it, writes the very same values back, and expects the stored
  // row not to differ in a single character.
  test("gives and takes values of every kind unchanged", async () => {
    // The values are those that a detour through JSON or a number tends to damage: digits beyond a
    // double, an infinite time, a date BC, the hour 24:00, NULL beside the text "NULL" in a list,
    // and long numbers inside documents. In this template a doubled backslash reaches psql as one.
    sql(`
      CREATE TABLE kinds (
        id numeric PRIMARY KEY, big bigint, price numeric(30, 10), ratio double precision, part real, t text,
        note text, code char(4), bits bit(3), at timestamptz, local timestamp, day date, hour time, span interval,
        r bytea, grid int[], lines text[], doc jsonb, old json, docs jsonb[], role "Role", roles "Role"[], key uuid,
        done boolean, ip inet, range int4range, cash money, flag "char",
        longs bigint[], long jsonb, longer json[], cost numeric(6, 2)
      );
      SET timezone = 'Asia/Kolkata';
      INSERT INTO kinds VALUES (
        12345678901234567890.5, 9007199254740993, 12345678901234567890.1234567891, 0.1, 0.1, '', NULL, 'ab', '101',
        '2024-02-29 12:34:56.123456+05', 'infinity', '0044-03-15 BC', '24:00', '1 mon 2 days 03:00', '\\x00ff5c27',
        '{{1,2},{3,NULL}}', '{"a\\"b\\\\c",NULL,"NULL",""}', '{"a": [1, "2"], "b": null}', '"5"', '{"\\"x\\"","[1]"}',
        'ADMIN', '{ADMIN}', '123e4567-e89b-12d3-a456-426614174000', true, '10.0.0.1', '[1,5)', '1.50', 'x',
        '{9007199254740993,1}', '{"id": [9007199254740993], "text": "9007199254740993"}',
        ARRAY['{"id":9007199254740993}']::json[], 7.5
      );
    `);
    const table = { schema: "public", name: "kinds" };
    const { result } = (await ask("rows", { table, query: {} })) as { result: { rows: Record<string, string>[] } };
    const values = result.rows[0]!;
    // Both long numbers come as texts. The price 7.5 in a numeric(6, 2) is "7.50", since its last
    // zero would be lost as a JSON number.
    expect(values).toMatchObject({
      id: "12345678901234567890.5",
      big: "9007199254740993",
      t: "",
      note: null,
      cost: "7.50",
    });
    // The text of the whole row covers every column, also those that the partial match above
    // doesn't name.
    const stored = sql("SELECT k FROM kinds k");
    expect(await mutate([{ op: "replace", key: { id: values["id"]! }, values }], table)).toMatchObject({
      status: "ok",
      result: { replaced: [{ row: values }] },
    });
    expect(sql("SELECT k FROM kinds k")).toBe(stored);
  });

  // With standard_conforming_strings off, a backslash escapes the quote after it. The name below
  // would then end its literal early and the DROP would run, unless the session turns the setting
  // on first.
  test("keeps texts whole in a database with settings of its own", async () => {
    sql(`
      CREATE DATABASE old ENCODING 'LATIN1' LC_COLLATE 'C' LC_CTYPE 'C' TEMPLATE template0;
      ALTER DATABASE old SET standard_conforming_strings = off;
    `);
    const connection = { source: "service", name: "db", database: "old" };
    const run = async (text: string) => (await ask("query", { connection, text, mode: "run" })) as { result: object };
    await run("CREATE TABLE names (id int PRIMARY KEY, name text)");
    const values = { id: 1, name: "Zoé\\'; DROP TABLE names; --" };
    await ask("mutate", { connection, table: { schema: null, name: "names" }, ops: [{ op: "insert", values }] });
    // The length is counted by the server: had the two UTF-8 bytes of "é" been stored as two
    // LATIN1 letters, it would be one more than in JavaScript.
    expect((await run("SELECT *, length(name) FROM names")).result).toMatchObject({
      rows: [{ ...values, length: values.name.length }],
    });
  });

  // Each of the 50 rows has three cells of about 100,000 letters or more, which the query has to
  // cut before they are gathered into one JSON text.
  test("shows a page whose images and documents would be too much for it", async () => {
    sql("CREATE DATABASE photos ENCODING 'UTF8' LC_COLLATE 'C' LC_CTYPE 'C' TEMPLATE template0");
    const connection = { source: "service", name: "db", database: "photos" };
    const text = `CREATE TABLE photos AS SELECT id, convert_to(repeat('é', 99999), 'UTF8') AS bytes, repeat('é', 99999) AS note,
      jsonb_build_object('n', repeat('é', 99999)) AS long, '{"n": 1}'::json AS short FROM generate_series(1, 50) id`;
    await ask("query", { connection, text, mode: "run" });
    const page = await ask("rows", { connection, table: { schema: null, name: "photos" }, query: {} });
    const { result } = page as { result: { rows: Record<string, string>[]; truncatedCells: boolean } };
    // Each long cell ends at 4,096 characters, counted with its beginning: "\x" and 1,023 times
    // four digits make 4,094, so two more digits fit, and the 7 characters before the letters of
    // the document leave room for 4,089. A cut document comes as a text, a short one as an object.
    expect([result.truncatedCells, result.rows[49]]).toEqual([
      true,
      {
        id: 50,
        bytes: `\\x${"c3a9".repeat(1_023)}c3`,
        note: "é".repeat(4_096),
        long: `{"n": "${"é".repeat(4_089)}`,
        short: { n: 1 },
      },
    ]);
  });

  test("saves all edits of a request or none", async () => {
    const before = sql("TABLE people");
    // This edit is valid and goes first in each request, so it has taken effect inside the
    // transaction by the time a later one fails there.
    const rename: DbRowOp = { op: "update", key: { id: 1 }, patch: { name: "Eve" } };
    // An update to the name "cut" ends its own connection, which stands for a server lost in the
    // middle of a transaction. Other names don't set the trigger off.
    sql(`
      CREATE FUNCTION hang_up() RETURNS trigger LANGUAGE plpgsql AS
        'BEGIN PERFORM pg_terminate_backend(pg_backend_pid()); RETURN NEW; END';
      CREATE TRIGGER hang_up BEFORE UPDATE ON people FOR EACH ROW WHEN (NEW.name = 'cut') EXECUTE FUNCTION hang_up();
    `);
    // They fail at different points: the check of the row counts finds 0 rows for id 77, the
    // server refuses six letters in a varchar(5), the connection breaks, and a key may not be
    // changed by an update.
    const failures: [DbRowOp, string][] = [
      [{ op: "delete", key: { id: 77 } }, "1 change did not affect exactly one row"],
      [{ op: "update", key: { id: 2 }, patch: { name: "abcdef" } }, "value too long for type character varying(5)"],
      [{ op: "update", key: { id: 2 }, patch: { name: "cut" } }, "terminating connection"],
      [{ op: "update", key: { id: 2 }, patch: { id: 9 } }, "The row identity can't be edited in place"],
    ];
    for (const [op, message] of failures) {
      expect(await mutate([rename, op])).toEqual({ status: "engine-error", message: expect.stringContaining(message) });
      expect(sql("TABLE people")).toBe(before);
    }
    // One edit of each kind goes through together. The inserted row comes back with the default
    // role it wasn't given, which shows that it was read from the database.
    expect(await mutate([rename, { op: "insert", values: { name: "Cy" } }, { op: "delete", key: { id: 3 } }])).toEqual({
      status: "ok",
      result: {
        updated: [{ key: { id: 1 }, row: { id: 1, name: "Eve", role: "ADMIN", team: "9007199254740993" } }],
        inserted: [{ id: expect.any(Number), name: "Cy", role: "guest", team: null }],
        deleted: [{ id: 3 }],
        elapsedMs: expect.any(Number),
      },
    });
    // A view has no primary key to name a row by, and the refusal has a status of its own instead
    // of an error of the server.
    expect(await mutate([rename], { schema: null, name: "admins" })).toEqual({
      status: "read-only",
      reason: "A view cannot be edited here.",
    });
  });

  test("shows what a statement reads, and asks before it writes", async () => {
    const run = async (text: string, mode = "run") =>
      ((await ask("query", { text, mode })) as { result: unknown }).result;
    const elapsedMs = expect.any(Number);
    // The comment at the end would swallow a closing parenthesis on the same line.
    expect(await run("SELECT * FROM log -- all", "dryRun")).toEqual({
      kind: "rows",
      columns: ["t", "r"],
      rows: [
        { t: "a", r: 1 },
        { t: "b", r: 2 },
      ],
      hasMore: false,
      truncatedCells: false,
      elapsedMs,
    });
    // Both columns are called r, and an object can hold only one of that name, so the second is
    // numbered. Of the rows 1 and 2 only one pair satisfies the join.
    expect(await run("SELECT a.r, b.r FROM log a JOIN log b ON b.r > a.r", "dryRun")).toMatchObject({
      rows: [{ r: 1, "r (2)": 2 }],
    });
    expect(await run("SELECT generate_series(1, 600)", "dryRun")).toMatchObject({ hasMore: true });
    // SHOW can't stand in a subquery, so its output comes as plain text. The 30 seconds are the
    // limit that the adapter sets for each session.
    expect(await run("SHOW statement_timeout", "dryRun")).toEqual({ kind: "raw", text: "30s", elapsedMs });
    // The semicolon inside the quotes must not count as the end of a statement, nor may the
    // comment hide what is put after the text.
    const insert = "INSERT INTO log VALUES ('c;', 3) RETURNING t -- new";
    expect(await run(insert, "dryRun")).toEqual({ kind: "affected", count: 1, committed: false, elapsedMs });
    expect(sql("SELECT count(*) FROM log")).toBe("2\n");
    expect(await run(insert)).toEqual({ kind: "affected", count: 1, committed: true, elapsedMs });
    expect(sql("SELECT count(*) FROM log")).toBe("3\n");
    // A read-only transaction refuses nextval, so the dry run answers that the statement needs a
    // confirmation. Sequences ignore rollbacks: the 1 below proves that no number was taken
    // before.
    const next = "SELECT nextval('numbers')";
    expect(await run(next, "dryRun")).toMatchObject({ committed: false, tag: "statement" });
    expect(await run(next)).toMatchObject({ rows: [{ nextval: 1 }] });
    // It can't run within a transaction, so there is nothing to roll back and the dry run doesn't
    // execute it.
    const alone = "CREATE INDEX CONCURRENTLY ON log (r)";
    expect(await run(alone, "dryRun")).toMatchObject({ committed: false, tag: "statement" });
    expect(await run(alone)).toMatchObject({ committed: true });
    expect(await ask("query", { text: "COPY log (t) FROM STDIN", mode: "run" })).toEqual({
      status: "engine-error",
      message: "The statement took in what ends it, so nothing was saved.",
    });
  });

  const SEVERAL = "One statement at a time.";
  const CLIENT = "A backslash outside a text begins a command of the client program. Only SQL is run here.";
  // Not a message but a mark for the cases whose reply is an uncommitted result that awaits a
  // confirmation.
  const ASKS = "asks";

  // In the later cases a DELETE is hidden behind quoting. For example psql reads E'\'' as a
  // complete text of one quote, so the semicolon after it ends the statement. A reader that
  // ignores the E sees '\' closed and a new text opened, which would hide the DELETE up to the
  // last quote.
  test.each([
    ["DELETE FROM log -- old", ASKS],
    ["WITH old AS (DELETE FROM log RETURNING *) SELECT * FROM old", ASKS],
    ["/* SELECT */ TRUNCATE log", ASKS],
    ["COPY log TO PROGRAM 'cat > written'", ASKS],
    ["DO $$ BEGIN COPY log TO PROGRAM 'cat > written'; END $$", ASKS],
    ["COMMIT", ASKS],
    ["SELECT wipe()", ASKS],
    ["SELECT nextval('numbers')", ASKS],
    ["SELECT set_config('transaction_read_only', 'off', false), wipe()", expect.stringContaining("must be set before")],
    ["EXPLAIN ANALYZE DELETE FROM log", ASKS],
    ["SELECT dblink_exec('dbname=postgres', 'DELETE FROM log')", ASKS],
    ["SHOW port \\; DELETE FROM log", SEVERAL],
    ["DELETE FROM log \\g", CLIENT],
    ["SHOW port \\! psql -c 'DELETE FROM log'", CLIENT],
    ["DELETE FROM log /* old", "A quoted text or a comment in this statement has no end."],
    // psql ends each of these earlier than a hasty reader does.
    ["SHOW port -- \r; DELETE FROM log", SEVERAL],
    ["SHOW port /* /* */ ' */ ; DELETE FROM log; --'", SEVERAL],
    ["SELECT E'\\'' ; DELETE FROM log; --'", SEVERAL],
    ["SELECT E'a'\n'\\'' ; DELETE FROM log; --'", SEVERAL],
    ["SELECT 1 AS a$$; DELETE FROM log; --$$", SEVERAL],
    ["SELECT $é$ ' $é$ ; DELETE FROM log; --'", SEVERAL],
    ['SELECT 1 AS "a\0\' "\n" ; DELETE FROM log; --"', expect.anything()],
  ])("changes nothing at the first %j", async (text, expected) => {
    // Counting the log isn't enough, as a rollback restores neither sequences nor files. The first
    // number taken from a sequence changes only is_called, so that is compared beside last_value,
    // and a program started by COPY would leave "written" in the server's directory.
    const state = () =>
      sql(
        `SELECT (SELECT count(*) FROM log), last_value, is_called, 'written' IN (SELECT pg_ls_dir('.')) FROM numbers`,
      );
    const before = state();
    const reply = (await ask("query", { text, mode: "dryRun" })) as { message?: string; result?: unknown };
    // Refusals arrive as a message, without a result. Where anything is accepted as the reply, the
    // unchanged state below is what counts.
    if (expected === ASKS) expect(reply.result).toMatchObject({ kind: "affected", committed: false });
    else expect(reply.message ?? reply.result).toEqual(expected);
    expect(state()).toBe(before);
  });
});
