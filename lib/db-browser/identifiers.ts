import { DbQueryError } from "./query-error.ts";

const DB_IDENTIFIER_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;
/** The condition that no row fulfils. */
export const SQL_FALSE = "1 = 0";
/** Makes the backslash the escape character of the pattern before it. */
export const LIKE_ESCAPE_SQL = "ESCAPE '\\'";

export function isSafeIdentifier(name: string): boolean {
  return DB_IDENTIFIER_RE.test(name);
}

/** A name is never escaped: it has the accepted form, or it is refused. */
export function quoteIdentifier(name: string, what = "identifier"): string {
  if (!isSafeIdentifier(name)) throw new DbQueryError(`Unsupported ${what} name: ${JSON.stringify(name)}`);
  return `"${name}"`;
}

export function quoteKnownIdentifier(name: string, known: Iterable<string>, what: string): string {
  for (const candidate of known) if (candidate === name) return quoteIdentifier(name, what);
  throw new DbQueryError(`Unknown ${what}: ${JSON.stringify(name)}`);
}

/** For the engines that read a backslash in a text as itself. */
export function quoteLiteral(value: string): string {
  return `'${value.replaceAll("\0", "").replaceAll("'", "''")}'`;
}

export function escapeLikePattern(value: string): string {
  return value.replace(/[\\%_]/g, "\\$&");
}

export function containsPattern(value: string): string {
  return quoteLiteral(`%${escapeLikePattern(value)}%`);
}

export function startsWithPattern(value: string): string {
  return quoteLiteral(`${escapeLikePattern(value)}%`);
}

/** The items of an "in" filter. */
export function splitInValues(value: string): string[] {
  return value
    .split(",")
    .map((item) => item.trim())
    .filter((item) => item !== "");
}

export function shellSingleQuote(value: string): string {
  return `'${value.replaceAll("'", "'\\''")}'`;
}
