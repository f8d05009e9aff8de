import type { DbCell, DbColumn, DbRow, DbRowValues } from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";
import { documentField } from "./document-field.ts";
import { flattenDocument, hasCells, isPlainObject, type JsonObject } from "./elastic-documents.ts";
import { mongoValue } from "./mongodb-cells.ts";

export const MONGO_ID_FIELD = "_id";
export const MONGO_DEFAULT_ID_TYPE = "objectId";
const MONGO_DESCRIBE_DEPTH = 3;
const MONGO_OBJECT_ID_RE = /^[0-9a-f]{24}$/i;

/** An object that stands for a value which JSON lacks: {"$oid": "…"}. */
export function isEjsonWrapper(value: unknown): value is JsonObject {
  if (!isPlainObject(value)) return false;
  const names = Object.keys(value);
  return names.length > 0 && names.every((name) => name.startsWith("$"));
}

export function mongoRow(document: unknown): DbRow {
  if (!isPlainObject(document)) return {};
  const { [MONGO_ID_FIELD]: id, ...fields } = document;
  return { [MONGO_ID_FIELD]: mongoValue(id), ...flattenDocument(mongoValue(fields)) };
}

/** What a console statement finds may have no "_id". */
export function mongoLooseRow(document: JsonObject): DbRow {
  return MONGO_ID_FIELD in document ? mongoRow(document) : flattenDocument(mongoValue(document));
}

/** Whether a column whose documents have values of several types has this one: "string|null". */
export function typeIncludes(label: string, type: string): boolean {
  return label.split("|").includes(type);
}

/** The columns that a sample of documents has. */
export function mongoColumns(documents: readonly unknown[]): DbColumn[] {
  const idTypes = new Set<string>();
  const types = new Map<string, Set<string>>();
  const walk = (fields: JsonObject, parent: string, depth: number) => {
    for (const [name, value] of Object.entries(fields)) {
      const path = parent + name;
      const isDeep = hasCells(value) && !isEjsonWrapper(value);
      if (isDeep && depth > 1) walk(value, `${path}.`, depth - 1);
      else types.set(path, (types.get(path) ?? new Set()).add(mongoBsonType(value)));
    }
  };
  for (const document of documents.filter(isPlainObject)) {
    const { [MONGO_ID_FIELD]: id, ...fields } = document;
    if (MONGO_ID_FIELD in document) idTypes.add(mongoBsonType(id));
    walk(fields, "", MONGO_DESCRIBE_DEPTH);
  }
  const columns = [...types].map(([name, labels]) => documentField(name, [...labels].join("|")));
  return [
    {
      ...documentField(MONGO_ID_FIELD, [...idTypes].join("|") || MONGO_DEFAULT_ID_TYPE),
      nullable: false,
      primaryKey: true,
    },
    ...columns,
  ];
}

function mongoBsonType(value: unknown): string {
  if (value === null || value === undefined) return "null";
  if (Array.isArray(value)) return "array";
  if (typeof value !== "object") return typeof value;
  if ("$oid" in value) return "objectId";
  if ("$date" in value) return "date";
  if (["$numberDecimal", "$numberLong", "$numberInt", "$numberDouble"].some((name) => name in value)) return "number";
  return "$undefined" in value ? "null" : "object";
}

interface MappingNode {
  type?: string;
  properties?: Record<string, MappingNode>;
}

/** The columns as a tree, for the view that shows a search engine's mapping. */
export function mongoMapping(columns: readonly DbColumn[]): MappingNode {
  const root: MappingNode = {};
  for (const { name, type } of columns) {
    let node = root;
    for (const segment of name.split(".")) {
      // Without a prototype a field may have any name.
      node.properties ??= Object.create(null) as Record<string, MappingNode>;
      node.properties[segment] ??= { type: "object" };
      node = node.properties[segment];
    }
    node.type = type;
  }
  return root;
}

/** The number that a text stands for, with all its digits. */
export function mongoNumber(text: string): unknown {
  const number = text.trim() === "" ? Number.NaN : Number(text);
  if (!Number.isFinite(number)) return undefined;
  const isLong = /^\s*-?\d+\s*$/.test(text) && !Number.isSafeInteger(number) && Math.abs(number) < 2 ** 63;
  return isLong ? { $numberLong: text.trim() } : number;
}

const DATE_RE = /^\d{4}-\d\d-\d\d(?:([T ])\d\d:\d\d(?::\d\d(?:\.\d+)?)?(Z|[+-]\d\d:?\d\d)?)?$/i;

/** Dates are shown in UTC, so a time without a zone is one too. */
export function mongoDate(text: string): JsonObject | undefined {
  const [, time, zone] = DATE_RE.exec(text.trim()) ?? [null];
  if (time === null) return undefined;
  const date = new Date(text.trim().replace(" ", "T") + (time && !zone ? "Z" : ""));
  return Number.isNaN(date.getTime()) ? undefined : { $date: date.toISOString() };
}

export function mongoObjectId(text: string): JsonObject | undefined {
  return MONGO_OBJECT_ID_RE.test(text) ? { $oid: text.toLowerCase() } : undefined;
}

/** The stored form of an "_id" as it was shown. */
export function mongoIdEjson(value: DbCell, idType: string): unknown {
  if (typeof value !== "string") return value;
  const id = typeIncludes(idType, "objectId") ? mongoObjectId(value) : undefined;
  if (id || typeIncludes(idType, "string")) return id ?? value;
  return (
    (typeIncludes(idType, "number") ? mongoNumber(value) : undefined) ??
    (typeIncludes(idType, "date") ? mongoDate(value) : undefined) ??
    value
  );
}

/** A text that was typed into a column, in the column's type if it has only one. */
function mongoWriteValue(value: DbCell, columnType: string | undefined): unknown {
  if (typeof value !== "string" || value === "") return value;
  const types = columnType?.split("|").filter((type) => type !== "null") ?? [];
  if (types.length !== 1) return value;
  switch (types[0]) {
    case "date":
      return mongoDate(value) ?? value;
    case "objectId":
      return mongoObjectId(value) ?? value;
    case "number":
      return mongoNumber(value) ?? value;
    case "boolean":
      return /^\s*(?:true|false)\s*$/i.test(value) ? value.trim().toLowerCase() === "true" : value;
    default:
      return value;
  }
}

/** The fields of a change under their dotted names, each in its column's type. */
export function mongoWriteFields(values: DbRowValues, types: ReadonlyMap<string, string>): JsonObject {
  const fields = Object.entries(values).map(([name, value]) => {
    if (name.trim() === "") throw new DbQueryError("A field name can't be blank.");
    if (name === MONGO_ID_FIELD) {
      throw new DbQueryError(
        `"_id" is the document identity and can't be edited. Delete the document and insert a new one instead.`,
      );
    }
    return [name, mongoWriteValue(value, types.get(name))];
  });
  return Object.fromEntries(fields);
}
