import type { DbCell } from "#shared/db-browser/types.ts";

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
