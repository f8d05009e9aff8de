import type { DbConsoleMode, DbRow } from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";
import {
  CONSOLE_FETCH_LIMIT,
  capConsoleRows,
  consoleColumns,
  distinctNames,
  withDistinctNames,
} from "./console-shared.ts";
import { parseExactRows, parseJsonPayload } from "./json-payload.ts";
import type { ConsoleStatement } from "./sql-console.ts";
import { consoleStatement, POSTGRES_SYNTAX } from "./sql-console.ts";
import type { ParsedConsoleResult } from "./types.ts";

/** Stands before the number of rows that a write touched. */
const PG_ROW_COUNT_MARKER = "__TARN_ROW_COUNT__";
const ROW_COUNT_RE = new RegExp(`^${PG_ROW_COUNT_MARKER} (\\d+)\\s*$`, "gm");

/** The rows that a write returns come with their names, and with marks between them that no text has. */
const [CELL_END, ROW_END, NULL] = ["\x1f", "\x1e", "\x1d"] as const;
const RETURNED_FORM = `\\pset tuples_only off
\\pset footer off
\\pset fieldsep '\\x1f'
\\pset recordsep '\\x1e'
\\pset null '\\x1d'`;

/** They reach beyond the transaction, to files, programs and other transactions, so no rollback takes them back. */
const WITHOUT_DRY_RUN = new Set(["COPY", "DO", "CALL", "PREPARE"]);

/**
 * Functions that do the same from within any statement, also in a read-only transaction: over a connection of their own, in
 * files, or to other sessions. With U& a name can be written in other characters.
 */
const REACHES_BEYOND = /dblink|lo_export|pg_file_|pg_(?:terminate|cancel)_backend|replication_slot|U&"/i;

/** They refuse to run within a transaction. */
function runsAlone({ keyword, sql }: ConsoleStatement): boolean {
  const isOfServer = /^(?:CREATE|DROP|REINDEX|ALTER)$/.test(keyword);
  return keyword === "VACUUM" || (isOfServer && /\b(?:DATABASE|TABLESPACE|CONCURRENTLY|SYSTEM)\b/i.test(sql));
}

/** Whether nothing can tell what the statement would do without doing it. */
function mustConfirm(statement: ConsoleStatement): boolean {
  const { keyword, sql } = statement;
  return WITHOUT_DRY_RUN.has(keyword) || REACHES_BEYOND.test(sql) || runsAlone(statement);
}

export function postgresConsoleSql(text: string, mode: DbConsoleMode): string {
  const statement = consoleStatement(text, POSTGRES_SYNTAX);
  const { sql, kind, wrappable } = statement;
  if (mode === "dryRun" && mustConfirm(statement)) return `\\echo ${PG_ROW_COUNT_MARKER} 0`;
  // The statement has its lines for itself: an error quotes one, and a comment at the end would take in what follows.
  if (kind === "read") {
    const read = wrappable
      ? `SELECT coalesce(json_agg(t.*), '[]') FROM (SELECT * FROM (\n${sql}\n) __tarn_read LIMIT ${CONSOLE_FETCH_LIMIT}) t;`
      : `${sql}\n;`;
    // A function or EXPLAIN ANALYZE can write, and nobody was asked yet.
    return mode === "dryRun" ? `BEGIN READ ONLY;\n${read}\nROLLBACK;` : read;
  }
  if (runsAlone(statement)) return `${sql}\n;\n\\echo ${PG_ROW_COUNT_MARKER} 0`;
  const [form, end] = mode === "run" ? [`${RETURNED_FORM}\n`, "COMMIT;"] : ["", "ROLLBACK;"];
  return `${form}BEGIN;\n${sql}\n;\n\\echo ${PG_ROW_COUNT_MARKER} :ROW_COUNT\n${end}`;
}

export function parsePostgresConsole(stdout: string, text: string, mode: DbConsoleMode): ParsedConsoleResult {
  const statement = consoleStatement(text, POSTGRES_SYNTAX);
  const { kind, wrappable } = statement;
  if (mode === "dryRun" && mustConfirm(statement)) {
    return {
      kind: "affected",
      count: 0,
      committed: false,
      tag: "statement",
    };
  }
  if (wrappable) {
    const { rows, hasMore } = capConsoleRows(
      parseJsonPayload("postgres", withDistinctNames(stdout), "[]", parseExactRows) as DbRow[],
    );
    return {
      kind: "rows",
      columns: consoleColumns(rows),
      rows,
      hasMore,
    };
  }
  if (kind === "read") return { kind: "raw", text: stdout.trim() };
  const count = [...stdout.matchAll(ROW_COUNT_RE)].at(-1)?.[1];
  // "COPY … FROM STDIN" takes the rest of the script for its rows, the end of the transaction too.
  if (count === undefined) throw new DbQueryError("The statement took in what ends it, so nothing was saved.");
  return (
    (mode === "run" && returnedRows(stdout.slice(0, stdout.lastIndexOf(PG_ROW_COUNT_MARKER)))) || {
      kind: "affected",
      count: Number(count),
      committed: mode === "run",
    }
  );
}

function returnedRows(printed: string): ParsedConsoleResult | null {
  const [names, ...lines] = printed.replace(/\n$/, "").split(ROW_END);
  if (names === undefined || lines.length === 0) return null;
  const columns = distinctNames(names.split(CELL_END));
  const rows = lines.map((line): DbRow => {
    const cells = line.split(CELL_END);
    return Object.fromEntries(
      columns.map((name, index) => [name, cells[index] === NULL ? null : (cells[index] ?? null)]),
    );
  });
  return { kind: "rows", columns, ...capConsoleRows(rows), total: rows.length };
}
