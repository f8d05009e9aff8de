/*
 * Turns each request of the database browser into an SQL script for psql and turns psql's output
 * back into catalogs, descriptions, rows and results. An operation is a pair: one method gives the
 * command and its stdin, and its parse counterpart reads the stdout of that run, mostly as one
 * JSON value that the server built. The describe step comes first for tables, because its columns
 * shape the selects, filters and literals, and its identity says whether rows can be edited.
 * Nothing is kept between operations, so each script sets up its session anew.
 */
import type { DbCatalogEntry, DbColumn, DbRow, DbRowIdentity, DbTableDescription } from "#shared/db-browser/types.ts";
import { quoteIdentifier, quoteLiteral, shellSingleQuote } from "../identifiers.ts";
import { parseExactRows, parseJsonPayload } from "./json-payload.ts";
import { parsePostgresConsole, postgresConsoleSql } from "./postgres-console.ts";
import { parsePostgresMutate, postgresMutateSql, shownColumns } from "./postgres-mutate.ts";
import type { SqlDialect } from "./predicates.ts";
import { buildOrderByClause, buildWhereClause, joinSql } from "./predicates.ts";
import type { DbAdapter, DbOp } from "./types.ts";
import { AUTO_INCREMENT } from "./types.ts";

const DEFAULT_SCHEMA = "public";

/** A database can have other settings, in which a backslash would end our texts and letters would be exchanged. */
const SESSION = `SET statement_timeout = '30s';
SET standard_conforming_strings = on;
SET client_encoding = 'UTF8';`;

/** Browses a server through psql, which the workspace's container gets at the first use. */
export function createPostgresAdapter(serviceUrl: string, database?: string): DbAdapter {
  // Fixed for the life of the adapter, so another database needs another adapter.
  const argv = psqlArgv(connectionUrl(serviceUrl, database));
  // The settings precede the statement because they decide how its literals are read. They print
  // nothing, as psql runs with -q, so stdout starts with the result.
  const op = (sql: string): DbOp => ({ argv, stdin: `${SESSION}\n${sql}\n` });
  const parse = (stdout: string, fallback: string) => parseJsonPayload("postgres", stdout, fallback);
  // Rows are parsed in a way of their own, which keeps numbers too long for a JavaScript number as
  // texts. The catalog queries do without it.
  const parseRows = (stdout: string) => parseJsonPayload("postgres", stdout, "[]", parseExactRows) as DbRow[];
  return {
    kind: "postgres",

    databases: () => op(DATABASES_SQL),
    parseDatabases: (stdout) => parse(stdout, "[]") as string[],

    catalog: () => op(CATALOG_SQL),
    parseCatalog: (stdout) =>
      (parse(stdout, "[]") as CatalogRow[]).map(({ schema, name, kind, estimated_rows }) => ({
        schema,
        name,
        kind: kind ?? "table",
        estimatedRows: finiteOrNull(estimated_rows),
      })),

    describe: ({ schema, name }) => op(describeSql(schema ?? DEFAULT_SCHEMA, name)),
    parseDescribe: (stdout, { schema, name }) =>
      tableDescription(parse(stdout, "{}") as Relation, schema ?? DEFAULT_SCHEMA, name),

    // One row more than the page holds is fetched, which tells whether another page follows
    // without counting. A page size of 50 at page 2 gives LIMIT 51 OFFSET 100.
    rows: (table, query, { columns }) => {
      const page = joinSql(
        `SELECT * FROM ${qualified(table)}`,
        buildWhereClause(query, columns, DIALECT),
        buildOrderByClause(query.sort, columns),
        `LIMIT ${query.pageSize + 1} OFFSET ${query.page * query.pageSize}`,
      );
      // The cells are cut outside the page query, so filters and sorting work on whole values.
      // json_agg gives NULL for no rows, hence the coalesce to an empty list.
      return op(`SELECT coalesce(json_agg(t.*), '[]') FROM (SELECT ${shownColumns(columns)} FROM (${page}) p) t;`);
    },
    parseRows: (stdout) => ({ rows: parseRows(stdout) }),

    count: (table, query, { columns }) => {
      const count = `SELECT json_build_object('count', count(*)) FROM ${qualified(table)}`;
      return op(`${joinSql(count, buildWhereClause(query, columns, DIALECT))};`);
    },
    parseCount: (stdout) => finiteOrNull((parse(stdout, '{"count": 0}') as { count?: unknown }).count) ?? 0,

    mutate: (table, ops, description) => op(postgresMutateSql(qualified(table), ops, description)),
    // These rows are not those of the table but one for each edit, with its number and the rows it
    // returned as nested JSON.
    parseMutate: (stdout, ops) => parsePostgresMutate(parseRows(stdout), ops),

    console: (text, mode) => op(postgresConsoleSql(text, mode)),
    parseConsole: parsePostgresConsole,
  };
}

/**
 * The URL is quoted for the shell and passed on in a variable, so its characters are never read as
 * shell code. A failed installation is tolerated, and the exec then reports the missing psql.
 * ON_ERROR_STOP ends the script at the first error, and the server rolls back a transaction left
 * open by it. -X ignores a psqlrc, and -At prints bare values, which the parsers depend on.
 */
function psqlArgv(url: string): string[] {
  const script = `set -eu
export TARN_DB_URL=${shellSingleQuote(url)}
command -v psql >/dev/null || { nix-env -iA nixpkgs.postgresql >/dev/null 2>&1 || true; hash -r; }
exec psql "$TARN_DB_URL" -X -q -v ON_ERROR_STOP=1 -At -f -`;
  return ["bash", "-lc", script];
}

/** Apps put options of their own drivers into the URL ("?schema=public"), and psql refuses a URL with one it doesn't know. */
const PSQL_OPTIONS = new Set([
  "host",
  "hostaddr",
  "port",
  "user",
  "password",
  "dbname",
  "options",
  "connect_timeout",
  "application_name",
  "target_session_attrs",
  "channel_binding",
  "ssl",
  "sslmode",
  "sslcert",
  "sslkey",
  "sslpassword",
  "sslrootcert",
  "sslcrl",
]);

/**
 * Keeps the options that psql knows and lets the chosen database win over the one in the URL.
 * "?schema=public&connect_timeout=9" with the database "old" becomes
 * "?connect_timeout=9&dbname=old".
 */
function connectionUrl(url: string, database: string | undefined): string {
  // Only the first question mark starts the options. Further ones belong to a value and are put
  // back by the join.
  const [base = "", ...rest] = url.split("?");
  const options = rest
    .join("?")
    .split("&")
    .filter((option) => {
      const name = option.split("=")[0] ?? "";
      // A URL without options yields one empty name here, which isn't in the set, so no lone
      // question mark is left at the end.
      return PSQL_OPTIONS.has(name) && !(name === "dbname" && database !== undefined);
    });
  if (database !== undefined) options.push(`dbname=${encodeURIComponent(database)}`);
  return options.length === 0 ? base : `${base}?${options.join("&")}`;
}

/**
 * The default schema is written out, so the search_path of the server has no say in which table is
 * meant. describe uses the same default, so both speak of the same table.
 */
export function qualified({ schema, name }: { schema: string | null; name: string }): string {
  return `${quoteIdentifier(schema ?? DEFAULT_SCHEMA, "schema")}.${quoteIdentifier(name, "table")}`;
}

const DATABASES_SQL = `SELECT coalesce(json_agg(datname ORDER BY datname), '[]')
FROM pg_database
WHERE datallowconn AND NOT datistemplate AND has_database_privilege(datname, 'CONNECT');`;

interface CatalogRow {
  schema: string;
  name: string;
  kind: DbCatalogEntry["kind"] | null;
  estimated_rows: unknown;
}

/**
 * Partitioned tables count as tables. A negative reltuples means that the table was never
 * analyzed, so the estimate is null instead of -1. The backslash makes the underscore in the LIKE
 * pattern literal, and it arrives there only because the session takes backslashes in texts as
 * they are.
 */
const CATALOG_SQL = `SELECT coalesce(json_agg(json_build_object(
  'schema', n.nspname,
  'name', c.relname,
  'kind', CASE c.relkind WHEN 'v' THEN 'view' WHEN 'm' THEN 'materialized_view' ELSE 'table' END,
  'estimated_rows', CASE WHEN c.reltuples >= 0 THEN c.reltuples::bigint END
) ORDER BY n.nspname, c.relname), '[]')
FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
WHERE c.relkind IN ('r', 'p', 'v', 'm')
  AND n.nspname NOT IN ('pg_catalog', 'information_schema', 'pg_toast')
  AND n.nspname NOT LIKE 'pg\\_temp%';`;

/**
 * What describeSql returns, before the keys are joined to the columns. For an unknown table `kind`
 * is null and the lists are empty.
 */
interface Relation {
  kind?: DbTableDescription["kind"] | null;
  columns?: (Pick<DbColumn, "name" | "type" | "nullable" | "default"> & { enumValues: string[] | null })[];
  primaryKey?: string[];
  foreignKeys?: { column: string; refSchema: string; refTable: string; refColumn: string }[];
  indexes?: DbTableDescription["indexes"];
}

function describeSql(schema: string, name: string): string {
  // The attidentity is read through JSON, so a server without that column gives null where a
  // direct reference would fail. The ordinality keeps the key in its declared order: PRIMARY KEY
  // (b, a) gives b first, wherever the columns stand. Foreign keys over several columns are left
  // out, as a reference names a single column.
  return `WITH relation AS (
  SELECT c.oid, c.relkind
  FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
  WHERE n.nspname = ${quoteLiteral(schema)} AND c.relname = ${quoteLiteral(name)}
)
SELECT json_build_object(
  'kind', (
    SELECT CASE relkind WHEN 'v' THEN 'view' WHEN 'm' THEN 'materialized_view' ELSE 'table' END FROM relation
  ),
  'columns', (
    SELECT coalesce(json_agg(json_build_object(
      'name', a.attname,
      'type', format_type(a.atttypid, a.atttypmod),
      'nullable', NOT a.attnotnull,
      'default', CASE WHEN to_json(a.*)->>'attidentity' IN ('a', 'd') THEN '${AUTO_INCREMENT}'
        ELSE pg_get_expr(d.adbin, d.adrelid) END,
      'enumValues', (SELECT json_agg(e.enumlabel ORDER BY e.enumsortorder) FROM pg_enum e WHERE e.enumtypid = a.atttypid)
    ) ORDER BY a.attnum), '[]')
    FROM relation r
    JOIN pg_attribute a ON a.attrelid = r.oid AND a.attnum > 0 AND NOT a.attisdropped
    LEFT JOIN pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum
  ),
  'primaryKey', (
    SELECT coalesce(json_agg(a.attname ORDER BY k.place), '[]')
    FROM relation r
    JOIN pg_constraint p ON p.conrelid = r.oid AND p.contype = 'p'
    CROSS JOIN unnest(p.conkey) WITH ORDINALITY k(attnum, place)
    JOIN pg_attribute a ON a.attrelid = r.oid AND a.attnum = k.attnum
  ),
  'foreignKeys', (
    SELECT coalesce(json_agg(json_build_object(
      'column', a.attname,
      'refSchema', n.nspname,
      'refTable', c.relname,
      'refColumn', b.attname
    ) ORDER BY a.attname), '[]')
    FROM relation r
    JOIN pg_constraint f ON f.conrelid = r.oid AND f.contype = 'f' AND cardinality(f.conkey) = 1
    JOIN pg_attribute a ON a.attrelid = f.conrelid AND a.attnum = f.conkey[1]
    JOIN pg_attribute b ON b.attrelid = f.confrelid AND b.attnum = f.confkey[1]
    JOIN pg_class c ON c.oid = f.confrelid
    JOIN pg_namespace n ON n.oid = c.relnamespace
  ),
  'indexes', (
    SELECT coalesce(json_agg(json_build_object(
      'name', c.relname,
      'definition', pg_get_indexdef(i.indexrelid),
      'unique', i.indisunique
    ) ORDER BY c.relname), '[]')
    FROM relation r
    JOIN pg_index i ON i.indrelid = r.oid
    JOIN pg_class c ON c.oid = i.indexrelid
  )
);`;
}

function tableDescription(relation: Relation, schema: string, name: string): DbTableDescription {
  const { columns = [], primaryKey = [], foreignKeys = [], indexes = [] } = relation;
  const kind = relation.kind ?? "table";
  return {
    table: { schema, name },
    kind,
    columns: columns.map(({ enumValues, ...column }) => {
      // If a column has several foreign keys, only the first in the list is shown.
      const reference = foreignKeys.find((key) => key.column === column.name);
      return {
        ...column,
        primaryKey: primaryKey.includes(column.name),
        references: reference
          ? { schema: reference.refSchema, table: reference.refTable, column: reference.refColumn }
          : null,
        ...(enumValues && { enumValues }),
      };
    }),
    primaryKey,
    indexes,
    identity: postgresIdentity(kind, primaryKey),
  };
}

/**
 * A unique index is no substitute for a primary key: without one, or for a view, the rows have no
 * identity and can't be addressed by an edit.
 */
function postgresIdentity(kind: DbTableDescription["kind"], primaryKey: string[]): DbRowIdentity {
  if (kind === "table" && primaryKey.length > 0) return { kind: "primary-key", columns: primaryKey };
  return { kind: "none", columns: [] };
}

/** A large number may come as a text. */
function finiteOrNull(value: unknown): number | null {
  // Number(null) would be 0, and an unknown estimate would look like an empty table.
  const number = value === null || value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : null;
}

const DIALECT: SqlDialect = {
  castText: (column) => `${column}::text`,
  likeOperator: "ILIKE",
  // The server reads it as the column's own type.
  comparisonLiteral: quoteLiteral,
  isTextLike: postgresIsTextLike,
  // A time with a zone, for one, is shown in another form than its text has.
  hasSeveralForms: (type) =>
    /^(?:timestamp|time|inet|cidr|macaddr|interval|jsonb$|character\()/.test(type) && !type.endsWith("[]"),
  // Floating-point types are missing on purpose of the comparison: 0.1 is stored there only
  // approximately. Lists don't match either, since "bigint[]" keeps its brackets.
  isExactNumber: (type) => ["smallint", "integer", "bigint", "numeric"].includes(baseType(type)),
};

/**
 * Names what is not text, so a type missing here counts as text. That takes in enums, whose names
 * can't be known beforehand.
 */
const PG_NON_TEXT_TYPES = new Set([
  ...["smallint", "integer", "bigint", "int2", "int4", "int8", "serial", "bigserial", "smallserial"],
  ...["numeric", "decimal", "real", "double precision", "float4", "float8", "money", "boolean", "bool"],
  ...["bytea", "oid", "xid", "tid", "cid", "date", "time", "time with time zone", "time without time zone"],
  ...["timestamp", "timestamp with time zone", "timestamp without time zone", "interval"],
  ...["tsvector", "tsquery", "bit", "bit varying"],
  ...["point", "line", "lseg", "box", "path", "polygon", "circle"],
]);

/**
 * '"Role"' becomes '"role"', which isn't in the set, so a search for "admin" can find the value
 * ADMIN. Lists are never text, whatever they hold.
 */
function postgresIsTextLike(type: string): boolean {
  const base = baseType(type);
  return base !== "" && !base.endsWith("[]") && !PG_NON_TEXT_TYPES.has(base);
}

/** "numeric" of "numeric(10,2)". */
function baseType(type: string): string {
  // The length can stand in the middle: "timestamp(3) with time zone" becomes "timestamp with time
  // zone", as the set has it.
  return type
    .toLowerCase()
    .replace(/\(.*\)/, "")
    .replace(/\s+/g, " ")
    .trim();
}
