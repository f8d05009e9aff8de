import type { DbCell, DbRow } from "#shared/db-browser/types.ts";
import { rawJSON } from "./raw-json.ts";

/** A client that ended well printed something else than its adapter asked for. */
export class UnreadableOutput extends Error {
  constructor(kind: string) {
    super(`${kind}: could not read the query result as JSON.`);
  }
}

/** The JSON document in a client's output, which may have other lines before it. Null without one. */
export function extractJsonPayload(stdout: string, fallback: string): string | null {
  const output = stdout.trim();
  if (output === "") return fallback;
  if (/^[[{]/.test(output)) return output;
  const start = output.search(/^[^\S\n]*[[{]/m);
  return start === -1 ? null : output.slice(start).trim();
}

/**
 * The document, parsed. A number that a JavaScript number would round (a long id, a decimal of many digits) stays the
 * text that the engine wrote, or an edit would miss its row or change its neighbour.
 */
export function parseJsonPayload(kind: string, stdout: string, fallback: string, parse = parseExactJson): unknown {
  const payload = extractJsonPayload(stdout, fallback);
  try {
    if (payload !== null) return parse(payload);
  } catch {
    // Told below, as for an output without a document.
  }
  throw new UnreadableOutput(kind);
}

/** A cell that holds JSON, as a text or as it is. Null for anything else. */
export function readNestedJson(cell: unknown): DbCell {
  if (typeof cell === "object") return cell as DbCell;
  if (typeof cell !== "string") return null;
  try {
    return parseExactJson(cell) as DbCell;
  } catch {
    return null;
  }
}

/** Most pages have no such number, and parse several times faster without the reviver. */
const MAYBE_ROUNDED = /\d[\d.]{15}|\de\+?\d{3}/i;

export function parseExactJson(text: string): unknown {
  return MAYBE_ROUNDED.test(text) ? JSON.parse(text, exactNumber) : JSON.parse(text);
}

/**
 * The same for a list of rows. A document in a cell, in which a text would be another value than the number, comes as its
 * text: see `documentText`.
 */
export function parseExactRows(text: string): DbRow[] {
  if (!MAYBE_ROUNDED.test(text)) return JSON.parse(text);
  const { value, isExact } = parseWithDigits(text);
  const cellOf = (cell: DbCell) => (isExact(cell) ? cell : JSON.stringify(cell));
  return (value as DbRow[]).map((row) =>
    isExact(row) ? row : Object.fromEntries(Object.entries(row).map(([name, cell]) => [name, cellOf(cell)])),
  );
}

/** The text of a document that JavaScript would change by rounding its numbers. Null for any other text. */
export function longNumberDocument(text: string, indent?: number): string | null {
  if (!/^\s*[[{]/.test(text) || !MAYBE_ROUNDED.test(text)) return null;
  try {
    const { value, isExact } = parseWithDigits(text);
    return isExact(value) ? null : JSON.stringify(value, null, indent);
  } catch {
    return null;
  }
}

/** What a column for JSON stores for a cell. */
export function documentText(value: DbCell): string {
  return (typeof value === "string" ? longNumberDocument(value) : null) ?? JSON.stringify(value);
}

/** Numbers that would be rounded are kept as they were written, for JSON.stringify. What holds any is not exact. */
function parseWithDigits(text: string): { value: unknown; isExact: (part: unknown) => boolean } {
  const inexact = new WeakSet<object>();
  const isExact = (part: unknown) => typeof part !== "object" || part === null || !inexact.has(part);
  const value = JSON.parse(text, function (this: object, name, part: unknown, context?: { source?: string }) {
    const exact = exactNumber(name, part, context);
    const kept = exact === part ? part : (rawJSON(String(exact)) as object);
    if (kept !== part) inexact.add(kept as object);
    if (!isExact(kept)) inexact.add(this);
    return kept;
  });
  return { value, isExact };
}

function exactNumber(_name: string, value: unknown, context?: { source?: string }): unknown {
  if (typeof value !== "number" || context?.source === undefined) return value;
  return significantDigits(String(value)) === significantDigits(context.source) ? value : context.source;
}

function significantDigits(number: string): string {
  return number
    .replace(/e.*$/i, "")
    .replace(/[-.]/g, "")
    .replace(/^0+|0+$/g, "");
}
