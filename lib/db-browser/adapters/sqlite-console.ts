import type { DbConsoleMode, DbRow } from "#shared/db-browser/types.ts";
import { CONSOLE_FETCH_LIMIT, capConsoleRows, consoleColumns, withDistinctNames } from "./console-shared.ts";
import { extractJsonPayload } from "./json-payload.ts";
import { consoleStatement, SQLITE_SYNTAX } from "./sql-console.ts";
import { parseSqlitePayload, SQLITE_CLIENT } from "./sqlite-values.ts";
import type { DbOp, ParsedConsoleResult } from "./types.ts";

/** Nothing closes a subquery after it. */
const TRAILING_LIMIT_RE = /\blimit\b[^)]*$/i;

const CHANGES_ROWS = new Set(["INSERT", "UPDATE", "DELETE", "REPLACE", "WITH"]);

/** It refuses to run within a transaction. With INTO it would write another file. */
function runsAlone(text: string): boolean {
  const { keyword, sql } = consoleStatement(text, SQLITE_SYNTAX);
  return keyword === "VACUUM" && !/\binto\b/i.test(sql);
}

/**
 * The script is an argument: on its input the client has commands of its own, and ends a statement at a line "go", so
 * that a dry run could commit. "-safe" keeps functions from writing files.
 */
export function sqliteConsoleOp(path: string, text: string, mode: DbConsoleMode): DbOp {
  const { sql, kind, keyword, wrappable } = consoleStatement(text, SQLITE_SYNTAX);
  const client = [...SQLITE_CLIENT, "-safe"];
  if (kind === "read") {
    // VALUES takes no limit.
    const limited = wrappable && keyword !== "VALUES" && !TRAILING_LIMIT_RE.test(sql);
    const read = limited ? `${sql}\nLIMIT ${CONSOLE_FETCH_LIMIT}` : sql;
    // It begins with a line break, or a comment in front would be read as an option.
    return { argv: [...client, "-readonly", path, `\n${read}\n;`], stdin: "" };
  }
  if (runsAlone(text)) {
    // It works in a file beside, which "-safe" forbids.
    return mode === "run"
      ? { argv: [...SQLITE_CLIENT, path, `\n${sql}\n;`], stdin: "" }
      : { argv: ["true"], stdin: "" };
  }
  const end = mode === "run" ? "COMMIT;" : "ROLLBACK;";
  // As for the edits of rows. A table that is dropped or made anew takes no other rows with it.
  const keys = CHANGES_ROWS.has(keyword) ? "PRAGMA foreign_keys = ON;\n" : "";
  return { argv: [...client, path, `${keys}BEGIN;\n${sql}\n;\nSELECT changes() AS n;\n${end}`], stdin: "" };
}

export function parseSqliteConsole(stdout: string, text: string, mode: DbConsoleMode): ParsedConsoleResult {
  const { kind } = consoleStatement(text, SQLITE_SYNTAX);
  const committed = mode === "run";
  if (runsAlone(text)) return { kind: "affected", count: 0, committed, tag: "statement" };
  if (kind === "read" && extractJsonPayload(stdout, "[]") === null) return { kind: "raw", text: stdout.trim() };
  const found = parseSqlitePayload(withDistinctNames(stdout)) as DbRow[];
  // The rows of a RETURNING clause come before the count.
  const count = kind === "write" ? Number(found.pop()?.["n"] ?? 0) : 0;
  if (kind === "write" && (!committed || found.length === 0)) return { kind: "affected", count, committed };
  const { rows, hasMore } = capConsoleRows(found);
  return {
    kind: "rows",
    columns: consoleColumns(rows),
    rows,
    hasMore,
    ...(kind === "write" && { total: found.length }),
  };
}
