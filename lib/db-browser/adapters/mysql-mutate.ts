import type {
  DbColumn,
  DbRow,
  DbRowKey,
  DbRowOp,
  DbRowValues,
  DbTableDescription,
  DbTableRef,
} from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";
import type { ColumnEntry, MutatePlan } from "./mutate-plan.ts";
import {
  assembleMutateResult,
  identityTerms,
  insertEntries,
  mutatePlan,
  patchEntries,
  replaceEntries,
} from "./mutate-plan.ts";
import { mysqlBaseType, mysqlLiteral, mysqlName, mysqlRowJson } from "./mysql-values.ts";
import type { ParsedMutateResult } from "./types.ts";
import { AUTO_INCREMENT } from "./types.ts";

/** All that makes a wrong change fail: in other modes the server cuts a value that is too long, and stores the rest. */
const STRICT = "SET SESSION sql_mode = CONCAT(@@sql_mode, ',STRICT_ALL_TABLES');";

/** Takes only the count 1, or the client stops before anything is committed. Older servers ignore a CHECK. */
const ASSERT = "CREATE TEMPORARY TABLE __tarn_assert (seq INT, tarn_one_row INT NOT NULL);";
const EDITED = 'CREATE TEMPORARY TABLE __tarn_mutate (seq INT, "row" JSON);';

const INTEGER_TYPES = new Set(["tinyint", "smallint", "mediumint", "int", "integer", "bigint"]);

/** One transaction with all the edits, which prints the rows that they left. */
export function mysqlMutateSql(tableRef: DbTableRef, ops: readonly DbRowOp[], description: DbTableDescription): string {
  const plan = mutatePlan(description);
  const table = mysqlName(tableRef.name, "table");
  const changes = mysqlChanges(tableRef, ops, description);
  return [
    STRICT,
    ASSERT,
    EDITED,
    "START TRANSACTION;",
    ...ops.flatMap((op, seq) => checkedChange(op, changes[seq] ?? "", seq, table, plan)),
    `SELECT JSON_OBJECT('seq', seq, 'row', "row") FROM __tarn_mutate ORDER BY seq;`,
    "COMMIT;",
  ].join("\n");
}

/** What each edit runs, as the person reads it before. */
export function mysqlChanges({ name }: DbTableRef, ops: readonly DbRowOp[], description: DbTableDescription): string[] {
  const plan = mutatePlan(description);
  const engine = description.settings?.["engine"];
  if (engine && ops.length > 1) {
    throw new DbQueryError(
      `This table's engine, ${engine}, can't undo a change when a later one fails. Save one change at a time.`,
    );
  }
  return ops.map((op) => changeOf(op, mysqlName(name, "table"), plan));
}

function changeOf(op: DbRowOp, table: string, plan: MutatePlan): string {
  if (op.op === "insert") {
    const entries = insertEntries(plan, op.values);
    const columns = entries.map(({ column }) => mysqlName(column.name, "column"));
    const values = entries.map(({ column, value }) => mysqlLiteral(value, column));
    return `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${values.join(", ")});`;
  }
  const where = identityPredicate(plan, op.key);
  if (op.op === "delete") return `DELETE FROM ${table} WHERE ${where};`;
  const entries = op.op === "update" ? patchEntries(plan, op.patch) : replaceEntries(plan, op.key, op.values);
  return `UPDATE ${table} SET ${entries.map(assignment).join(", ")} WHERE ${where};`;
}

function checkedChange(op: DbRowOp, change: string, seq: number, table: string, plan: MutatePlan): string[] {
  const changed = `INSERT INTO __tarn_assert VALUES (${seq}, NULLIF(ROW_COUNT() = 1, 0));`;
  if (op.op === "delete") return [change, changed];
  if (op.op === "insert") return [change, changed, ...insertReadback(op.values, seq, table, plan)];
  const where = identityPredicate(plan, op.key);
  return [
    // Before the update, which counts no row that keeps its values. The lock lets others who edit the row wait their turn.
    `INSERT INTO __tarn_assert SELECT ${seq}, NULLIF(COUNT(*) = 1, 0) FROM ${table} WHERE ${where} FOR UPDATE;`,
    change,
    readback(seq, table, plan, where),
  ];
}

function assignment({ column, value }: ColumnEntry): string {
  return `${mysqlName(column.name, "column")} = ${mysqlLiteral(value, column)}`;
}

function identityPredicate(plan: MutatePlan, key: DbRowKey): string {
  return identityTerms(plan, key)
    .flatMap(({ column, value }) => (column ? [assignment({ column, value })] : []))
    .join(" AND ");
}

function readback(seq: number, table: string, plan: MutatePlan, where: string): string {
  return `INSERT INTO __tarn_mutate SELECT ${seq}, ${mysqlRowJson([...plan.columns.values()])} FROM ${table} WHERE ${where};`;
}

/** None when neither the values nor the server tell the new row's key. */
function insertReadback(values: DbRowValues, seq: number, table: string, plan: MutatePlan): string[] {
  const counted = [...plan.columns.values()].find(isAutoIncrement);
  // The server counts up also for a given null or 0.
  const isGiven = (name: string) => values[name] != null && !(name === counted?.name && Number(values[name]) === 0);
  if (plan.identity.columns.every(isGiven)) {
    const key = Object.fromEntries(plan.identity.columns.map((name) => [name, values[name] ?? null]));
    return [readback(seq, table, plan, identityPredicate(plan, key))];
  }
  if (!counted) return [];
  return [readback(seq, table, plan, `${mysqlName(counted.name, "column")} = LAST_INSERT_ID()`)];
}

function isAutoIncrement(column: DbColumn): boolean {
  return column.default === AUTO_INCREMENT && INTEGER_TYPES.has(mysqlBaseType(column.type));
}

/** An inserted row that could not be read back has the values that were given. */
export function parseMysqlMutate(
  lines: readonly { seq: number; row: DbRow }[],
  ops: readonly DbRowOp[],
): ParsedMutateResult {
  const rows = new Map(ops.flatMap((op, seq) => (op.op === "insert" ? [[seq, [op.values]]] : [])));
  for (const { seq, row } of lines) rows.set(seq, [row]);
  return assembleMutateResult(ops, rows);
}
