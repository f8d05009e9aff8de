import type { DbConsoleMode, DbRow } from "#shared/db-browser/types.ts";
import { CONSOLE_FETCH_LIMIT, capConsoleRows, distinctNames } from "./console-shared.ts";
import type { MysqlOutput } from "./mysql-client.ts";
import type { ConsoleStatement } from "./sql-console.ts";
import { consoleStatement, MYSQL_SYNTAX } from "./sql-console.ts";
import type { ParsedConsoleResult } from "./types.ts";

/** What the server counts for a statement that changes no rows, or that prints those which it changed. */
const NOT_COUNTED = -1;

/** The writes that a rollback undoes, in tables that can. Others, such as a DROP, are final at once, or may commit. */
const UNDONE = new Set(["INSERT", "UPDATE", "DELETE", "REPLACE", "WITH"]);
/** These run a part of the statement that they explain. */
const EXPLAINS = new Set(["EXPLAIN", "DESCRIBE", "DESC"]);
/** A read can write a file, which neither a rollback nor a read-only transaction prevents. */
const WRITES_FILE = /\b(?:out|dump)file\b/i;
/** Tables of the server itself have engines that cannot undo. */
const SYSTEM_SCHEMA = /\b(?:mysql|sys|performance_schema)\b/i;

const ALL_TABLES_UNDO = `NOT EXISTS (
  SELECT 1 FROM information_schema.TABLES JOIN information_schema.ENGINES USING (ENGINE)
  WHERE TABLE_TYPE = 'BASE TABLE' AND TRANSACTIONS <> 'YES'
    AND TABLE_SCHEMA NOT IN ('mysql', 'sys', 'performance_schema', 'information_schema')
)`;

export interface MysqlConsoleScript {
  output: MysqlOutput;
  sql: string;
}

/** Null when the text has to be confirmed before any of it may reach the server. */
export function mysqlConsoleScript(text: string, mode: DbConsoleMode, database: string): MysqlConsoleScript | null {
  const statement = consoleStatement(text, MYSQL_SYNTAX);
  const { keyword, kind, sql } = statement;
  if (mode === "dryRun" && mustConfirm(statement)) return null;
  const canUndo = SYSTEM_SCHEMA.test(`${database} ${sql}`) ? "FALSE" : ALL_TABLES_UNDO;
  const output = kind === "read" ? "rows" : mode === "run" ? "both" : "count";
  const script = (...lines: string[]): MysqlConsoleScript => ({ output, sql: lines.join("\n") });
  if (kind === "read") {
    // What looks like a read may call a function that writes. It runs once the person has confirmed that.
    const mayWrite = mode === "run" ? "TRUE" : EXPLAINS.has(keyword) ? canUndo : "FALSE";
    return script(
      `SET @tarn_access = IF(${mayWrite}, 'READ WRITE', 'READ ONLY');`,
      "SET @tarn_access = CONCAT('SET TRANSACTION ', @tarn_access);",
      ...execute("@tarn_access"),
      `SET SESSION sql_select_limit = ${CONSOLE_FETCH_LIMIT};`,
      "START TRANSACTION;",
      `SET @tarn_statement = ${asData(sql)};`,
      ...execute("@tarn_statement"),
      mode === "run" ? "COMMIT;" : "ROLLBACK;",
    );
  }
  if (mode === "run") return script("START TRANSACTION;", sql, ";", "SELECT ROW_COUNT();", "COMMIT;");
  return script(
    `SET @tarn_can_undo = ${canUndo};`,
    `SET @tarn_statement = IF(@tarn_can_undo, ${asData(sql)}, 'DO 0');`,
    "START TRANSACTION;",
    ...execute("@tarn_statement"),
    `SELECT IF(@tarn_can_undo, ROW_COUNT(), ${NOT_COUNTED});`,
    "ROLLBACK;",
  );
}

/** Whether nothing can tell what the statement would do without doing it. */
function mustConfirm({ keyword, kind, sql }: ConsoleStatement): boolean {
  return kind === "read" ? WRITES_FILE.test(sql) : !UNDONE.has(keyword);
}

/**
 * The server takes one statement from a variable and no second one, wherever it finds the ends of texts and comments; and
 * the client program sees none of it.
 */
function execute(variable: string): string[] {
  return [`PREPARE tarn_statement FROM ${variable};`, "EXECUTE tarn_statement;"];
}

function asData(sql: string): string {
  return `CONVERT(X'${Buffer.from(sql).toString("hex")}' USING utf8mb4)`;
}

export function parseMysqlConsole(stdout: string, text: string, mode: DbConsoleMode): ParsedConsoleResult {
  const statement = consoleStatement(text, MYSQL_SYNTAX);
  const committed = mode === "run";
  if (!committed && mustConfirm(statement)) return noCount(committed);
  if (statement.kind === "read") return tableRows(stdout);
  const printed = stdout.replace(/\n$/, "").split("\n");
  const [lines = 0, count = NOT_COUNTED] = printed.splice(-2).map(Number);
  // Before the count and its name stand the changed rows and the names of their columns.
  const returned = lines - 3;
  if (committed && returned > 0) return { ...tableRows(printed.slice(0, lines - 2).join("\n")), total: returned };
  if (count !== NOT_COUNTED) return { kind: "affected", count, committed };
  return UNDONE.has(statement.keyword) && returned >= 0
    ? { kind: "affected", count: returned, committed }
    : noCount(committed);
}

function noCount(committed: boolean): ParsedConsoleResult {
  return {
    kind: "affected",
    count: 0,
    committed,
    tag: "statement",
  };
}

function tableRows(stdout: string): Extract<ParsedConsoleResult, { kind: "rows" }> {
  // A row whose only cell is an empty text is an empty line.
  const [header = "", ...lines] = stdout.replace(/\n$/, "").split("\n");
  const columns = stdout === "" ? [] : distinctNames(header.split("\t").map(unescaped));
  const rows = lines.map((line): DbRow => {
    const cells = line.split("\t");
    return Object.fromEntries(columns.map((name, index) => [name, shown(cells[index])]));
  });
  return { kind: "rows", columns, ...capConsoleRows(rows) };
}

function shown(cell: string | undefined): string | null {
  return cell === undefined || cell === "NULL" ? null : unescaped(cell);
}

const ESCAPES: Record<string, string> = {
  "\\t": "\t",
  "\\n": "\n",
  "\\0": "\0",
  "\\\\": "\\",
};

function unescaped(cell: string): string {
  return cell.replace(/\\[tn0\\]/g, (pair) => ESCAPES[pair] ?? pair);
}
