import type { ParsedRows } from "#lib/db-browser/adapters/types.ts";
import type { DbRowQuery } from "#shared/db-browser/types.ts";
import { OutputTooLarge } from "./database-shell.ts";

/** A page of more characters would be too much for the window. */
const PAGE_MAX_CHARS = 32 * 1_024 * 1_024;

type Page = ParsedRows & { size: number };

/** Reads a page, in several shorter ones where it is more than a client may print. */
export async function readPage<Read extends Page>(
  query: DbRowQuery,
  read: (query: DbRowQuery) => Promise<Read>,
): Promise<Read> {
  try {
    return await read(query);
  } catch (error) {
    if (!(error instanceof OutputTooLarge) || query.pageSize === 1) throw error;
  }
  const parts = leastFactor(query.pageSize);
  const pageSize = query.pageSize / parts;
  const rows: Read["rows"] = [];
  let size = 0;
  for (let at = 0; ; at++) {
    const part = await readPage({ ...query, pageSize, page: query.page * parts + at }, read);
    size += part.size;
    if (size > PAGE_MAX_CHARS) throw new OutputTooLarge();
    // The row after the last tells that there is a further page.
    const isLast = at === parts - 1 || part.rows.length <= pageSize;
    rows.push(...(isLast ? part.rows : part.rows.slice(0, pageSize)));
    if (isLast) return { ...part, rows, size };
  }
}

/** So that the shorter pages begin where the long one does. */
function leastFactor(number: number): number {
  let factor = 2;
  while (number % factor !== 0) factor++;
  return factor;
}
