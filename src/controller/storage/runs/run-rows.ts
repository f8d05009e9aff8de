/*
 * Builds SELECTs over `runs` from a condition that callers pass as SQL text, with its values bound
 * to placeholders. Whole runs are read as positional arrays and go through `toRun`; the id and
 * existence queries fetch only what they need.
 */
import type { SQLInputValue, SQLOutputValue } from "node:sqlite";
import type { Connection } from "../connection.ts";
import type { Run } from "./run.ts";
import { RUN_COLUMNS, toRun } from "./run.ts";

/** The runs that meet the condition, oldest first. */
export function selectRuns(sqlite: Connection, condition: string, ...values: SQLInputValue[]): Run[] {
  // `rowid` settles the order of runs submitted at the same time.
  const query = `SELECT ${RUN_COLUMNS} FROM runs WHERE ${condition} ORDER BY submitted_at, rowid`;
  return rowsAsArrays(sqlite, query, ...values).map(toRun);
}

/** The ids of the runs that meet the condition, oldest first. */
export function selectRunIds(sqlite: Connection, condition: string, ...values: SQLInputValue[]): string[] {
  return sqlite
    .prepare(`SELECT id FROM runs WHERE ${condition} ORDER BY submitted_at, rowid`)
    .all(...values)
    .map(({ id }) => id as string);
}

export function runExists(sqlite: Connection, condition: string, ...values: SQLInputValue[]): boolean {
  return sqlite.prepare(`SELECT 1 FROM runs WHERE ${condition} LIMIT 1`).get(...values) !== undefined;
}

export function rowsAsArrays(sqlite: Connection, query: string, ...values: SQLInputValue[]): SQLOutputValue[][] {
  const statement = sqlite.prepare(query);
  // `toRun` destructures by position, so rows keyed by column name would break it.
  statement.setReturnArrays(true);
  return statement.all(...values) as unknown as SQLOutputValue[][];
}
