import type { DbCell, DbRow, DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { quoteIdentifier } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import type { MutatePlan } from "./mutate-plan.ts";
import {
  assembleMutateResult,
  identityTerms,
  insertEntries,
  mutatePlan,
  patchEntries,
  replaceEntries,
} from "./mutate-plan.ts";
import { parseSqlitePayload, sqliteLiteral, sqliteProjection } from "./sqlite-values.ts";
import type { ParsedMutateResult } from "./types.ts";
import { ROWID_COLUMN } from "./types.ts";

/** Takes no other number of changed rows than one: the script ends there, and its transaction with it. */
const SQLITE_ASSERT_SCRATCH = "__tarn_assert";
const SQLITE_ROWCOUNT_CONSTRAINT = "tarn_one_row";
/** With a row read back, the place of its edit in the request. */
const SQLITE_MUTATE_SCRATCH = "__tarn_mutate";

export function sqliteMutateSql(table: string, ops: readonly DbRowOp[], description: DbTableDescription): string {
  const plan = mutatePlan(description);
  // Every column is named in what is read back, so each must have a name that can be written.
  for (const { name } of description.columns) quoteIdentifier(name, "column");
  const readBack = (seq: number, row: string) =>
    `SELECT ${seq} AS ${SQLITE_MUTATE_SCRATCH}, ${sqliteProjection(description)} FROM ${table} WHERE ${row};`;
  const assertOneRow = `INSERT INTO ${SQLITE_ASSERT_SCRATCH} VALUES (changes());`;
  return [
    // The client leaves them out unless told, and an app that relies on them would find rows without their parents.
    "PRAGMA foreign_keys = ON;",
    "BEGIN;",
    `CREATE TEMP TABLE ${SQLITE_ASSERT_SCRATCH}(n INTEGER, CONSTRAINT ${SQLITE_ROWCOUNT_CONSTRAINT} CHECK (n = 1));`,
    ...ops.flatMap((op, seq) => {
      const change = changeOf(op, table, plan);
      if (op.op === "insert") return [change, readBack(seq, `"rowid" = last_insert_rowid()`), assertOneRow];
      if (op.op === "delete") return [change, assertOneRow];
      return [change, assertOneRow, readBack(seq, identityPredicate(plan, op.key))];
    }),
    "COMMIT;",
  ].join("\n");
}

/** What each edit runs, as the person reads it before. */
export function sqliteChanges(table: string, ops: readonly DbRowOp[], description: DbTableDescription): string[] {
  const plan = mutatePlan(description);
  return ops.map((op) => changeOf(op, table, plan));
}

function changeOf(op: DbRowOp, table: string, plan: MutatePlan): string {
  if (op.op === "insert") return insertSql(table, plan, op.values);
  const row = identityPredicate(plan, op.key);
  if (op.op === "delete") return `DELETE FROM ${table} WHERE ${row};`;
  const entries = op.op === "update" ? patchEntries(plan, op.patch) : replaceEntries(plan, op.key, op.values);
  const assignments = entries.map(
    ({ column, value }) => `${quoteIdentifier(column.name, "column")} = ${sqliteLiteral(value)}`,
  );
  return `UPDATE ${table} SET ${assignments.join(", ")} WHERE ${row};`;
}

export function parseSqliteMutate(stdout: string, ops: readonly DbRowOp[]): ParsedMutateResult {
  const rows = parseSqlitePayload(stdout) as DbRow[];
  return assembleMutateResult(
    ops,
    new Map(rows.map(({ [SQLITE_MUTATE_SCRATCH]: seq, ...row }) => [seq as number, [row]])),
  );
}

function insertSql(table: string, plan: MutatePlan, values: DbRow): string {
  const entries = insertEntries(plan, values);
  if (entries.length === 0) return `INSERT INTO ${table} DEFAULT VALUES;`;
  const columns = entries.map(({ column }) => quoteIdentifier(column.name, "column"));
  const literals = entries.map(({ value }) => sqliteLiteral(value));
  return `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${literals.join(", ")});`;
}

function identityPredicate(plan: MutatePlan, key: DbRow): string {
  return identityTerms(plan, key)
    .map(({ name, value, column }) =>
      column ? `${quoteIdentifier(name, "column")} = ${sqliteLiteral(value)}` : `"rowid" = ${rowidLiteral(value)}`,
    )
    .join(" AND ");
}

/** By its digits: a long one is no number of JavaScript's. */
function rowidLiteral(value: DbCell): string {
  const digits = String(value).trim();
  if (!/^-?\d+$/.test(digits)) {
    throw new DbQueryError(`The row identity (${JSON.stringify(ROWID_COLUMN)}) must be an integer.`);
  }
  return digits;
}
