import type { DbCell, DbColumn } from "#shared/db-browser/types.ts";
import { DB_CELL_MAX_CHARS } from "#shared/db-browser/types.ts";
import { quoteIdentifier } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import { documentText } from "./json-payload.ts";
import type { SqlDialect } from "./predicates.ts";

const TEXT_TYPES = new Set([
  ...["char", "varchar", "tinytext", "text", "mediumtext", "longtext"],
  ...["enum", "set", "json", "uuid", "inet4", "inet6"],
]);
const BINARY_TYPES = new Set([
  ...["binary", "varbinary", "tinyblob", "blob", "mediumblob", "longblob"],
  ...["geometry", "point", "linestring", "polygon"],
  ...["multipoint", "multilinestring", "multipolygon", "geometrycollection", "geomcollection"],
]);
/**
 * As a JSON number a decimal would lose its last zeros, and a filter not find it. One of the servers writes a time in JSON
 * longer than the column does. The other one's JSON columns are long texts.
 */
const AS_TEXT = new Set(["decimal", "date", "time", "datetime", "timestamp", "longtext"]);

/** "int" of "int(11) unsigned". */
export function mysqlBaseType(type: string): string {
  return type.trim().toLowerCase().split(/[\s(]/)[0] ?? "";
}

/** A backslash escapes in this engine's texts. */
export function mysqlQuoteLiteral(text: string): string {
  return `'${text.replaceAll("\\", "\\\\").replaceAll("\0", "\\0").replaceAll("'", "''")}'`;
}

/** A name as this engine's people write it. It means the same in every mode of the server. */
export function mysqlName(name: string, what: "table" | "column"): string {
  return quoteIdentifier(name, what).replaceAll('"', "`");
}

/** A row as a JSON object, with its cells as the grid shows them. */
export function mysqlRowJson(columns: readonly DbColumn[]): string {
  const cells = columns.map((column) => `${mysqlQuoteLiteral(column.name)}, ${beginning(column)}`);
  return `JSON_OBJECT(${cells.join(", ")})`;
}

/** Of long values one character more than a cell holds: with all of it, a few images would be too much for a page. */
function beginning(column: DbColumn): string {
  const isLong = /(?:text|blob|^varchar)$/.test(mysqlBaseType(column.type));
  return isLong ? `LEFT(${shownCell(column)}, ${DB_CELL_MAX_CHARS + 1})` : shownCell(column);
}

/** JSON holds no bytes. */
function shownCell({ name, type }: DbColumn): string {
  const quoted = quoteIdentifier(name, "column");
  const base = mysqlBaseType(type);
  if (BINARY_TYPES.has(base)) return `HEX(${quoted})`;
  // With its zeros in front a number is no JSON.
  if (base === "bit" || base === "year" || /\bzerofill\b/i.test(type)) return `${quoted} + 0`;
  return AS_TEXT.has(base) ? `CAST(${quoted} AS CHAR)` : quoted;
}

/** What writes a cell's value back as it was shown. */
export function mysqlLiteral(value: DbCell | undefined, column: DbColumn): string {
  if (value === null || value === undefined) return "NULL";
  const base = mysqlBaseType(column.type);
  if (base === "json") return mysqlQuoteLiteral(documentText(value));
  if (typeof value === "boolean") return value ? "1" : "0";
  if (typeof value === "object") return mysqlQuoteLiteral(JSON.stringify(value));
  if (BINARY_TYPES.has(base)) return `X'${digits(value, column, /^(?:[\da-f]{2})*$/i, "pairs of hexadecimal digits")}'`;
  if (base === "bit") return digits(value, column, /^\d+$/, "a whole number");
  return typeof value === "number" ? String(value) : mysqlQuoteLiteral(value);
}

function digits(value: string | number, { name }: DbColumn, form: RegExp, words: string): string {
  const text = String(value).trim();
  if (!form.test(text)) throw new DbQueryError(`The column ${JSON.stringify(name)} takes ${words}.`);
  return text;
}

/** How a search and filters meet the columns of one table: by the cells that are shown. */
export function mysqlDialect(columns: readonly DbColumn[]): SqlDialect {
  return {
    castText: (quoted) => {
      const column = columns.find(({ name }) => `"${name}"` === quoted);
      return `CAST(${column ? shownCell(column) : quoted} AS CHAR)`;
    },
    likeOperator: "LIKE",
    // Some collations tell capitals from small letters.
    matchPredicate: (cast, pattern) => `LOWER(${cast}) LIKE LOWER(${pattern}) ESCAPE '\\\\'`,
    // The server reads it as the column's own type.
    comparisonLiteral: mysqlQuoteLiteral,
    quoteLiteral: mysqlQuoteLiteral,
    isTextLike: (type) => TEXT_TYPES.has(mysqlBaseType(type)),
    isExactNumber: (type) => /^(?:\w*int|decimal)$/.test(mysqlBaseType(type)),
  };
}
