/*
 * Builds the HTTP operations that list, describe, read, count and change documents, and turns what
 * they print into catalog entries, descriptions, rows and totals. A builder only returns an
 * operation; the parser paired with it takes the stdout, so both must agree on the order of the
 * requests. Catalog and description send two requests and read the answers by position: the first
 * is required, the second only adds aliases or settings. Rows and count build their filter from
 * the same query and table description, which keeps the total in step with the page.
 */
import type { DbCatalogEntry, DbColumn, DbTableDescription, DbTableRef } from "#shared/db-browser/types.ts";
import { documentField } from "./document-field.ts";
import { elasticConsoleOp, parseElasticConsole } from "./elastic-console.ts";
import { finiteOrNull, isPlainObject, type JsonObject } from "./elastic-documents.ts";
import {
  type ElasticKind,
  ES_ID_FIELD,
  ES_SCORE_FIELD,
  type EsBlock,
  esCount,
  esDocumentRow,
  esHitsTotal,
  esIndexPath,
  esOk,
  esReadOp,
  parseEsBlocks,
  requireEsBlock,
} from "./elastic-http.ts";
import { elasticMutateOp, parseElasticMutate } from "./elastic-mutate.ts";
import { esQueryClause, esSortClause, mappingFields, queryContext } from "./elastic-query.ts";
import type { DbAdapter, ParsedRows } from "./types.ts";

/**
 * The h list must keep index, health and docs.count, which parseCatalog reads by those names. The
 * engine sorts by index, and the parser keeps that order.
 */
const CATALOG_PATH = "/_cat/indices?format=json&h=index,health,docs.count,pri,rep,store.size&s=index";
const SETTINGS_KEYS = ["number_of_shards", "number_of_replicas", "refresh_interval", "creation_date", "uuid"];

/**
 * These go before the mapped fields in each description. The id is the primary key here, as in the
 * primaryKey and identity that parseDescribe gives.
 */
const META_COLUMNS: readonly DbColumn[] = [
  {
    name: ES_ID_FIELD,
    type: "keyword",
    nullable: false,
    default: null,
    primaryKey: true,
    references: null,
  },
  documentField(ES_SCORE_FIELD, "float"),
];

/** Elasticsearch and OpenSearch, through their common HTTP interface: an index is a table, a document a row. */
export function createElasticAdapter(url: string, kind: ElasticKind): DbAdapter {
  // For the operations that send a single request, so their answer is block 0.
  const firstBody = (stdout: string) => requireEsBlock(kind, parseEsBlocks(stdout), 0).body;
  return {
    kind,
    catalog: () =>
      esReadOp(url, [
        { method: "GET", path: CATALOG_PATH },
        { method: "GET", path: "/_alias" },
      ]),
    parseCatalog: (stdout) => parseCatalog(kind, parseEsBlocks(stdout)),
    describe: ({ name }) =>
      esReadOp(url, [
        { method: "GET", path: `/${esIndexPath(name)}/_mapping` },
        { method: "GET", path: `/${esIndexPath(name)}/_settings` },
      ]),
    parseDescribe: (stdout, table) => parseDescribe(kind, parseEsBlocks(stdout), table),
    rows({ name }, query, description) {
      const context = queryContext(description);
      // Pages count from zero: page 2 with 50 rows a page asks for 51 rows from 100 on. The extra
      // row shows that another page follows; parseRows does not cut it off, so a caller can get 51
      // rows.
      const body = {
        from: query.page * query.pageSize,
        size: query.pageSize + 1,
        // Else the engine stops counting at 10,000.
        track_total_hits: true,
        query: esQueryClause(query, context),
        sort: esSortClause(query.sort, context),
      };
      return esReadOp(url, [{ method: "POST", path: `/${esIndexPath(name)}/_search`, body: JSON.stringify(body) }]);
    },
    parseRows: (stdout) => parseRows(firstBody(stdout)),
    // The count endpoint takes the filter without paging or sort, so only the query clause is
    // sent.
    count({ name }, query, description) {
      const body = JSON.stringify({ query: esQueryClause(query, queryContext(description)) });
      return esReadOp(url, [{ method: "POST", path: `/${esIndexPath(name)}/_count`, body }]);
    },
    parseCount: (stdout) => esCount(firstBody(stdout)),
    mutate: ({ name }, ops, description) =>
      elasticMutateOp({
        url,
        index: name,
        ops,
        description,
      }),
    parseMutate: parseElasticMutate,
    console: (text, mode) => elasticConsoleOp(url, text, mode),
    parseConsole: (stdout, text, mode) => parseElasticConsole(kind, stdout, text, mode),
  };
}

function parseRows(body: unknown): ParsedRows {
  const hits = isPlainObject(body) && isPlainObject(body["hits"]) ? body["hits"] : {};
  const total = esHitsTotal(hits);
  // The total is left out, not set to undefined, when the answer has none. An answer without hits
  // gives an empty list of rows.
  return { rows: objectsOf(hits["hits"]).map(esDocumentRow), ...(total !== undefined && { total }) };
}

function parseCatalog(kind: ElasticKind, blocks: readonly EsBlock[]): DbCatalogEntry[] {
  // A row without a usable name, or with a system name, becomes an empty list and so drops out. A
  // health other than the three colours leaves the field out.
  const indices = objectsOf(requireEsBlock(kind, blocks, 0).body).flatMap((row): DbCatalogEntry[] => {
    const { index: name, health } = row;
    if (typeof name !== "string" || name === "" || isSystemName(name)) return [];
    return [
      {
        schema: null,
        name,
        kind: "index",
        estimatedRows: finiteOrNull(row["docs.count"]),
        ...((health === "green" || health === "yellow" || health === "red") && { health }),
      },
    ];
  });
  return [...indices, ...catalogAliases(blocks[1])];
}

/** An alias of several indices stands for the first of them. */
function catalogAliases(block: EsBlock | undefined): DbCatalogEntry[] {
  const aliases = new Map<string, string>();
  // A failed or absent alias answer counts as an empty one, so the catalog still lists its
  // indices.
  for (const [index, value] of Object.entries(esOk(block) && isPlainObject(block.body) ? block.body : {})) {
    if (isSystemName(index) || !isPlainObject(value) || !isPlainObject(value["aliases"])) continue;
    for (const alias of Object.keys(value["aliases"])) {
      // The first index wins: if logs-1 and logs-2 both carry the alias logs, the entry says
      // logs-1.
      if (!isSystemName(alias) && !aliases.has(alias)) aliases.set(alias, index);
    }
  }
  // Map keys are unique, so the comparison needs no case for equal names.
  return [...aliases]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, aliasOf]) => ({
      schema: null,
      name,
      kind: "alias",
      estimatedRows: null,
      aliasOf,
    }));
}

/**
 * Applies to indices and aliases alike; an alias that only system indices carry is dropped with
 * them.
 */
const isSystemName = (name: string) => name.startsWith(".");

function parseDescribe(kind: ElasticKind, blocks: readonly EsBlock[], { name }: DbTableRef): DbTableDescription {
  const { body } = requireEsBlock(kind, blocks, 0);
  const mapping = memberFor(body, name);
  const settings = indexSettings(blocks[1], name);
  return {
    table: { schema: null, name },
    // An alias is answered under the names of its indices.
    kind: isPlainObject(body) && isPlainObject(body[name]) ? "index" : "alias",
    columns: [...META_COLUMNS, ...mappingFields(mapping).map(({ path, type }) => documentField(path, type))],
    primaryKey: [ES_ID_FIELD],
    indexes: [],
    identity: { kind: "document-id", columns: [ES_ID_FIELD] },
    mapping,
    ...(Object.keys(settings).length > 0 && { settings }),
  };
}

/**
 * Settings are optional: a failed second answer gives an empty object, which parseDescribe then
 * leaves out.
 */
function indexSettings(block: EsBlock | undefined, name: string): JsonObject {
  const { settings } = memberFor(esOk(block) ? block.body : null, name);
  const index = isPlainObject(settings) && isPlainObject(settings["index"]) ? settings["index"] : {};
  return Object.fromEntries(SETTINGS_KEYS.filter((key) => key in index).map((key) => [key, index[key]]));
}

/**
 * Falls back to the first object in the answer, for an alias whose name is not a key there. An
 * alias of several indices is thus described by one of them.
 */
function memberFor(body: unknown, name: string): JsonObject {
  if (!isPlainObject(body)) return {};
  return isPlainObject(body[name]) ? body[name] : (Object.values(body).find(isPlainObject) ?? {});
}

function objectsOf(list: unknown): JsonObject[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}
