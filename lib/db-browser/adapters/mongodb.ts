/*
 * Builds the MongoDB side of the database browser: each operation becomes a shell script for the
 * server at the given address, and a matching parser turns the printed output into the browser's
 * own types. The scripts written here leave their answer in `__tarn_result`, and their parsers
 * take it back through `parseMongoResult`; edits and console text go to their own modules. A
 * collection has no declared columns, so `describe` samples documents and `parseDescribe` infers
 * the columns from them. That description then comes back into `rows`, `count` and `mutate`, so a
 * table has to be described before it is read or edited.
 */
import type { DbCatalogEntry, DbIndex, DbTableDescription, DbTableRef } from "#shared/db-browser/types.ts";
import { finiteOrNull, isPlainObject, type JsonObject } from "./elastic-documents.ts";
import { mongoValue } from "./mongodb-cells.ts";
import { mongoConsoleOp, parseMongoConsole } from "./mongodb-console.ts";
import { MONGO_ID_FIELD, mongoColumns, mongoMapping, mongoRow } from "./mongodb-documents.ts";
import { mongoMutateOp, parseMongoMutate } from "./mongodb-mutate.ts";
import { mongoFilter, mongoQueryContext, mongoSort } from "./mongodb-query.ts";
import { mongoCollectionExpr, mongoEjson, mongoJsJson, mongoScriptOp, parseMongoResult } from "./mongodb-shell.ts";
import type { DbAdapter } from "./types.ts";

const MONGO_SAMPLE_SIZE = 50;
/** The most documents that the total of a page counts. */
const MONGO_TOTAL_CAP = 100_000;

/** MongoDB, through its shell: a collection is a table, a document a row. */
export function createMongoAdapter(url: string): DbAdapter {
  return {
    kind: "mongodb",
    catalog: () => mongoScriptOp(url, [CATALOG_BODY]),
    parseCatalog,
    describe: ({ name }) => mongoScriptOp(url, [describeBody(name)]),
    parseDescribe,
    rows({ name }, query, description) {
      const context = mongoQueryContext(description);
      // Pages start at 0: page 2 of 50 skips 100 documents and asks for up to 51. The one beyond
      // the page shows that more follow, and `parseRows` hands it on uncut.
      const from = query.page * query.pageSize;
      return mongoScriptOp(url, [
        `var __tarn_coll = ${mongoCollectionExpr(name)};`,
        `var __tarn_filter = ${mongoEjson(mongoFilter(query, context))};`,
        `var __tarn_docs = __tarn_coll.find(__tarn_filter).sort(${mongoJsJson(mongoSort(query.sort, description))}).skip(${from}).limit(${query.pageSize + 1}).toArray();`,
        `var __tarn_total = __tarn_coll.countDocuments(__tarn_filter, { limit: ${MONGO_TOTAL_CAP} });`,
        "__tarn_result = { docs: __tarn_docs, total: __tarn_total };",
      ]);
    },
    parseRows(stdout) {
      const { docs, total } = fieldsOf(parseMongoResult(stdout));
      const count = finiteOrNull(mongoValue(total));
      // Without a finite total the field is left out, not set to null. Because of the cap, a total
      // of 100000 means at least that many.
      return { rows: listOf(docs).map(mongoRow), ...(count !== null && { total: count }) };
    },
    // Unlike the total in `rows`, this count has no cap, so it goes through every match and can
    // take long on a large collection.
    count: ({ name }, query, description) =>
      mongoScriptOp(url, [
        `__tarn_result = ${mongoCollectionExpr(name)}.countDocuments(${mongoEjson(mongoFilter(query, mongoQueryContext(description)))});`,
      ]),
    parseCount: (stdout) => finiteOrNull(mongoValue(parseMongoResult(stdout))) ?? 0,
    mutate: ({ name }, ops, description) =>
      mongoMutateOp({
        url,
        collection: name,
        ops,
        description,
      }),
    parseMutate: parseMongoMutate,
    console: (text, mode) => mongoConsoleOp(url, text, mode),
    parseConsole: parseMongoConsole,
  };
}

/**
 * An entry without a type passes as a collection, and types other than collection and view are
 * skipped. Views keep a null count, as does a collection whose estimate fails, so one failure does
 * not lose the whole list.
 */
const CATALOG_BODY = `var __tarn_infos = __tarn_db.getCollectionInfos();
__tarn_result = [];
for (var __tarn_info of __tarn_infos) {
  var __tarn_type = __tarn_info.type || "collection";
  if (!__tarn_info.name || __tarn_info.name.indexOf("system.") === 0) continue;
  if (__tarn_type !== "collection" && __tarn_type !== "view") continue;
  var __tarn_count = null;
  if (__tarn_type === "collection") {
    try { __tarn_count = __tarn_db.getCollection(__tarn_info.name).estimatedDocumentCount(); } catch (__tarn_err) {}
  }
  __tarn_result.push({ name: __tarn_info.name, type: __tarn_type, count: __tarn_count });
}`;

function parseCatalog(stdout: string): DbCatalogEntry[] {
  const entries = listOf(parseMongoResult(stdout)).flatMap((entry): DbCatalogEntry[] => {
    const { name, type, count } = fieldsOf(entry);
    if (typeof name !== "string") return [];
    return [
      {
        schema: null,
        name,
        kind: type === "view" ? "view" : "collection",
        estimatedRows: finiteOrNull(mongoValue(count)),
      },
    ];
  });
  // Compares by character code, not by language: "Zoo" comes before "apple".
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1));
}

/** The newest documents, cut so that the sample stays small whatever they hold. */
function describeBody(name: string): string {
  // Each lookup may fail on its own and the sample still comes back. A failed info lookup leaves
  // null, which `parseDescribe` tells apart from the empty list of a collection that is not there.
  // The text of `shrink` is pasted in as a function expression, whose own name keeps its recursion
  // working.
  return `var __tarn_coll = ${mongoCollectionExpr(name)};
var __tarn_infos = null;
try { __tarn_infos = __tarn_db.getCollectionInfos({ name: ${mongoJsJson(name)} }); } catch (__tarn_err) {}
var __tarn_indexes = [];
try { __tarn_indexes = __tarn_coll.getIndexes(); } catch (__tarn_err) {}
var __tarn_shrink = ${shrink};
var __tarn_sample = [];
for (var __tarn_doc of __tarn_coll.find({}).sort({ _id: -1 }).limit(${MONGO_SAMPLE_SIZE}).toArray()) {
  __tarn_sample.push(__tarn_shrink(__tarn_doc, 4));
}
__tarn_result = { info: __tarn_infos, docs: __tarn_sample, indexes: __tarn_indexes };`;
}

/** Runs in the engine's shell, from its text: so it uses nothing from outside itself. */
function shrink(value: unknown, depth: number): unknown {
  if (typeof value === "string") return value.slice(0, 120);
  // Items past the fifth are dropped, and each level of array uses up depth just as a document
  // does.
  if (Array.isArray(value)) return value.slice(0, 5).map((item) => shrink(item, depth - 1));
  // Ids, dates and the like are objects too.
  const isDocument = Object.prototype.toString.call(value) === "[object Object]" && !("_bsontype" in (value as object));
  // Null also leaves here: its tag is "[object Null]", so the `in` test, which would throw on it,
  // is not reached.
  if (!isDocument) return value;
  // At depth 0 a document becomes {} but stays a document. From 4, {a:{b:{c:{d:{e:1}}}}} is cut to
  // {a:{b:{c:{d:{}}}}}.
  const fields = depth > 0 ? Object.entries(value as object) : [];
  return Object.fromEntries(fields.map(([name, field]) => [name, shrink(field, depth - 1)]));
}

function parseDescribe(stdout: string, { name }: DbTableRef): DbTableDescription {
  const { info, docs, indexes } = fieldsOf(parseMongoResult(stdout));
  const table = { schema: null, name };
  // Only an empty list means that no such collection exists. The description then has no identity,
  // and `mutatePlan` refuses edits without one.
  if (Array.isArray(info) && info.length === 0) {
    return {
      table,
      kind: "collection",
      columns: [],
      primaryKey: [],
      indexes: [],
    };
  }
  // When the info lookup failed, this falls through to an empty object and the name is treated as
  // a collection.
  const isView = fieldsOf(listOf(info)[0])["type"] === "view";
  const documents = listOf(docs);
  const columns = mongoColumns(documents);
  return {
    table,
    kind: isView ? "view" : "collection",
    columns,
    primaryKey: [MONGO_ID_FIELD],
    indexes: listOf(indexes).filter(isPlainObject).map(describeIndex),
    // A view's documents are computed: an edit has nothing to reach.
    identity: isView ? { kind: "none", columns: [] } : { kind: "document-id", columns: [MONGO_ID_FIELD] },
    mapping: mongoMapping(columns),
    inferredFromSample: documents.length,
  };
}

function describeIndex({ name, key, unique }: JsonObject): DbIndex {
  return {
    name: typeof name === "string" ? name : "",
    definition: JSON.stringify(mongoValue(key ?? {})),
    unique: unique === true,
  };
}

/**
 * A value of the wrong shape becomes empty here and in `listOf`, so the parsers can destructure
 * and map without checks.
 */
function fieldsOf(value: unknown): JsonObject {
  return isPlainObject(value) ? value : {};
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
