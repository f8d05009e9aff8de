/*
 * Puts the adapter for MySQL and MariaDB together from its parts. Most operations come in pairs:
 * one builds a client command with SQL on its standard input, the other reads the JSON lines which
 * that SQL prints. Nothing here runs a command or keeps state between calls; whoever runs it
 * passes the output to the matching parser. All operations but the console share one preamble,
 * which sets the session's mode before the query.
 */
import type { DbTableRef } from "#shared/db-browser/types.ts";
import { quoteIdentifier } from "../identifiers.ts";
import { parseExactRows } from "./json-payload.ts";
import type { MysqlConnection } from "./mysql-client.ts";
import { MYSQL_TIME_LIMIT, mysqlArgv, mysqlConsoleArgv, parseMysqlUrl } from "./mysql-client.ts";
import { mysqlConsoleScript, parseMysqlConsole } from "./mysql-console.ts";
import { mysqlDescribeSql, mysqlDescription } from "./mysql-describe.ts";
import { mysqlJsonLines } from "./mysql-json-lines.ts";
import { mysqlMutateSql, parseMysqlMutate } from "./mysql-mutate.ts";
import { mysqlDialect, mysqlRowJson } from "./mysql-values.ts";
import { buildOrderByClause, buildWhereClause, joinSql } from "./predicates.ts";
import type { DbAdapter, DbOp } from "./types.ts";

/** So that double quotes mean names, and a backslash escapes in texts. */
const SESSION = "SET SESSION sql_mode = CONCAT(REPLACE(@@sql_mode, 'NO_BACKSLASH_ESCAPES', ''), ',ANSI_QUOTES');";

/**
 * Other kinds, such as MariaDB's sequences, are left out by the type filter.
 */
const CATALOG_SQL = `SELECT JSON_OBJECT('name', TABLE_NAME, 'kind', TABLE_TYPE, 'rows', TABLE_ROWS)
FROM information_schema.TABLES WHERE TABLE_SCHEMA = DATABASE() AND TABLE_TYPE IN ('BASE TABLE', 'VIEW')
ORDER BY TABLE_NAME;`;

/**
 * The program `true` ends at once with success and prints nothing.
 */
const NOTHING: DbOp = { argv: ["true"], stdin: "" };

/** Browses MySQL and MariaDB through the client of either, which the workspace's container gets at the first use. */
export function createMysqlAdapter(url: string, database?: string): DbAdapter {
  const given = parseMysqlUrl(url);
  const connection: MysqlConnection = { ...given, database: database ?? given.database };
  // The mode has to be set before the query, whose names in double quotes would otherwise be read
  // as texts.
  const op = (sql: string): DbOp => ({
    argv: mysqlArgv(connection),
    stdin: `${MYSQL_TIME_LIMIT}\n${SESSION}\n${sql}\n`,
  });
  return {
    kind: "mysql",

    databases: () =>
      op("SELECT JSON_OBJECT('name', SCHEMA_NAME) FROM information_schema.SCHEMATA ORDER BY SCHEMA_NAME;"),
    parseDatabases: (stdout) => mysqlJsonLines<{ name: string }>(stdout).map(({ name }) => name),

    catalog: () => op(CATALOG_SQL),
    // The server's row number is only an estimate, and a view has none.
    parseCatalog: (stdout) =>
      mysqlJsonLines<{ name: string; kind: string; rows: number | null }>(stdout).map(({ name, kind, rows }) => ({
        schema: null,
        name,
        kind: kind === "VIEW" ? "view" : "table",
        estimatedRows: kind === "VIEW" || rows === null ? null : Number(rows),
      })),

    describe: ({ name }) => op(mysqlDescribeSql(name)),
    parseDescribe: (stdout, { name }) => mysqlDescription(name, mysqlJsonLines(stdout)),

    // One row beyond the page is read, which shows whether another page follows. For page 2 of 50
    // rows this is LIMIT 51 OFFSET 100.
    rows: (table, query, { columns }) =>
      op(
        `${joinSql(
          `SELECT ${mysqlRowJson(columns)} FROM ${quoted(table)}`,
          buildWhereClause(query, columns, mysqlDialect(columns)),
          buildOrderByClause(query.sort, columns),
          `LIMIT ${query.pageSize + 1} OFFSET ${query.page * query.pageSize}`,
        )};`,
      ),
    // The exact parser takes an array of rows, so each line is wrapped as an array of one and its
    // row taken out again.
    parseRows: (stdout) => ({ rows: mysqlJsonLines(stdout, (line) => parseExactRows(`[${line}]`)[0]) }),

    // The condition is built just as for the rows, so the count matches what the pages show.
    count: (table, query, { columns }) =>
      op(
        `${joinSql(
          `SELECT JSON_OBJECT('count', COUNT(*)) FROM ${quoted(table)}`,
          buildWhereClause(query, columns, mysqlDialect(columns)),
        )};`,
      ),
    parseCount: (stdout) => mysqlJsonLines<{ count: number }>(stdout)[0]?.count ?? 0,

    mutate: (table, ops, description) => op(mysqlMutateSql(table, ops, description)),
    // The printed `seq` is an edit's index in `ops`, so the parser needs the same list in the same
    // order.
    parseMutate: (stdout, ops) => parseMysqlMutate(mysqlJsonLines(stdout), ops),

    // The person's text does not pass through `op`, so the preamble's change of mode is not put
    // before it.
    console: (text, mode) => {
      const script = mysqlConsoleScript(text, mode, connection.database);
      return script
        ? { argv: mysqlConsoleArgv(connection, script.output), stdin: `${MYSQL_TIME_LIMIT}\n${script.sql}\n` }
        : NOTHING;
    },
    parseConsole: parseMysqlConsole,
  };
}

/**
 * Gives the name in double quotes, which is right only after the preamble has turned on
 * ANSI_QUOTES.
 */
function quoted({ name }: DbTableRef): string {
  return quoteIdentifier(name, "table");
}
