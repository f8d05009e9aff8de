import type { DbRow } from "#shared/db-browser/types.ts";
import { DB_CONSOLE_ROW_CAP } from "#shared/db-browser/types.ts";

/** What a console read asks its engine for: one row over the cap tells that there are more. */
export const CONSOLE_FETCH_LIMIT = DB_CONSOLE_ROW_CAP + 1;

export function capConsoleRows(rows: readonly DbRow[], cap = DB_CONSOLE_ROW_CAP): { rows: DbRow[]; hasMore: boolean } {
  return { rows: rows.slice(0, cap), hasMore: rows.length > cap };
}

/** A join may give several columns one name: the second is named "id (2)". */
export function distinctNames(names: readonly string[]): string[] {
  return names.map((name, index) => {
    const earlier = names.slice(0, index).filter((other) => other === name).length;
    return earlier === 0 ? name : `${name} (${earlier + 1})`;
  });
}

/**
 * The same for names in JSON, of which JSON.parse would keep only the last. Takes rows as the clients print them, a list of objects.
 */
export function withDistinctNames(json: string): string {
  let depth = 0;
  const met = new Map<string, number>();
  return json.replace(/("[^"\\]*(?:\\.[^"\\]*)*")(\s*:)?|[[\]{}]/g, (token, text?: string, colon?: string) => {
    if (text === undefined) {
      depth += token === "[" || token === "{" ? 1 : -1;
      if (depth === 1) met.clear();
      return token;
    }
    if (colon === undefined || depth !== 2) return token;
    const place = (met.get(text) ?? 0) + 1;
    met.set(text, place);
    return place === 1 ? token : `${text.slice(0, -1)} (${place})"${colon}`;
  });
}

/** The names of all columns, in the order in which the rows first have them. */
export function consoleColumns(rows: readonly DbRow[]): string[] {
  return [...new Set(rows.flatMap((row) => Object.keys(row)))];
}
