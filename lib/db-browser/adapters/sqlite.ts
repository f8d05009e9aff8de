/*
 * Turns requests to browse a SQLite file into runs of its client program, and the printed output
 * back into rows and descriptions. A builder only returns the arguments and the SQL for stdin; the
 * caller runs it and hands the output to the matching parser. The result of parseDescribe is an
 * input of rows, count and mutate, so a table has to be described first: its columns shape the
 * projection and the conditions, and its identity says how a row is addressed. Relation is the raw
 * form of that description, which tableDescription reshapes.
 */
import type { DbRow, DbRowIdentity, DbSort, DbTableDescription } from "#shared/db-browser/types.ts";
import { quoteIdentifier, quoteLiteral } from "../identifiers.ts";
import { readNestedJson } from "./json-payload.ts";
import type { SqlDialect } from "./predicates.ts";
import { buildOrderByClause, buildWhereClause, joinSql } from "./predicates.ts";
import { parseSqliteConsole, sqliteConsoleOp } from "./sqlite-console.ts";
import { parseSqliteMutate, sqliteMutateSql } from "./sqlite-mutate.ts";
import { parseSqlitePayload, SQLITE_CLIENT, sqliteProjection } from "./sqlite-values.ts";
import type { DbAdapter, DbOp } from "./types.ts";
import { AUTO_INCREMENT, ROWID_COLUMN } from "./types.ts";

/** Browses a file of the workspace. Only what changes it opens it for writing. */
export function createSqliteAdapter(path: string): DbAdapter {
  const read = (sql: string): DbOp => ({ argv: [...SQLITE_CLIENT, "-readonly", path], stdin: `${sql}\n` });
  const write = (sql: string): DbOp => ({ argv: [...SQLITE_CLIENT, path], stdin: `${sql}\n` });
  return {
    kind: "sqlite",

    catalog: () => read(CATALOG_SQL),
    parseCatalog: (stdout) =>
      (parseSqlitePayload(stdout) as { name: string; kind: string }[]).map(({ name, kind }) => ({
        schema: null,
        name,
        kind: kind === "view" ? "view" : "table",
        estimatedRows: null,
      })),

    describe: ({ name }) => read(describeSql(name)),
    parseDescribe: (stdout, { name }) => {
      const [row] = parseSqlitePayload(stdout) as DbRow[];
      return tableDescription(readNestedJson(row?.["j"]) as unknown as Relation, name);
    },

    rows: ({ name }, query, description) => {
      // Pages count from 0: with a pageSize of 50, page 2 becomes LIMIT 51 OFFSET 100.
      const page = joinSql(
        `SELECT ${sqliteProjection(description)} FROM ${quoteIdentifier(name, "table")}`,
        buildWhereClause(query, description.columns, DIALECT),
        orderBy(quoteIdentifier(name, "table"), query.sort, description),
        `LIMIT ${query.pageSize + 1} OFFSET ${query.page * query.pageSize}`,
      );
      return read(`${page};`);
    },
    parseRows: (stdout) => ({ rows: parseSqlitePayload(stdout) as DbRow[] }),

    // Builds its condition with the same function and dialect as rows, so the count and the pages
    // agree on what matches.
    count: ({ name }, query, { columns }) => {
      const count = `SELECT count(*) AS count FROM ${quoteIdentifier(name, "table")}`;
      return read(`${joinSql(count, buildWhereClause(query, columns, DIALECT))};`);
    },
    parseCount: (stdout) => (parseSqlitePayload(stdout) as { count: number }[])[0]?.count ?? 0,

    mutate: ({ name }, ops, description) => write(sqliteMutateSql(quoteIdentifier(name, "table"), ops, description)),
    parseMutate: parseSqliteMutate,

    console: (text, mode) => sqliteConsoleOp(path, text, mode),
    parseConsole: parseSqliteConsole,
  };
}

/** The bare name would mean the value that is selected, which has neither the column's collation nor its index. */
function orderBy(table: string, sort: DbSort | null, { columns, identity }: DbTableDescription): string {
  // _rowid is only the name for display, so the real name is put in its place. The identity is
  // checked because only a table identified by its rowid is sure to have no column that takes the
  // name.
  if (sort?.column === ROWID_COLUMN && identity?.kind === "rowid")
    return `ORDER BY "rowid" ${sort.direction === "desc" ? "DESC" : "ASC"}`;
  return buildOrderByClause(sort, columns, `${table}.`);
}

/**
 * In LIKE a bare underscore stands for any character, so without the escape a table named
 * sqliteXlog would be left out as well. The backslashes are doubled for the template string;
 * SQLite reads a single one.
 */
const CATALOG_SQL = `SELECT name AS name, type AS kind
FROM sqlite_master
WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'
ORDER BY name;`;

/**
 * The JSON that describeSql selects. Its flags are 0 or 1, but pk is the column's place in the
 * primary key, counted from 1, and 0 outside the key. kind is null when no table or view has the
 * name.
 */
interface Relation {
  kind: "table" | "view" | null;
  columns: { name: string; type: string | null; notnull: number; dflt: string | null; pk: number }[];
  /**
   * refColumn is null when the declaration names only the table, as in REFERENCES teams.
   */
  foreignKeys: { column: string; refTable: string; refColumn: string | null }[];
  indexes: { name: string; unique: number; origin: string }[];
  /**
   * sql is null for an index that SQLite made for a constraint, which is why tableDescription
   * falls back to a text chosen by origin.
   */
  indexSql: { name: string; sql: string | null }[];
  tableSql: string | null;
}

function describeSql(name: string): string {
  const table = quoteLiteral(name);
  // Without matching rows json_group_array gives [], so a list is never null.
  const list = (item: string, from: string) => `(SELECT json_group_array(json_object(${item})) FROM ${from})`;
  // Only the longer list of the columns has those that are generated. The hidden ones of a virtual table are no columns.
  return `SELECT json_object(
  'kind', (SELECT type FROM sqlite_master WHERE name = ${table} AND type IN ('table', 'view')),
  'columns', json(${list(
    "'name', name, 'type', type, 'notnull', \"notnull\", 'dflt', dflt_value, 'pk', pk",
    `pragma_table_xinfo(${table}) WHERE hidden <> 1`,
  )}),
  'foreignKeys', json(${list("'column', \"from\", 'refTable', \"table\", 'refColumn', \"to\"", `pragma_foreign_key_list(${table})`)}),
  'indexes', json(${list("'name', name, 'unique', \"unique\", 'origin', origin", `pragma_index_list(${table})`)}),
  'indexSql', json(${list("'name', name, 'sql', sql", `sqlite_master WHERE type = 'index' AND tbl_name = ${table}`)}),
  'tableSql', (SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ${table})
) AS j;`;
}

function tableDescription(relation: Relation, name: string): DbTableDescription {
  // The key keeps its own order: for PRIMARY KEY (b, a) the pk of b is 1 and that of a is 2, which
  // gives ["b", "a"] although a is declared first. filter returns a new array, so the sort leaves
  // relation.columns in order.
  const primaryKey = relation.columns
    .filter(({ pk }) => pk > 0)
    .sort((a, b) => a.pk - b.pk)
    .map((column) => column.name);
  return {
    table: { schema: null, name },
    kind: relation.kind ?? "table",
    columns: relation.columns.map((column) => {
      // A column can belong to several foreign keys. SQLite lists the key declared last at the
      // top, so the last match is the one declared first.
      const reference = relation.foreignKeys.findLast((key) => key.column === column.name);
      return {
        name: column.name,
        type: column.type ?? "",
        nullable: column.notnull === 0,
        default: column.dflt ?? (isRowid(column, primaryKey, relation) ? AUTO_INCREMENT : null),
        primaryKey: column.pk > 0,
        references: reference
          ? { schema: null, table: reference.refTable, column: reference.refColumn ?? "rowid" }
          : null,
      };
    }),
    primaryKey,
    indexes: relation.indexes.map((index) => ({
      name: index.name,
      definition:
        relation.indexSql.find((entry) => entry.name === index.name)?.sql ??
        (index.origin === "pk" ? "implicit primary key index" : "implicit unique constraint index"),
      unique: index.unique !== 0,
    })),
    identity: sqliteIdentity(relation, primaryKey),
  };
}

/** Such a column hides the rowid. */
const ROWID_ALIASES = new Set(["rowid", "oid", "_rowid_", ROWID_COLUMN]);
const WITHOUT_ROWID_RE = /\bWITHOUT\s+ROWID\b/i;

/** A key of this very type is the rowid under another name. */
function isRowid({ pk, type }: Relation["columns"][number], primaryKey: string[], { tableSql }: Relation): boolean {
  // INT PRIMARY KEY does not qualify: SQLite treats it as an ordinary column and does not number
  // it. Nor does one column of a longer key, or any key of a table without a rowid.
  return pk > 0 && primaryKey.length === 1 && /^integer$/i.test(type ?? "") && !WITHOUT_ROWID_RE.test(tableSql ?? "");
}

/**
 * The declared key comes before the rowid, but both need a table that has a rowid, so views and
 * WITHOUT ROWID tables get "none".
 */
function sqliteIdentity({ columns, kind, tableSql }: Relation, primaryKey: string[]): DbRowIdentity {
  const hasRowid = kind === "table" && !WITHOUT_ROWID_RE.test(tableSql ?? "");
  if (hasRowid && primaryKey.length > 0) return { kind: "primary-key", columns: primaryKey };
  // SQLite ignores case in names, so a column OID hides the rowid just as oid does.
  if (hasRowid && !columns.some(({ name }) => ROWID_ALIASES.has(name.toLowerCase()))) {
    return { kind: "rowid", columns: [ROWID_COLUMN] };
  }
  return { kind: "none", columns: [] };
}

/**
 * Accepts -12, 3., .5 and 1e-3, but not +5, 0x1F or an empty text. The anchors matter, because a
 * value that matches goes into the SQL without quotes.
 */
const NUMERIC_RE = /^-?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

/**
 * The column type decides how a filter treats a value: INTEGER and DECIMAL(10,2) count as exact
 * numbers, VARCHAR(20) as text, and DATE as neither.
 */
const DIALECT: SqlDialect = {
  castText: (column) => `CAST(${column} AS TEXT)`,
  likeOperator: "LIKE",
  // In quotes a number would be compared as a text.
  comparisonLiteral: (value) => (NUMERIC_RE.test(value.trim()) ? value.trim() : quoteLiteral(value)),
  isTextLike: sqliteIsTextLike,
  // Every fraction here is the number that JavaScript has for it.
  isExactNumber: (type) => /INT|REAL|FLOA|DOUB|NUMERIC|DECIMAL/i.test(type) && !/CHAR|CLOB|TEXT|BLOB/i.test(type),
};

/**
 * A column without a type can hold text, so it counts as text. BLOB in the type rules that out,
 * even beside CHAR.
 */
function sqliteIsTextLike(type: string): boolean {
  return type.trim() === "" || (/CHAR|CLOB|TEXT/i.test(type) && !/BLOB/i.test(type));
}
