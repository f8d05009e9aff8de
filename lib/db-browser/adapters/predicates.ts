import type { DbColumn, DbCountQuery, DbRowFilter, DbSort } from "#shared/db-browser/types.ts";
import {
  containsPattern,
  escapeLikePattern,
  isSafeIdentifier,
  LIKE_ESCAPE_SQL,
  quoteIdentifier,
  quoteKnownIdentifier,
  quoteLiteral,
  SQL_FALSE,
  splitInValues,
  startsWithPattern,
} from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";

/** In what the conditions of one SQL engine differ from the others'. */
export interface SqlDialect {
  /** The value of a quoted column as text. */
  castText(column: string): string;
  likeOperator: string;
  /** The right side of a comparison by size. */
  comparisonLiteral(value: string): string;
  /** Whether a search looks into columns of this type. */
  isTextLike(type: string): boolean;
  /** Whether columns of this type hold numbers that equal what they are written as, to the last digit. */
  isExactNumber(type: string): boolean;
  /** Whether a value of this type is written in several ways, so that a text equals it only as its own type. */
  hasSeveralForms?(type: string): boolean;
  /** Where the engine writes its texts in another way. */
  quoteLiteral?(value: string): string;
  /** Where the engine matches a pattern in another way. */
  matchPredicate?(cast: string, pattern: string): string;
}

const NUMBER_RE = /^-?\d+(?:\.\d+)?$/;

const COMPARISONS = {
  gt: ">",
  lt: "<",
  gte: ">=",
  lte: "<=",
} as const;

/** The condition of a query's search and filters, or the empty text. */
export function buildWhereClause(query: DbCountQuery, columns: readonly DbColumn[], dialect: SqlDialect): string {
  const search = query.search?.trim();
  const conditions = [
    search ? searchPredicate(search, columns, dialect) : null,
    ...query.filters.map((filter) => filterPredicate(filter, columns, dialect)),
  ].filter((condition) => condition !== null);
  return conditions.length === 0 ? "" : `WHERE ${conditions.join(" AND ")}`;
}

/** Rows with one value are in the order of their keys, or a row could stand on two pages, and another on none. */
export function buildOrderByClause(sort: DbSort | null, columns: readonly DbColumn[], table = ""): string {
  if (!sort) return "";
  const keys = columns.filter(({ name, primaryKey }) => primaryKey && name !== sort.column && isSafeIdentifier(name));
  const names = [quoteKnownColumn(sort.column, columns), ...keys.map(({ name }) => quoteIdentifier(name, "column"))];
  // With one direction for all, an index of the column still gives the order.
  return `ORDER BY ${names.map((name) => `${table}${name} ${sort.direction === "desc" ? "DESC" : "ASC"}`).join(", ")}`;
}

/** A table without text columns holds no text: the search finds nothing there. */
function searchPredicate(search: string, columns: readonly DbColumn[], dialect: SqlDialect): string {
  const targets = columns.filter(({ type }) => dialect.isTextLike(type));
  if (targets.length === 0) return SQL_FALSE;
  const matches = targets.map(({ name }) =>
    match(dialect, dialect.castText(quoteIdentifier(name, "column")), containsLiteral(dialect, search)),
  );
  return `(${matches.join(" OR ")})`;
}

/** Null for a filter that still lacks its value. */
function filterPredicate(
  { column, op, value }: DbRowFilter,
  columns: readonly DbColumn[],
  dialect: SqlDialect,
): string | null {
  const quoted = quoteKnownColumn(column, columns);
  if (op === "isNull") return `${quoted} IS NULL`;
  if (op === "notNull") return `${quoted} IS NOT NULL`;
  if (value === undefined) return null;
  const cast = dialect.castText(quoted);
  /** As a text, a price of 7.50 would not be found by 7.5, as which it may be shown. No number equals another text. */
  const equality = (values: readonly string[]): string => {
    const type = columns.find(({ name }) => name === column)?.type ?? "";
    if (dialect.hasSeveralForms?.(type) && !values.includes(""))
      return `${quoted} IN (${values.map(dialect.comparisonLiteral).join(", ")})`;
    const numbers = dialect.isExactNumber(type) ? values.filter((item) => NUMBER_RE.test(item)) : [];
    return numbers.length > 0
      ? `${quoted} IN (${numbers.join(", ")})`
      : `${cast} IN (${values.map((item) => literal(dialect, item)).join(", ")})`;
  };
  switch (op) {
    case "contains":
      return match(dialect, cast, containsLiteral(dialect, value));
    case "startsWith":
      return match(dialect, cast, startsWithLiteral(dialect, value));
    case "equals":
      return equality([value]);
    case "gt":
    case "lt":
    case "gte":
    case "lte":
      return `${quoted} ${COMPARISONS[op]} ${dialect.comparisonLiteral(value)}`;
    case "in": {
      const items = splitInValues(value);
      return items.length === 0 ? SQL_FALSE : equality(items);
    }
    default:
      throw new DbQueryError(`Unsupported filter: ${op satisfies never}`);
  }
}

/** The parts of a statement that are there, with a blank between them. */
export function joinSql(...parts: readonly string[]): string {
  return parts.filter((part) => part !== "").join(" ");
}

function quoteKnownColumn(name: string, columns: readonly DbColumn[]): string {
  return quoteKnownIdentifier(
    name,
    columns.map((column) => column.name),
    "column",
  );
}

function match(dialect: SqlDialect, cast: string, pattern: string): string {
  return dialect.matchPredicate?.(cast, pattern) ?? joinSql(cast, dialect.likeOperator, pattern, LIKE_ESCAPE_SQL);
}

function literal(dialect: SqlDialect, value: string): string {
  return dialect.quoteLiteral?.(value) ?? quoteLiteral(value);
}

function containsLiteral(dialect: SqlDialect, value: string): string {
  return dialect.quoteLiteral?.(`%${escapeLikePattern(value)}%`) ?? containsPattern(value);
}

function startsWithLiteral(dialect: SqlDialect, value: string): string {
  return dialect.quoteLiteral?.(`${escapeLikePattern(value)}%`) ?? startsWithPattern(value);
}
