import { execFileSync } from "node:child_process";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { DbCell, DbRow, DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { databaseBrowserOf } from "#test/database-browser.ts";
import type { DatabaseServer } from "#test/database-servers.ts";
import { startRedis } from "#test/database-servers.ts";
import { describeWith } from "#test/machine.ts";
import { changeStatements } from "../change-statements.ts";
import { createRedisAdapter } from "./redis.ts";

const PASSWORD = "it's $HOME";

const DATA = String.raw`
  MSET user:1 ann user:10 "{\"n\": [1], \"t\": \"x\"}" "user:a\nb" line order:9 "{\"id\":9007199254740993}" plain "" :odd 1
  SET "user:\xc3\xa9" "\xff\x00" EX 1000
  HSET hash a 1 "b c" "\"q\""
  RPUSH list x y
  SADD set only
  ZADD zset 1.5 m inf top
  XADD stream 1-1 f v
`;

const all = { schema: null, name: "*" };

describeWith("Redis", "a Redis database", () => {
  let server: DatabaseServer;
  let ask: ReturnType<typeof databaseBrowserOf>;
  const cli = (commands: string) =>
    execFileSync("redis-cli", ["-p", new URL(server.url).port, "--no-raw"], {
      input: commands,
      encoding: "utf8",
      env: { ...process.env, REDISCLI_AUTH: PASSWORD },
    });
  const mutate = (ops: DbRowOp[]) => ask("mutate", { table: all, ops });
  const rows = async (query: object, name = "*") =>
    ((await ask("rows", { table: { schema: null, name }, query })) as { result: { rows: DbRow[] } }).result.rows;
  const run = async (text: string, mode = "dryRun") => {
    const { message, result } = (await ask("query", { text, mode })) as { message?: string; result?: unknown };
    return message ?? result;
  };

  beforeAll(async () => {
    server = await startRedis(PASSWORD);
    ask = databaseBrowserOf({ url: server.url, variable: "REDIS_URL" });
  });
  beforeEach(() => cli(`FLUSHALL\n${DATA}`));
  afterAll(() => server?.end());

  test("shows its keyspaces", async () => {
    const keyspace = { schema: null, kind: "keyspace" };
    expect(await ask("catalog")).toEqual({
      status: "ok",
      entries: [
        { ...keyspace, name: "*", estimatedRows: 12 },
        { ...keyspace, name: "user", estimatedRows: 4 },
        { ...keyspace, name: "order", estimatedRows: 1 },
      ],
    });
    expect(await ask("describe", { table: { schema: null, name: "user" } })).toMatchObject({
      description: { identity: { kind: "key", columns: ["key"] }, inferredFromSample: 4, columns: { length: 5 } },
    });
    cli("FLUSHALL");
    expect(await ask("catalog")).toEqual({ status: "ok", entries: [] });
    expect(await rows({ filters: [{ column: "type", op: "equals", value: "hash" }] })).toEqual([]);
  });

  test("shows each key with its value", async () => {
    const shown = (await rows({})).map(({ key, length, ttl, type, value }) => [key, type, ttl, length, value]);
    expect(shown).toEqual([
      [":odd", "string", -1, 1, "1"],
      ["hash", "hash", -1, 2, { a: "1", "b c": '"q"' }],
      ["list", "list", -1, 2, ["x", "y"]],
      ["order:9", "string", -1, 23, '{"id":9007199254740993}'],
      ["plain", "string", -1, 0, ""],
      ["set", "set", -1, 1, ["only"]],
      ["stream", "stream", -1, 1, [["1-1", ["f", "v"]]]],
      ["user:1", "string", -1, 3, "ann"],
      ["user:10", "string", -1, 20, { n: [1], t: "x" }],
      ["user:é", "string", expect.any(Number), 2, { __bytes__: 2 }],
      ["user:a\nb", "string", -1, 4, "line"],
      [
        "zset",
        "zset",
        -1,
        2,
        [
          ["m", 1.5],
          ["top", "inf"],
        ],
      ],
    ]);
  });

  const key = (op: string, value: string) => ({ filters: [{ column: "key", op, value }] });
  test.each([
    ["user", {}, ["user:1", "user:10", "user:é", "user:a\nb"]],
    ["user", { sort: { column: "key", direction: "desc" }, page: 1, pageSize: 1 }, ["user:é"]],
    ["user", { search: " 1 " }, ["user:1", "user:10"]],
    ["*", { search: "*" }, []],
    ["*", key("equals", "user:1"), ["user:1"]],
    ["*", key("contains", "a\n"), ["user:a\nb"]],
    // Both have an "x" in the form in which the client prints them.
    ["*", key("contains", "x"), []],
    ["*", key("startsWith", "user:é"), ["user:é"]],
    ["*", key("in", "set, user:1, us.r:10"), ["set", "user:1"]],
    ["*", key("in", " , "), []],
    ["*", { filters: [{ column: "type", op: "equals", value: " Hash " }] }, ["hash"]],
  ])("finds the keys of %s with %j", async (name, query, keys) => {
    expect((await rows(query, name)).map((row) => row["key"])).toEqual(keys);
    if (!("page" in query))
      expect(await ask("count", { table: { schema: null, name }, query })).toEqual({
        status: "ok",
        count: keys.length,
      });
  });

  test("walks more keys than it shows", async () => {
    cli(`EVAL "for i = 1, 30000 do redis.call('SET', 'many:' .. i .. string.rep('x', 100), i) end" 0`);
    cli("SET many:cart 1");
    const { entries } = (await ask("catalog")) as { entries: object[] };
    expect(entries.slice(0, 2)).toMatchObject([{ estimatedRows: 30_013 }, { name: "many", estimatedRows: 30_001 }]);
    expect(await rows({ pageSize: 500 }, "many")).toHaveLength(500);
    expect(await rows(key("equals", "many:cart"), "many")).toHaveLength(1);
  });

  test("shows the beginning of long sets and hashes, and takes no new value for them", async () => {
    const fill = (command: string) => `EVAL "for i = 1, 50000 do ${command} end" 0`;
    cli(
      `${fill("redis.call('SADD', 'long:set', 'member-' .. i)")}\n${fill("redis.call('HSET', 'long:hash', i, 'value')")}`,
    );
    const [hash, set] = await rows({}, "long");
    expect([Object.keys(hash!["value"]!).length, hash!["length"], (set!["value"] as DbCell[]).length]).toEqual([
      200, 50_000, 200,
    ]);
    expect(await mutate([update("long:hash", { value: { a: 1 } })])).toMatchObject({
      message: expect.stringContaining("Only the first 200"),
    });
  });

  test("shows the beginnings of texts that would be too much for a page, and never takes bytes for a text", async () => {
    cli(`EVAL "for i = 1, 50 do redis.call('SET', 'page:' .. i, 'x' .. string.rep('é', 60000)) end" 0`);
    cli(`EVAL "redis.call('SET', 'page:1', 'x' .. string.rep('\\\\255', 60000))" 0`);
    const pages = await rows({ sort: { column: "key", direction: "asc" } }, "page");
    expect(pages).toHaveLength(50);
    expect(pages.slice(0, 2).map(({ value }) => value)).toEqual([{ __bytes__: 60_001 }, `x${"é".repeat(4_095)}`]);
    cli(`EVAL "for i = 1, 50 do redis.call('DEL', 'page:' .. i) end" 0`);
  });

  test("writes each value as the key's type holds it", async () => {
    const long = "it's ".repeat(40_000);
    const edits: [string, DbRow][] = [
      ["user:1", { value: long, ttl: "60.9" }],
      ["user:10", { value: { n: ["é\n"] } }],
      ["hash", { value: { z: "\\", n: 5 } }],
      ["list", { value: ["a b", [1]] }],
      ["set", { value: ["other"], ttl: null }],
      [
        "zset",
        {
          value: [
            ["big", "0x10"],
            ["top", "inf"],
          ],
        },
      ],
      ["user:é", { ttl: 0 }],
    ];
    const reply = await mutate([
      ...edits.map(([name, patch]): DbRowOp => ({ op: "update", key: { key: name }, patch })),
      { op: "insert", values: { key: "new", value: "v", ttl: "", type: "string" } },
      { op: "delete", key: { key: "plain" } },
    ]);
    expect(reply).toMatchObject({
      status: "ok",
      result: { updated: { length: 7 }, inserted: [{ key: "new", value: "v", ttl: -1 }], deleted: [{ key: "plain" }] },
    });
    expect(cli("GET user:1")).toBe(`"${long}"\n`);
    const stored = await rows({});
    expect(Object.fromEntries(stored.map((row) => [row["key"], row["value"]]))).toMatchObject({
      "user:10": { n: ["é\n"] },
      hash: { z: "\\", n: "5" },
      list: ["a b", "[1]"],
      set: ["other"],
      zset: [
        ["big", 16],
        ["top", "inf"],
      ],
      "user:é": { __bytes__: 2 },
    });
    const ttls = Object.fromEntries(stored.map((row) => [row["key"], row["ttl"]]));
    expect(ttls).toMatchObject({ "user:1": expect.toSatisfy((ttl) => ttl > 0 && ttl <= 60), "user:é": -1 });
  });

  const update = (name: string, patch: DbRow): DbRowOp => ({ op: "update", key: { key: name }, patch });
  const WRONG_SHAPE = "This key's type can't hold the value you entered.";
  test.each<[DbRowOp, string]>([
    [{ op: "delete", key: { key: "gone" } }, "That key no longer exists."],
    [update("gone", { ttl: 5 }), "That key no longer exists."],
    [update("gone", { value: "x" }), "That key no longer exists."],
    [{ op: "insert", values: { key: "list", value: "x" } }, "A key with that name already exists."],
    [update("hash", { value: "x" }), WRONG_SHAPE],
    [update("stream", { value: [] }), WRONG_SHAPE],
    [update("zset", { value: [["a", "0b2x"]] }), WRONG_SHAPE],
    [
      update("long", { value: ["x"] }),
      "Only the first 200 items of this key are shown, so its value can't be replaced here.",
    ],
  ])("stops at the edit %j", async (op, message) => {
    cli(`EVAL "for i = 1, 201 do redis.call('RPUSH', 'long', i) end" 0`);
    const first = update("plain", { value: "done" });
    expect(await mutate([first, op, update("plain", { value: "too far" })])).toMatchObject({
      status: "partial",
      message,
      failedOp: 1,
      result: { updated: [{ row: { value: "done" } }] },
    });
    expect(cli("GET plain\nLLEN long\nTYPE zset\nLLEN list")).toBe('"done"\n(integer) 201\nzset\n(integer) 2\n');
  });

  test.each<[DbRowOp, string]>([
    [update("plain", { length: 5 }), "A key's length follows from its value and can't be edited directly."],
    [update("plain", { ttl: "abc" }), 'A TTL is a number of seconds: "abc"'],
    // The server would refuse it only after it took the value.
    [update("plain", { value: "x", ttl: 1e16 }), "A TTL is a number of seconds: 10000000000000000"],
    [
      update("user:é", { value: { __bytes__: 2 } }),
      "This key holds bytes that are no text, so they can't be saved here.",
    ],
    [
      { op: "insert", values: { key: "h", type: "hash" } },
      "Only a string key can be created from the grid, not a hash.",
    ],
  ])("refuses %j before anything runs", async (op, message) => {
    expect(await mutate([update("plain", { value: "x" }), op])).toEqual({ status: "engine-error", message });
    expect(cli("GET plain")).toBe('""\n');
  });

  test("puts no value in the place of one that somebody else changed", async () => {
    cli("SADD set more\nZADD zset 0.1 n");
    const before = new Map((await rows({})).map((row) => [row["key"], row]));
    const edits: [string, DbCell, string][] = [
      ["user:1", "bob", "APPEND user:1 a"],
      ["user:10", { n: [2] }, 'SET user:10 "{}"'],
      ["hash", { a: "2" }, "HSET hash new 1"],
      ["list", ["x"], "RPUSH list z"],
      ["set", ["only"], "SREM set more"],
      ["zset", [["m", 2]], "ZINCRBY zset 1 n"],
    ];
    const save = (name: string, value: DbCell) =>
      mutate([{ ...update(name, { value }), before: before.get(name)! } as DbRowOp]);
    for (const [name, value, change] of edits) {
      cli(change);
      const now = await rows(key("equals", name));
      expect(await save(name, value)).toMatchObject({
        status: "partial",
        message: "Somebody else has changed this value since. Discard your change to see the present one.",
      });
      expect(await rows(key("equals", name))).toEqual(now);
      before.set(name, now[0]!);
      expect(await save(name, value)).toMatchObject({ status: "ok", result: { updated: [{ row: { value } }] } });
    }
  });

  test("tells what an edit will run, as the console takes it", async () => {
    const { description } = (await ask("describe", { table: all })) as { description: DbTableDescription };
    const edits = [update("plain", { value: "a b", ttl: 5 }), update("hash", { value: { f: 1 } })];
    const [plain = "", hash] = changeStatements("redis", all, edits, description);
    expect(await run(plain, "run")).toMatchObject({ kind: "raw" });
    expect(cli("GET plain")).toBe('"a b"\n');
    expect(hash).toBe('# string: SET "hash" "{\\"f\\":1}"\n# hash: DEL "hash"\n# hash: HSET "hash" "f" "1"');
  });

  test("shows what commands read, and asks before they write", async () => {
    const elapsedMs = expect.any(Number);
    const table = { hasMore: false, truncatedCells: false, elapsedMs };
    expect(await run("hgetall hash")).toEqual({
      kind: "rows",
      columns: ["field", "value"],
      rows: [
        { field: "a", value: "1" },
        { field: "b c", value: '"q"' },
      ],
      ...table,
    });
    expect(await run("SCAN 0 MATCH li* COUNT 100")).toMatchObject({ columns: ["value"], rows: [{ value: "list" }] });
    expect(await run("# both\nGET user:1\n\nGET nope")).toEqual({
      kind: "raw",
      text: '[\n  "ann",\n  null\n]',
      elapsedMs,
    });
    expect(await run("INFO server")).toMatchObject({
      kind: "raw",
      text: expect.stringMatching(/^# Server\nredis_version/),
    });
    expect(await run("LLEN hash")).toMatch(/^redis: WRONGTYPE/);
    const affected = { kind: "affected", committed: false, elapsedMs };
    expect(await run("DEL list gone list")).toEqual({ ...affected, count: 1 });
    expect(await run("FLUSHDB")).toEqual({ ...affected, count: 12, tag: "FLUSH" });
    expect(await run("SET n 1\nINCR n", "run")).toEqual({ kind: "raw", text: '[\n  "OK",\n  2\n]', elapsedMs });
    expect(await run("LPOP list", "run")).toMatchObject({ kind: "raw", text: '"x"' });
    expect(await run("ZCOUNT zset 0 9")).toMatchObject({ kind: "raw", text: "1" });
  });

  test("says of several commands that some may be done when one fails", async () => {
    await expect(run("LPUSH list a\nINCR user:1", "run")).rejects.toThrow("redis: ERR value is not an integer");
    expect(await run("INCR user:1", "run")).toMatch("redis: ERR value is not an integer");
  });

  const NO_DRY_RUN = expect.objectContaining({ committed: false, tag: "no dry run for this command" });
  test.each([
    ["GETEX list EX 1", NO_DRY_RUN],
    ["GETDEL user:1", NO_DRY_RUN],
    ["SORT list ALPHA STORE plain", NO_DRY_RUN],
    ["GEORADIUS geo 1 1 1 m STORE plain", NO_DRY_RUN],
    ["EVAL \"redis.call('FLUSHALL')\" 0", NO_DRY_RUN],
    ["FUNCTION LOAD \"#!lua name=f\\nredis.register_function('f', function() end)\"", NO_DRY_RUN],
    ["MULTI\nSET user:1 x\nEXEC", NO_DRY_RUN],
    // The client repeats a command behind a number.
    ["2 RPUSH list z", NO_DRY_RUN],
    ['"S\\x45T" user:1 x', NO_DRY_RUN],
    ["GET user:1\nSET user:1 x", NO_DRY_RUN],
    ["CONFIG SET maxmemory 1gb", NO_DRY_RUN],
    ["GET user:1\rSET user:1 x", expect.stringMatching(/^redis: ERR wrong number of arguments/)],
    ["GET 'user:1", 'That is not a command Redis can read: "GET \'user:1"'],
    ["blpop list 0", "BLPOP would never return, so this console does not run it."],
    ["# DEL user:1", "There is nothing to run."],
  ])("changes nothing at the first %j", async (text, expected) => {
    const state = () =>
      cli("GET user:1\nLRANGE list 0 -1\nTTL list\nGET plain\nDBSIZE\nFUNCTION LIST\nCONFIG GET maxmemory");
    const before = state();
    expect(await run(text)).toEqual(expected);
    expect(state()).toBe(before);
  });

  test("tells why a server opens no database", async () => {
    const { host } = new URL(server.url);
    const urls = {
      [`redis://:wrong@${host}`]: /^AUTH failed: WRONGPASS/,
      "redis://127.0.0.1:1": /^Could not connect to Redis/,
      "redis://127.0.0.1/300": /^That Redis connection URL names no database this client can select: "300"$/,
    };
    for (const [url, message] of Object.entries(urls)) {
      const other = databaseBrowserOf({ url, variable: "REDIS_URL" });
      for (const method of ["catalog", "describe", "count", "mutate"] as const) {
        const reply = await other(method, { table: all, query: {}, ops: [update("plain", { value: "x" })] });
        expect(reply).toEqual({ status: "engine-error", message: expect.stringMatching(message) });
      }
    }
    expect(() => createRedisAdapter("http://me:secret@cache")).toThrow(
      'That is not a Redis connection URL: "http://me@cache/"',
    );
  });
});
