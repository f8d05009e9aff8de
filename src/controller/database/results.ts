/*
 * Turns what was parsed from the database clients into the results handed to the caller: pages of
 * rows, edited rows and console output, each with its elapsed time. `truncateRow` shortens long
 * strings for all three, and returns the same object when a row needs no cut. `truncateCells`
 * relies on that to tell whether a page was shortened.
 */
import { consoleColumns } from "#lib/db-browser/adapters/console-shared.ts";
import type { ParsedConsoleResult, ParsedMutateResult, ParsedRows } from "#lib/db-browser/adapters/types.ts";
import { cutText } from "#shared/cut-text.ts";
import type {
  DbConsoleResult,
  DbMutateResult,
  DbRow,
  DbRowQuery,
  DbRowsResult,
  DbTableDescription,
} from "#shared/db-browser/types.ts";
import { DB_CELL_MAX_CHARS } from "#shared/db-browser/types.ts";

/** Cuts the long texts of the cells. What a cell holds of JSON stays whole. */
function truncateCells(rows: readonly DbRow[]): { rows: DbRow[]; truncatedCells: boolean } {
  const cut = rows.map(truncateRow);
  // Compares by identity: a copy made for an untouched row would report a cut that never happened.
  return { rows: cut, truncatedCells: cut.some((row, index) => row !== rows[index]) };
}

function truncateRow(row: DbRow): DbRow {
  // A string of exactly DB_CELL_MAX_CHARS stays whole, as does a value of another type, whatever
  // its size.
  const long = Object.entries(row).filter(([, value]) => typeof value === "string" && value.length > DB_CELL_MAX_CHARS);
  if (long.length === 0) return row;
  return {
    ...row,
    ...Object.fromEntries(long.map(([name, value]) => [name, cutText(String(value), DB_CELL_MAX_CHARS)])),
  };
}

export function rowsResult(
  parsed: ParsedRows,
  { page, pageSize }: DbRowQuery,
  description: DbTableDescription,
  elapsedMs: number,
): DbRowsResult {
  // A row beyond the page is what tells of a next one: with a pageSize of 2, three parsed rows
  // give two rows and hasMore true, two give false.
  const { rows, truncatedCells } = truncateCells(parsed.rows.slice(0, pageSize));
  const columns = consoleColumns(rows);
  // When the rows yield no columns, the table's own names still give the page its headings. A
  // total of 0 is kept, since just undefined drops it.
  return {
    columns: columns.length > 0 ? columns : description.columns.map(({ name }) => name),
    rows,
    truncatedCells,
    hasMore: parsed.rows.length > pageSize,
    page,
    pageSize,
    ...(parsed.total !== undefined && { total: parsed.total }),
    elapsedMs,
  };
}

export function mutateResult(parsed: ParsedMutateResult, elapsedMs: number): DbMutateResult {
  const { deleted, inserted, replaced, updated } = parsed;
  // The key is passed on uncut, so it still names its row when the text in it is long.
  const cut = (edited: typeof updated) => edited.map(({ key, row }) => ({ key, row: truncateRow(row) }));
  return {
    updated: cut(updated),
    deleted,
    inserted: inserted.map(truncateRow),
    ...(replaced && { replaced: cut(replaced) }),
    elapsedMs,
  };
}

export function consoleResult(parsed: ParsedConsoleResult, elapsedMs: number): DbConsoleResult {
  // The order of the spreads matters: the shortened rows have to replace the parsed ones.
  if (parsed.kind === "rows") return { ...parsed, ...truncateCells(parsed.rows), elapsedMs };
  if (parsed.kind === "raw") return { ...parsed, elapsedMs };
  const { tag, ...affected } = parsed;
  return { ...affected, ...(tag && { tag }), elapsedMs };
}

/**
 * Expects a description already known to be read-only: primaryKey is not looked at, so a kind
 * other than the two views gets the last sentence.
 */
export function readOnlyReason({ kind }: DbTableDescription): string {
  if (kind === "view") return "A view cannot be edited here.";
  if (kind === "materialized_view")
    return "A materialized view cannot be edited here — refresh it from its source instead.";
  return "This table has no primary key, so its rows cannot be addressed for editing.";
}
