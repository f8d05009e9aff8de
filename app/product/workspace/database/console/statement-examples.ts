/*
 * Holds one sample read and one sample write for each database engine, ready to be looked up by
 * engine kind. The SQL engines share one builder and differ in the source query and the clock
 * expression, while the two search engines share a single pair built as an HTTP request with a
 * JSON body. All texts are put together once, when the module loads.
 */
import type { DbEngineKind } from "#shared/db-browser/types.ts";

export type StatementExamples = { readonly read: string; readonly write: string };

const lines = (...all: string[]) => all.join("\n");

/**
 * The source lines must not end in a semicolon, because the limit line that closes the statement
 * is added here.
 */
const sql = (source: readonly string[], now = "now()"): StatementExamples => ({
  read: lines(...source, "limit 50;"),
  write: lines(
    "-- a write is dry-run first: nothing changes until you confirm",
    "update users",
    `   set updated_at = ${now}`,
    " where id = 1;",
  ),
});
/**
 * The schema goes in as raw SQL, so a literal brings its own quotes, as 'public' does, while
 * database() stays a call.
 */
const tables = (schema: string) => [
  "select table_name, table_type",
  "from information_schema.tables",
  `where table_schema = ${schema}`,
  "order by table_name",
];

/**
 * Each top-level field gets its own line and deeper levels stay on it: a size of 10 becomes
 * "size": 10, indented by two spaces.
 */
const request = (line: string, body: object) => {
  const fields = Object.entries(body).map(([name, value]) => `  ${JSON.stringify(name)}: ${spaced(value)}`);
  return lines(line, "{", fields.join(",\n"), "}");
};
/** JSON in one line, with room between its parts. */
function spaced(value: unknown): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const fields = Object.entries(value).map(([name, inner]) => `${JSON.stringify(name)}: ${spaced(inner)}`);
  return fields.length > 0 ? `{ ${fields.join(", ")} }` : "{}";
}

const search: StatementExamples = {
  read: request("GET /_search", { query: { match_all: {} }, size: 10 }),
  write: request("POST /my-index/_update_by_query", {
    query: { term: { status: "draft" } },
    script: { source: "ctx._source.status = 'archived'" },
  }),
};

const EXAMPLES: Record<DbEngineKind, StatementExamples> = {
  postgres: sql(tables("'public'")),
  sqlite: sql(
    ["select name, type", "from sqlite_master", "where type in ('table', 'view')", "order by name"],
    "datetime('now')",
  ),
  mysql: sql(tables("database()")),
  elasticsearch: search,
  opensearch: search,
  mongodb: {
    read: "db.getCollection('products').find({ stock: { $gt: 0 } }).sort({ price: -1 }).limit(20)",
    write: "db.getCollection('products').updateMany({ status: 'draft' }, { $set: { status: 'live' } })",
  },
  redis: {
    read: lines("SCAN 0 MATCH user:* COUNT 100", "HGETALL user:1"),
    write: "SET user:1:last_seen 1788383306",
  },
};

/** A read and a write in the language of an engine. */
export const statementExamples = (engine: DbEngineKind): StatementExamples => EXAMPLES[engine];
