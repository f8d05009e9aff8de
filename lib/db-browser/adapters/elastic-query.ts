/*
 * Turns an index mapping and the search text, filters and sort of a table view into the JSON
 * clauses of a search request. The mapping tree is first flattened to dotted paths, which a
 * context holds together with the names of the columns. The builders for filters and sort look up
 * each column in that context before its name enters a clause. The lookup gives two names: the
 * field itself, and the one under which its whole value is indexed.
 */
import type { DbCountQuery, DbRowFilter, DbSort, DbTableDescription } from "#shared/db-browser/types.ts";
import { splitInValues } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import { isPlainObject, type JsonObject } from "./elastic-documents.ts";
import { ES_ID_FIELD, ES_SCORE_FIELD } from "./elastic-http.ts";

const ES_DESCRIBE_DEPTH = 3;
/**
 * Lookups go deeper than the default walk, so the type of "a.b.c.d" is found though a walk of
 * depth 3 ends at "a.b.c".
 */
const ES_TARGET_DEPTH = 20;
const META_FIELDS = [ES_ID_FIELD, ES_SCORE_FIELD];

export interface MappingField {
  path: string;
  type: string;
  /** Its sub-field that holds the whole value, unsplit. */
  keywordField?: string;
}

export interface EsQueryContext {
  /** The mapping's fields by their path. */
  targets: ReadonlyMap<string, MappingField>;
  columns: ReadonlySet<string>;
}

export function mappingFields(mapping: unknown, maxDepth = ES_DESCRIBE_DEPTH): MappingField[] {
  const fields: MappingField[] = [];
  const walk = (properties: unknown, parent: string, depth: number) => {
    for (const [name, definition] of Object.entries(isPlainObject(properties) ? properties : {})) {
      const node = isPlainObject(definition) ? definition : {};
      const type = typeof node["type"] === "string" ? node["type"] : undefined;
      const hasChildren = isPlainObject(node["properties"]);
      const path = parent + name;
      // An object without a type is listed only where the walk ends, otherwise its children stand
      // for it. One that has a type, such as "nested", is listed besides its children.
      if (!hasChildren || type !== undefined || depth <= 1) {
        const keywordField = keywordSubfield(node);
        fields.push({ path, type: type ?? "object", ...(keywordField !== undefined && { keywordField }) });
      }
      if (hasChildren && depth > 1) walk(node["properties"], `${path}.`, depth - 1);
    }
  };
  if (isPlainObject(mapping)) {
    const { mappings, properties } = mapping;
    // Takes the properties under "mappings" or at the top. Anything else gives an empty list, not
    // an error.
    walk(isPlainObject(mappings) ? mappings["properties"] : properties, "", maxDepth);
  }
  return fields;
}

function keywordSubfield({ fields }: JsonObject): string | undefined {
  const subfields = Object.entries(isPlainObject(fields) ? fields : {});
  // Gives the bare name of the first match, e.g. "raw"; exactTarget puts the path before it.
  return subfields.find(([, field]) => isPlainObject(field) && field["type"] === "keyword")?.[0];
}

export function mappingTargets(mapping: unknown): Map<string, MappingField> {
  return new Map(mappingFields(mapping, ES_TARGET_DEPTH).map((field) => [field.path, field]));
}

/** Where the field's whole value is compared and sorted. */
function exactTarget({ path, keywordField }: MappingField): string {
  return keywordField === undefined ? path : `${path}.${keywordField}`;
}

export function queryContext({ mapping, columns }: DbTableDescription): EsQueryContext {
  return {
    targets: mappingTargets(mapping),
    columns: new Set(columns.map(({ name }) => name)),
  };
}

/** The documents that hold the search text and pass every filter. */
export function esQueryClause({ search, filters }: DbCountQuery, context: EsQueryContext): JsonObject {
  const text = search?.trim();
  const must: JsonObject[] = text ? [{ query_string: { query: text, default_operator: "AND" } }] : [];
  for (const filter of filters) must.push(...filterCondition(filter, context));
  // Without text and filters there is nothing to demand, so all documents match.
  return must.length === 0 ? { match_all: {} } : { bool: { must } };
}

export function esSortClause(sort: DbSort | null, context: EsQueryContext): JsonObject[] | undefined {
  return sort ? [{ [resolveTarget(sort.column, context).exact]: sort.direction }] : undefined;
}

/** None for an operator that lacks its value. */
function filterCondition({ column, op, value }: DbRowFilter, context: EsQueryContext): JsonObject[] {
  // Comes before the check for a missing value, so an unknown column throws even when its filter
  // would be dropped.
  const { field, exact } = resolveTarget(column, context);
  if (op === "isNull") return [{ bool: { must_not: { exists: { field } } } }];
  if (op === "notNull") return [{ exists: { field } }];
  // An empty string passes and still makes a condition.
  if (value === undefined) return [];
  switch (op) {
    case "equals":
      return [{ term: { [exact]: value } }];
    case "contains":
      // Searches the split words, so "Lee" finds "Ann Lee"; the exact field would need the whole
      // value.
      return [{ match: { [field]: value } }];
    case "startsWith":
      return [{ prefix: { [exact]: value } }];
    case "gt":
    case "lt":
    case "gte":
    case "lte":
      return [{ range: { [field]: { [op]: value } } }];
    case "in":
      return [{ terms: { [exact]: splitInValues(value) } }];
    default:
      // With a new operator in the type, "satisfies never" stops compiling until it has a case.
      throw new DbQueryError(`Unsupported filter: ${op satisfies never}`);
  }
}

function resolveTarget(name: string, { targets, columns }: EsQueryContext): { field: string; exact: string } {
  const target = targets.get(name);
  if (target && !META_FIELDS.includes(name)) return { field: name, exact: exactTarget(target) };
  // Metadata fields have no sub-field, and a column the mapping lacks is taken as it stands.
  if (META_FIELDS.includes(name) || columns.has(name)) return { field: name, exact: name };
  throw new DbQueryError(`Unknown field: ${JSON.stringify(name)}`);
}
