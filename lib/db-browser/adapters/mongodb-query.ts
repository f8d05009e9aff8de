import type { DbCountQuery, DbRowFilter, DbSort, DbTableDescription } from "#shared/db-browser/types.ts";
import { splitInValues } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import type { JsonObject } from "./elastic-documents.ts";
import {
  MONGO_DEFAULT_ID_TYPE,
  MONGO_ID_FIELD,
  mongoDate,
  mongoNumber,
  mongoObjectId,
  typeIncludes,
} from "./mongodb-documents.ts";

const MONGO_SEARCH_FIELD_CAP = 20;
const MONGO_MATCH_NOTHING: JsonObject = { [MONGO_ID_FIELD]: { $exists: false } };

/** The types of the described columns by their names. */
export type MongoQueryContext = ReadonlyMap<string, string>;

export function mongoQueryContext({ columns }: Pick<DbTableDescription, "columns">): MongoQueryContext {
  return new Map(columns.map(({ name, type }) => [name, type]));
}

/** The documents that hold the search text and pass every filter, as Extended JSON. */
export function mongoFilter({ search, filters }: DbCountQuery, context: MongoQueryContext): JsonObject {
  const text = search?.trim();
  const conditions = text ? [searchCondition(text, context)] : [];
  for (const filter of filters) conditions.push(...filterCondition(filter, context));
  return conditions.length > 1 ? { $and: conditions } : (conditions[0] ?? {});
}

/**
 * Documents with one value are in the order of their ids, or one could stand on two pages, and another on none. An index
 * of the field has an order of its own for them, and would be of no use with the ids.
 */
export function mongoSort(sort: DbSort | null, { columns, indexes }: DbTableDescription): Record<string, 1 | -1> {
  if (!sort) return { [MONGO_ID_FIELD]: 1 };
  const { column } = sort;
  resolveField(column, mongoQueryContext({ columns }));
  const direction = sort.direction === "desc" ? -1 : 1;
  const isIndexed = indexes.some(({ definition }) => definition.startsWith(`{${JSON.stringify(column)}:`));
  return isIndexed ? { [column]: direction } : { [column]: direction, [MONGO_ID_FIELD]: direction };
}

function searchCondition(text: string, context: MongoQueryContext): JsonObject {
  const fields = [...context].filter(([, type]) => typeIncludes(type, "string") || typeIncludes(type, "array"));
  if (fields.length === 0) return MONGO_MATCH_NOTHING;
  return { $or: fields.slice(0, MONGO_SEARCH_FIELD_CAP).map(([name]) => ({ [name]: matching(escapeRegex(text)) })) };
}

/** None for an operator that lacks its value. */
function filterCondition({ column, op, value }: DbRowFilter, context: MongoQueryContext): JsonObject[] {
  const type = resolveField(column, context);
  if (op === "isNull") return [{ [column]: { $eq: null } }];
  if (op === "notNull") return [{ [column]: { $ne: null } }];
  if (value === undefined) return [];
  switch (op) {
    case "equals":
      return [{ [column]: oneOf(equalityValues(value, type, column)) }];
    case "contains":
      return [{ [column]: matching(escapeRegex(value)) }];
    case "startsWith":
      return [{ [column]: matching(`^${escapeRegex(value)}`) }];
    case "gt":
    case "lt":
    case "gte":
    case "lte":
      return [{ [column]: { [`$${op}`]: comparisonValue(value, type) } }];
    case "in": {
      const items = splitInValues(value).flatMap((item) => equalityValues(item, type, column));
      return [items.length === 0 ? MONGO_MATCH_NOTHING : { [column]: { $in: items } }];
    }
    default:
      throw new DbQueryError(`Unsupported filter: ${op satisfies never}`);
  }
}

const oneOf = (values: unknown[]) => (values.length === 1 ? { $eq: values[0] } : { $in: values });
const matching = (pattern: string) => ({ $regex: pattern, $options: "i" });
const escapeRegex = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

/** The type of a field, or nothing for one that lies deeper than the columns. */
function resolveField(name: string, context: MongoQueryContext): string | undefined {
  const type = context.get(name);
  if (type !== undefined) return type;
  if (name === MONGO_ID_FIELD) return MONGO_DEFAULT_ID_TYPE;
  if ([...context.keys()].some((column) => name.startsWith(`${column}.`))) return undefined;
  throw new DbQueryError(`Unknown field: ${JSON.stringify(name)}`);
}

/** What a text stands for in a field of this type. */
function equalityValues(text: string, type: string | undefined, field: string): unknown[] {
  const mayBe = (one: string) => type === undefined || typeIncludes(type, one);
  const id = (type === undefined ? field === MONGO_ID_FIELD : mayBe("objectId")) ? mongoObjectId(text) : undefined;
  if (id) return [id];
  if (mayBe("boolean") && (text === "true" || text === "false")) return [text === "true"];
  const number = mayBe("number") ? mongoNumber(text) : undefined;
  // 19.99 as a decimal is another number than the nearest that the engine has otherwise.
  if (typeof number === "number" && !Number.isInteger(number)) return [number, { $numberDecimal: text.trim() }];
  if (number !== undefined) return [number];
  return [(type !== undefined && mayBe("date") ? mongoDate(text) : undefined) ?? text];
}

function comparisonValue(text: string, type: string | undefined): unknown {
  const date = mongoDate(text);
  if (date && type !== undefined && typeIncludes(type, "date")) return date;
  return mongoNumber(text) ?? date ?? text;
}
