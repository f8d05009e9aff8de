import type { DbRow } from "#shared/db-browser/types.ts";
import { DB_CONSOLE_ROW_CAP } from "#shared/db-browser/types.ts";

/** What a console read asks its engine for: one row over the cap tells that there are more. */
export const CONSOLE_FETCH_LIMIT = DB_CONSOLE_ROW_CAP + 1;

export function capConsoleRows(rows: readonly DbRow[], cap = DB_CONSOLE_ROW_CAP): { rows: DbRow[]; hasMore: boolean } {
  return { rows: rows.slice(0, cap), hasMore: rows.length > cap };
}

/** The names of all columns, in the order in which the rows first have them. */
export function consoleColumns(rows: readonly DbRow[]): string[] {
  return [...new Set(rows.flatMap((row) => Object.keys(row)))];
}
