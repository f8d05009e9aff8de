import type { DbCell, DbTableDescription } from "#shared/db-browser/types.ts";
import { DB_CELL_MAX_CHARS } from "#shared/db-browser/types.ts";
import { isSafeIdentifier, quoteIdentifier, quoteLiteral } from "../identifiers.ts";
import { parseJsonPayload } from "./json-payload.ts";
import { ROWID_COLUMN } from "./types.ts";

/** It waits for an app that is just writing to the file. */
export const SQLITE_CLIENT = ["sqlite3", "-cmd", ".timeout 5000", "-bail", "-json"];

/** Bytes, as SQLite itself writes them in a statement. */
const BYTES_RE = /^X'(?:[0-9A-F]{2})*'$/;

/**
 * What a page selects, and an edit reads back. The client prints bytes as a text that no longer holds them, so they are
 * shown as SQLite writes them. Of long values comes only so much that the cell is surely cut, and with that not editable.
 */
export function sqliteProjection({ columns, identity }: DbTableDescription): string {
  const rowid = identity?.kind === "rowid" ? [`"rowid" AS "${ROWID_COLUMN}"`] : [];
  // Such a table can't be edited, and is shown as the client shows it.
  if (!columns.every(({ name }) => isSafeIdentifier(name))) return [...rowid, "*"].join(", ");
  const values = columns.map(({ name }) => {
    const column = quoteIdentifier(name, "column");
    const bytes = `'X''' || hex(substr(${column}, 1, ${DB_CELL_MAX_CHARS / 2})) || ''''`;
    const text = `substr(${column}, 1, ${DB_CELL_MAX_CHARS + 1})`;
    return `CASE typeof(${column}) WHEN 'blob' THEN ${bytes} WHEN 'text' THEN ${text} ELSE ${column} END AS ${column}`;
  });
  return [...rowid, ...values].join(", ");
}

/** Without a cast: the column's affinity decides how SQLite stores it. */
export function sqliteLiteral(value: DbCell): string {
  if (value === null) return "NULL";
  if (typeof value === "boolean") return value ? "1" : "0";
  if (typeof value === "number") return String(value);
  if (typeof value === "object") return quoteLiteral(JSON.stringify(value));
  return BYTES_RE.test(value) ? value : quoteLiteral(value);
}

/** The client's lists of rows, which follow each other when a script selects several times. */
export function parseSqlitePayload(stdout: string): unknown {
  return parseJsonPayload("sqlite", stdout.replace(/\]\n\[/g, ",\n"), "[]", parseSqliteJson);
}

/**
 * SQLite's fractions are the numbers that JavaScript has, printed with more digits than they need. Only its whole
 * numbers can be longer, and stay the text that it wrote.
 */
function parseSqliteJson(text: string): unknown {
  return JSON.parse(text, (_name, value, context?: { source?: string }) => {
    const source = context?.source;
    if (typeof value !== "number" || source === undefined) return value;
    return Number.isSafeInteger(value) || (Number.isFinite(value) && /[.e]/i.test(source)) ? value : source;
  });
}
