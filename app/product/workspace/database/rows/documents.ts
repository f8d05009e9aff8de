import { hasCells } from "#lib/db-browser/adapters/elastic-documents.ts";
import type { DbCell, DbRow, DbRowValues } from "#shared/db-browser/types.ts";
import { parseJson } from "./cell-values.ts";

/** Deeper objects of a document stand in one cell, as the rows show them. */
const DEEPEST = 20;

const isObject = (value: unknown): value is DbRow =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The document whose nested fields a row shows under dotted names. */
export function unflattenFields(values: DbRowValues, literalKeys: Iterable<string> = []): DbRowValues {
  const literal = new Set(literalKeys);
  const isPlain = (name: string) => !name.includes(".") || literal.has(name);
  const names = Object.keys(values);
  const document: DbRow = structuredClone(
    Object.fromEntries(names.filter(isPlain).map((name) => [name, values[name]!])),
  );
  for (const name of names) {
    if (isPlain(name)) continue;
    const parts = name.split(".");
    const last = parts.pop()!;
    let level: DbRow | null = document;
    for (const part of parts) {
      if (!Object.hasOwn(level, part)) setField(level, part, {});
      const next: DbCell = level[part]!;
      level = isObject(next) ? next : null;
      if (!level) break;
    }
    if (level && !Object.hasOwn(level, last)) setField(level, last, values[name]!);
    else setField(document, name, values[name]!);
  }
  return document;
}

/** Also a field that is called like a member of every object. */
function setField(level: DbRow, name: string, value: DbCell): void {
  Object.defineProperty(level, name, { value, writable: true, enumerable: true, configurable: true });
}

/** The fields as a row shows them. What the row had as one value, it gets as one value. */
export function flattenFields(document: DbRowValues, whole: ReadonlySet<string> = new Set()): DbRowValues {
  const values: DbRow = {};
  function add(fields: DbRow, path: string, depth: number): void {
    for (const [name, value] of Object.entries(fields)) {
      const field = path + name;
      const isNested = hasCells(value) && depth < DEEPEST && !whole.has(field);
      if (isNested) add(value as DbRow, `${field}.`, depth + 1);
      else setField(values, field, value);
    }
  }
  add(document, "", 1);
  return values;
}

export function parseDocumentText(
  text: string,
): { document: DbRowValues; error?: undefined } | { error: string; document?: undefined } {
  if (text.trim() === "") return { error: "A document can’t be empty — use {} for an empty one." };
  const parsed = parseJson(text);
  if (parsed.error !== undefined) return { error: parsed.error };
  if (!isObject(parsed.value)) return { error: "A document has to be a JSON object, not an array or a single value." };
  return { document: parsed.value };
}
