import type { DbCell, DbRow } from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";

export type JsonObject = Record<string, unknown>;

/** How deep a document is spread over columns. What lies deeper is one cell. */
const ROW_DEPTH = 20;

export function isPlainObject(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Engines write some of their numbers as text. */
export function finiteOrNull(value: unknown): number | null {
  if (typeof value === "string" ? value.trim() === "" : typeof value !== "number") return null;
  return Number.isFinite(Number(value)) ? Number(value) : null;
}

/**
 * Whether the fields of an object are cells of their own. Of a name with a point a dotted path would make two, so an
 * object that has one stays whole.
 */
export function hasCells(value: unknown): value is JsonObject {
  const names = isPlainObject(value) ? Object.keys(value) : [];
  return names.length > 0 && names.every((name) => name !== "" && !name.includes("."));
}

/** The cells of a document, each under its dotted path. */
export function flattenDocument(source: unknown, maxDepth = ROW_DEPTH): DbRow {
  const cells: [string, DbCell][] = [];
  const walk = (node: JsonObject, parent: string, depth: number) => {
    for (const [name, value] of Object.entries(node)) {
      const path = parent + name;
      if (depth > 1 && hasCells(value)) walk(value, `${path}.`, depth - 1);
      else cells.push([path, value as DbCell]);
    }
  };
  if (isPlainObject(source)) walk(source, "", maxDepth);
  return Object.fromEntries(cells);
}

/** The document that these dotted fields stand for. */
export function unflattenDocument(values: JsonObject): JsonObject {
  const document = emptyObject();
  for (const [name, value] of Object.entries(values)) {
    const segments = name.split(".");
    if (segments.includes("")) throw new DbQueryError(`Unsupported field name: ${JSON.stringify(name)}`);
    const last = segments.pop()!;
    let node = document;
    for (const segment of segments) {
      if (!Object.hasOwn(node, segment)) node[segment] = emptyObject();
      const child = node[segment];
      if (!isPlainObject(child)) throw conflict(name);
      node = child;
    }
    const existing = node[last];
    if (isPlainObject(existing) && Object.keys(existing).length > 0) throw conflict(name);
    node[last] = value;
  }
  return document;
}

/** Without a prototype a field may have any name, "__proto__" and "constructor" too. */
const emptyObject = (): JsonObject => Object.create(null);

const conflict = (name: string) =>
  new DbQueryError(`Field ${JSON.stringify(name)} conflicts with another field in the same change.`);
