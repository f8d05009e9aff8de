import type { SQLInputValue, SQLOutputValue } from "node:sqlite";
import type { Database } from "../database.ts";

type Row = Record<string, SQLOutputValue>;

/** By column, what a copy holds in place of its source's value. */
export type Replacements = Record<string, SQLInputValue | ((row: Row) => SQLInputValue)>;

/**
 * Copies rows within their table and gives their number. It reads which columns the table has, so that a copy lacks none
 * that a later version adds. The copies must not meet the condition themselves.
 */
export function copyRows(
  { sqlite }: Database,
  table: string,
  where: string,
  params: SQLInputValue[],
  replace: Replacements,
): number {
  const columns = sqlite
    .prepare("SELECT name FROM pragma_table_info(?) ORDER BY cid")
    .all(table)
    .map(({ name }) => name as string);
  const insert = sqlite.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`);
  let copied = 0;
  for (const row of sqlite.prepare(`SELECT * FROM ${table} WHERE ${where}`).iterate(...params)) {
    insert.run(
      ...columns.map((column) => {
        const replacement = replace[column];
        if (replacement === undefined) return row[column]!;
        return typeof replacement === "function" ? replacement(row) : replacement;
      }),
    );
    copied++;
  }
  return copied;
}
