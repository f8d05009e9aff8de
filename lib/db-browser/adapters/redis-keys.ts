import type { DbCatalogEntry, DbCountQuery, DbRowFilter, DbRowQuery, DbSort } from "#shared/db-browser/types.ts";
import { shellSingleQuote, splitInValues } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import { isRedisType, REDIS_ROW_COMMANDS_OF_KEYS } from "./redis-rows.ts";
import { redisEreEscape, redisGlobEscape, redisScanRepr, redisUnquote } from "./redis-text.ts";

/** The keyspace of all keys. */
const REDIS_ALL_KEYS = "*";
const CATALOG_MAX_ENTRIES = 500;

/** Counts all keys, and those of each keyspace: the text before a key's first colon. */
export const REDIS_CATALOG_SCRIPT = `keys=$(scan '*')
[ -n "$keys" ] || exit 0
echo "$(wc -l <<<"$keys") \\"${REDIS_ALL_KEYS}\\""
sed -n 's/^"\\([^:][^:]*\\):.*/"\\1"/p' <<<"$keys" | uniq -c | LC_ALL=C sort -k1,1nr -k2 | sed -n '1,${CATALOG_MAX_ENTRIES}p'`;

export function parseRedisCatalog(stdout: string): DbCatalogEntry[] {
  return [...stdout.matchAll(/^ *(\d+) (".*")$/gm)].map(([, count, name = ""]) => ({
    schema: null,
    name: redisUnquote(name) ?? name,
    kind: "keyspace",
    estimatedRows: Number(count),
  }));
}

export function redisKeyspacePattern(name: string): string {
  if (name.trim() === "") throw new DbQueryError("That keyspace name is empty.");
  return name === REDIS_ALL_KEYS ? "*" : `${redisGlobEscape(name)}:*`;
}

/** Prints one page of rows, and the first of the next. */
export function redisRowsScript(name: string, query: DbRowQuery): string {
  const from = query.page * query.pageSize + 1;
  const page = `sed -n '${from},${from + query.pageSize}p'`;
  return [keysScript(name, query), ...sortStages(query.sort), page, REDIS_ROW_COMMANDS_OF_KEYS, "cli"].join(" | ");
}

export function redisCountScript(name: string, query: DbCountQuery): string {
  return `${keysScript(name, query)} | wc -l`;
}

/** A command that prints the matching keys of a keyspace, each on a line as the client quotes it. */
function keysScript(name: string, { filters, search }: DbCountQuery): string {
  const expressions = filters.filter(({ column }) => column !== "type").flatMap(keyExpression);
  const type = filters
    .filter(({ column }) => column === "type")
    .map(typeOf)
    .at(-1);
  const pattern = searchPattern(redisKeyspacePattern(name), search?.trim() ?? "");
  const scan = ["scan", ...[pattern, "", ...expressions].map(shellSingleQuote)].join(" ");
  if (type === undefined) return scan;
  return `{
  keys=$(${scan})
  [ -z "$keys" ] || sed 's/^/TYPE /' <<<"$keys" | cli | paste - <(echo "$keys") | sed -n 's/^"${type}"\\t//p'
}`;
}

function searchPattern(pattern: string, search: string): string {
  return search === "" ? pattern : `${pattern.slice(0, -1)}*${redisGlobEscape(search)}*`;
}

function typeOf({ op, value }: DbRowFilter): string {
  if (op !== "equals") throw new DbQueryError(`A key's type can only be filtered with "equals", not "${op}".`);
  const type = value?.trim().toLowerCase() ?? "";
  if (!isRedisType(type)) throw new DbQueryError(`Not a Redis key type: ${JSON.stringify(value ?? "")}`);
  return type;
}

/** Any characters of a quoted key, none of them within an escape. */
const ANYTHING = "([^\\]|\\\\[^x]|\\\\x[0-9a-f]{2})*";

/** None for a filter that still lacks its value. */
function keyExpression({ column, op, value }: DbRowFilter): string[] {
  if (column !== "key") {
    const named = JSON.stringify(column);
    throw new DbQueryError(`A Redis keyspace can only be filtered by "key" or "type", not ${named}.`);
  }
  if (value === undefined) return [];
  const literal = (text: string) => redisEreEscape(redisScanRepr(text));
  switch (op) {
    case "contains":
      return [`^"${ANYTHING}${literal(value)}`];
    case "startsWith":
      return [`^"${literal(value)}`];
    case "equals":
      return [`^"${literal(value)}"$`];
    case "in": {
      const items = splitInValues(value).map(literal);
      // Without any, an expression that no key fulfils.
      return [items.length === 0 ? "^$" : `^"(${items.join("|")})"$`];
    }
    default:
      throw new DbQueryError(`A Redis key can be filtered by contains, starts with, equals or in — not "${op}".`);
  }
}

/** The keys come in ascending order. */
function sortStages(sort: DbSort | null): string[] {
  if (sort && sort.column !== "key") {
    throw new DbQueryError(`Redis rows can only be sorted by "key", not ${JSON.stringify(sort.column)}.`);
  }
  return sort?.direction === "desc" ? ["tac"] : [];
}
