/*
 * Pairs each operation on a Redis keyspace with a script for the client and a parser for what that
 * script prints. The adapter runs nothing itself: a builder such as rows returns an operation, and
 * its parser later gets the standard output, so both halves must agree on the format. Keys declare
 * no columns, so every keyspace is described with the same five and a row is identified by its key
 * alone.
 */
import type { DbColumn } from "#shared/db-browser/types.ts";
import { shellSingleQuote } from "../identifiers.ts";
import { redisClient } from "./redis-client.ts";
import { parseRedisConsole, redisConsoleCommands } from "./redis-console.ts";
import {
  parseRedisCatalog,
  REDIS_CATALOG_SCRIPT,
  redisCountScript,
  redisKeyspacePattern,
  redisRowsScript,
} from "./redis-keys.ts";
import { parseRedisMutate, redisMutateScript } from "./redis-mutate.ts";
import { parseRedisRows } from "./redis-rows.ts";
import type { DbAdapter } from "./types.ts";

const DESCRIBE_SAMPLE = 1_000;

function column(name: string, type: string): DbColumn {
  return {
    name,
    type,
    nullable: !["key", "type"].includes(name),
    default: null,
    primaryKey: name === "key",
    references: null,
  };
}

const COLUMNS = [
  column("key", "string"),
  column("type", "string"),
  column("ttl", "integer"),
  column("length", "integer"),
  column("value", "json"),
];

/** Browses Redis and Valkey through redis-cli: each key is a row, and what its name has before the first colon a table. */
export function createRedisAdapter(url: string): DbAdapter {
  const client = redisClient(url);
  return {
    kind: "redis",

    catalog: () => client.script(REDIS_CATALOG_SCRIPT),
    parseCatalog: parseRedisCatalog,

    // The pattern is quoted because it becomes part of a shell script. Each line that scan prints
    // counts as one sampled key.
    describe: ({ name }) =>
      client.script(`scan ${shellSingleQuote(redisKeyspacePattern(name))} ${DESCRIBE_SAMPLE} | wc -l`),
    // Number ignores the blanks that some systems put around the count of wc, and turns an empty
    // output into 0.
    parseDescribe: (stdout, { name }) => ({
      table: { schema: null, name },
      kind: "keyspace",
      columns: COLUMNS,
      primaryKey: ["key"],
      indexes: [],
      identity: { kind: "key", columns: ["key"] },
      inferredFromSample: Number(stdout),
    }),

    rows: ({ name }, query) => client.script(redisRowsScript(name, query)),
    parseRows: (stdout) => ({ rows: parseRedisRows(stdout) }),

    count: ({ name }, query) => client.script(redisCountScript(name, query)),
    parseCount: Number,

    // As an argument, a long value would be refused by the system.
    mutate: (_table, ops, description) => client.script('eval "$(cat)"', redisMutateScript(ops, description)),
    parseMutate: parseRedisMutate,

    console: (text, mode) => {
      const commands = redisConsoleCommands(text, mode);
      // Without commands, "true" succeeds and prints nothing, so the caller still gets an
      // operation to run.
      return commands ? client.script("cli", `${commands.join("\n")}\n`) : { argv: ["true"], stdin: "" };
    },
    parseConsole: parseRedisConsole,
  };
}
