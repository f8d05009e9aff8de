import type { DbCell, DbColumn, DbRow, DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { DB_CELL_MAX_CHARS } from "#shared/db-browser/types.ts";
import { isSafeIdentifier, quoteIdentifier, quoteLiteral } from "../identifiers.ts";
import { documentText, longNumberDocument, parseExactRows, readNestedJson } from "./json-payload.ts";
import type { ColumnEntry, MutatePlan } from "./mutate-plan.ts";
import {
  assembleMutateResult,
  identityTerms,
  insertEntries,
  mutatePlan,
  patchEntries,
  replaceEntries,
} from "./mutate-plan.ts";
import type { ParsedMutateResult } from "./types.ts";

/** Holds for each edit how many rows it touched, and what became of them. */
const PG_MUTATE_SCRATCH = "__tarn_mutate";

/** Ends the transaction unless every edit touched exactly one row. */
const ROWCOUNT_ASSERT = `DO $$
DECLARE bad int;
BEGIN
  SELECT count(*) INTO bad FROM ${PG_MUTATE_SCRATCH} WHERE n <> 1;
  IF bad > 0 THEN RAISE EXCEPTION 'TARN_ROWCOUNT: % change(s) did not affect exactly one row', bad; END IF;
END $$;`;

export function postgresMutateSql(table: string, ops: readonly DbRowOp[], description: DbTableDescription): string {
  const plan = mutatePlan(description);
  const shown = shownColumns(description.columns);
  return [
    "BEGIN;",
    `CREATE TEMP TABLE ${PG_MUTATE_SCRATCH} (seq int, n bigint, rows json) ON COMMIT DROP;`,
    ...ops.map((op, seq) => {
      const rows = op.op === "delete" ? "NULL::json" : "json_agg(r.*)";
      return `WITH r AS (${changeOf(op, table, plan)} RETURNING *)
INSERT INTO ${PG_MUTATE_SCRATCH} SELECT ${seq}, count(*), ${rows} FROM (SELECT ${shown} FROM r) r;`;
    }),
    ROWCOUNT_ASSERT,
    `SELECT coalesce(json_agg(m.* ORDER BY seq), '[]') FROM ${PG_MUTATE_SCRATCH} m;`,
    "COMMIT;",
  ].join("\n");
}

/** A longer document is shown as a text, which is cut. */
const DOCUMENT_MAX_CHARS = 20_000;

/**
 * With one character more than a cell holds it is known to be cut. A database without an encoding counts bytes, and would
 * cut through a letter.
 */
const SHOWN_CHARS = `CASE getdatabaseencoding() WHEN 'SQL_ASCII' THEN 1000000000 ELSE ${DB_CELL_MAX_CHARS + 1} END`;

/** What a page selects, and an edit reads back. A few images or long texts would else be more than a page may hold. */
export function shownColumns(columns: readonly DbColumn[]): string {
  if (!columns.every(({ name }) => isSafeIdentifier(name))) return "*";
  return columns.map(shownColumn).join(", ");
}

function shownColumn({ name, type }: DbColumn): string {
  const column = quoteIdentifier(name);
  // As a JSON number a price would lose its last zeros.
  if (/^numeric(?:\([^)]*\))?$/.test(type)) return `${column}::text`;
  const beginning = `left(${column}::text, ${SHOWN_CHARS})`;
  if (/^(?:text|bytea|xml|character varying(?:\(\d+\))?)$/.test(type)) return `${beginning} AS ${column}`;
  if (!/^jsonb?$/.test(type)) return column;
  const isLong = `length(${column}::text) > ${DOCUMENT_MAX_CHARS}`;
  return `CASE WHEN ${isLong} THEN to_json(${beginning}) ELSE ${column}::json END AS ${column}`;
}

/** What each edit runs, as the person reads it before. */
export function postgresChanges(table: string, ops: readonly DbRowOp[], description: DbTableDescription): string[] {
  const plan = mutatePlan(description);
  return ops.map((op) => changeOf(op, table, plan));
}

export function parsePostgresMutate(changes: readonly DbRow[], ops: readonly DbRowOp[]): ParsedMutateResult {
  const rowsOf = (rows: DbCell | undefined) => (typeof rows === "string" ? parseExactRows(rows) : (rows as DbRow[]));
  return assembleMutateResult(ops, new Map(changes.map(({ seq, rows }) => [seq as number, rowsOf(rows) ?? []])));
}

function changeOf(op: DbRowOp, table: string, plan: MutatePlan): string {
  if (op.op === "insert") {
    const entries = insertEntries(plan, op.values);
    if (entries.length === 0) return `INSERT INTO ${table} DEFAULT VALUES`;
    const columns = entries.map(({ column }) => quoteIdentifier(column.name, "column"));
    return `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${entries.map(postgresLiteral).join(", ")})`;
  }
  const row = identityTerms(plan, op.key)
    .map(
      ({ name, value, column }) =>
        `${quoteIdentifier(name, "column")} = ${postgresLiteral({ column: column!, value })}`,
    )
    .join(" AND ");
  if (op.op === "delete") return `DELETE FROM ${table} WHERE ${row}`;
  const entries = op.op === "update" ? patchEntries(plan, op.patch) : replaceEntries(plan, op.key, op.values);
  const assignments = entries.map(
    (entry) => `${quoteIdentifier(entry.column.name, "column")} = ${postgresLiteral(entry)}`,
  );
  const unchanged = entries.flatMap(({ column }) => unchangedDocument(column, op.before?.[column.name]));
  return `UPDATE ${table} SET ${assignments.join(", ")} WHERE ${[row, ...unchanged].join(" AND ")}`;
}

/** A document or a list is written whole: what somebody else put into it meanwhile would be gone. */
function unchangedDocument({ name, type }: DbColumn, before: DbCell | undefined): string[] {
  if (before === undefined || before === null) return [];
  const isLong = typeof before === "string" && /^jsonb?$|\]$/.test(type) && longNumberDocument(before) !== null;
  if (typeof before !== "object" && !isLong) return [];
  return [`to_jsonb(${quoteIdentifier(name, "column")}) = ${quoteLiteral(documentText(before))}::jsonb`];
}

/**
 * Without a cast: the server reads a bare text as the column's own type, and refuses one that is too long for it. A
 * cast would cut it without a word.
 */
function postgresLiteral({ column, value }: ColumnEntry): string {
  return value === null ? "NULL" : quoteLiteral(valueText(value, column));
}

function valueText(value: DbCell, { type }: Pick<DbColumn, "type">): string {
  if (/^jsonb?$/.test(type)) return documentText(value);
  const holdsJson = /^jsonb?\[/.test(type);
  const items = type.endsWith("[]") && typeof value === "string" ? longNumberItems(value, holdsJson) : value;
  if (!Array.isArray(items)) return textOf(value);
  return arrayLiteral(holdsJson ? items.map((item) => (item === null ? null : documentText(item))) : items);
}

/** A list with long numbers is shown as its text. */
function longNumberItems(text: string, holdsJson: boolean): DbCell {
  if (longNumberDocument(text) === null) return text;
  return holdsJson ? Object.values(parseExactRows(`[${text}]`)[0] ?? {}) : readNestedJson(text);
}

function arrayLiteral(items: DbCell[]): string {
  const texts = items.map((item) => {
    if (item === null) return "NULL";
    if (Array.isArray(item)) return arrayLiteral(item);
    return `"${textOf(item).replace(/["\\]/g, "\\$&")}"`;
  });
  return `{${texts.join(",")}}`;
}

function textOf(value: DbCell): string {
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}
