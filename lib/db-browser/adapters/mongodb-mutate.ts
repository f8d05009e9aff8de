/*
 * Turns row edits on a collection into one mongosh program and turns that program's answer back
 * into a result. The readable preview and the program are both built from the same compiled
 * operations, so an edit is validated the same way for each. Position is what ties the parts
 * together: the compiled operations, the values as shown and the outcomes share one index with the
 * caller's list. The program stops at its first failure, so there can be fewer outcomes than
 * edits.
 */
import type { DbCell, DbRowOp, DbRowValues, DbTableDescription } from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";
import { CHANGED_MEANWHILE, documentChanges, POINT_IN_NAME } from "./document-changes.ts";
import { isPlainObject, type JsonObject, unflattenDocument } from "./elastic-documents.ts";
import { mongoValue } from "./mongodb-cells.ts";
import {
  MONGO_DEFAULT_ID_TYPE,
  MONGO_ID_FIELD,
  mongoIdEjson,
  mongoRow,
  mongoWriteFields,
} from "./mongodb-documents.ts";
import { keepStored } from "./mongodb-keep-stored.ts";
import { type MongoQueryContext, mongoQueryContext } from "./mongodb-query.ts";
import {
  mongoCollectionExpr,
  mongoCollectionName,
  mongoEjson,
  mongoJsJson,
  mongoScriptOp,
  parseMongoResult,
} from "./mongodb-shell.ts";
import { identityTerms, type MutatePlan, mutatePlan, sameIdentityValue } from "./mutate-plan.ts";
import type { DbOp, ParsedMutateResult } from "./types.ts";

/**
 * The order of "ops" carries meaning: edits run in it, and a failure is reported by its position
 * in it. The description supplies both the column types and the plan that identifies a document.
 */
interface Edits {
  collection: string;
  ops: readonly DbRowOp[];
  description: DbTableDescription;
}

/**
 * The "op" here can differ from the one asked for, since a replace that knows its earlier values
 * is compiled to an update. "id", "doc" and "unset" enter the program as Extended JSON, while
 * "shown" and "before" go in separately as plain JSON.
 */
interface CompiledOp {
  op: DbRowOp["op"];
  /** What finds the document by its "_id". */
  id?: unknown;
  /** The fields to set, or the whole document, each value in its column's type. */
  doc?: JsonObject;
  /** Fields to take away. */
  unset?: JsonObject;
  /** The same as the person saw or typed it. */
  shown?: JsonObject;
  /** What the person saw before. */
  before?: JsonObject;
}

/** One edit after the other, up to the first that fails. */
export function mongoMutateOp({ url, ...edits }: Edits & { url: string }): DbOp {
  // Compiling comes first, so an edit that is refused throws before there is a program, and the
  // edits ahead of it in the batch don't run either.
  const compiled = compileOps(edits);
  return mongoScriptOp(url, [
    `var __tarn_coll = ${mongoCollectionExpr(edits.collection)};`,
    `var __tarn_ops = ${mongoEjson(compiled.map(({ shown, before, ...op }) => op))};`,
    `var __tarn_shown = ${mongoJsJson(compiled.map(({ shown, before = {} }) => ({ shown, before })))};`,
    `var __tarn_keep = (${keepStored})(EJSON, ${mongoValue}, ${mongoJsJson({ CHANGED_MEANWHILE, POINT_IN_NAME })});`,
    MUTATE_BODY,
  ]);
}

/** What each edit runs, to be read before. */
export function mongoChanges(edits: Edits): string[] {
  const collection = `db.getCollection(${JSON.stringify(mongoCollectionName(edits.collection))})`;
  // The text shows the compiled fields. The program passes them through "__tarn_keep" with the
  // stored document before it writes, so the preview can't show the outcome of that step.
  return compileOps(edits).map(({ op, id, doc, unset }) => {
    // Both texts are made for each kind of edit, needed or not: an insert has no id, which gives
    // an unused "{}", and a delete has no document, which gives an unused empty text.
    const [filter, document] = [shellText({ [MONGO_ID_FIELD]: id }), shellText(doc)];
    switch (op) {
      case "insert":
        return `${collection}.insertOne(${document})`;
      case "delete":
        return `${collection}.deleteOne(${filter})`;
      case "update":
        return `${collection}.updateOne(${filter}, ${shellText(updateOf(doc, unset))})`;
      // A replace gets here only without earlier values; with them it was compiled to an update.
      default:
        return `${collection}.replaceOne(${filter}, ${document})`;
    }
  });
}

/** Runs in the engine's shell too. The server refuses an operator without fields. */
function updateOf(doc: JsonObject = {}, unset: JsonObject = {}): JsonObject {
  // The source of this function is pasted into MUTATE_BODY, so it may use nothing from outside its
  // own body. With no fields to set and { a: "" } to unset it gives { $unset: { a: "" } }; with
  // neither it gives {}, which the program counts as matched without writing.
  const operators = Object.entries({ $set: doc, $unset: unset });
  return Object.fromEntries(operators.filter(([, fields]) => Object.keys(fields).length > 0));
}

/** Extended JSON as people write it in the shell. */
function shellText(value: unknown): string {
  const json = JSON.stringify(value) ?? "";
  // {"$oid":"ab"} becomes ObjectId("ab"); the captured text keeps its quotes. Wrappers that aren't
  // listed, such as "$numberDecimal", stay as they are. The same characters inside a string value
  // have escaped quotes in JSON and don't match.
  return json.replace(/\{"\$(oid|date|numberLong)":("[^"]*")\}/g, (_wrapper, type: string, text: string) => {
    return `${type === "oid" ? "ObjectId" : type === "date" ? "ISODate" : "NumberLong"}(${text})`;
  });
}

function compileOps({ ops, description }: Edits): CompiledOp[] {
  const plan = mutatePlan(description);
  const types = mongoQueryContext(description);
  return ops.map((op) => compileOp(op, plan, types));
}

function compileOp(op: DbRowOp, plan: MutatePlan, types: MongoQueryContext): CompiledOp {
  const idType = types.get(MONGO_ID_FIELD) ?? MONGO_DEFAULT_ID_TYPE;
  if (op.op === "insert") return { op: op.op, doc: insertedDocument(op.values, types, idType) };
  // A document is found by one value, so just the first identity term counts, and the plan has to
  // yield at least one.
  const key = identityTerms(plan, op.key)[0]!.value;
  const id = idFilter(key, idType);
  if (op.op === "delete") return { op: op.op, id };
  if (op.op === "update") {
    // An empty patch would otherwise compile to an update with nothing to set, which the program
    // could report as done.
    if (Object.keys(op.patch).length === 0) throw new DbQueryError("An update needs at least one changed field.");
    return {
      op: op.op,
      id,
      doc: mongoWriteFields(op.patch, types),
      shown: op.patch,
      ...(op.before && { before: op.before }),
    };
  }
  // The values may repeat the id if it equals the key. It is then left out, because the filter
  // already carries it.
  const { [MONGO_ID_FIELD]: repeated, ...values } = op.values;
  if (repeated !== undefined && !sameIdentityValue(repeated, key)) {
    throw new DbQueryError(
      "The document identity can't be edited in place. Delete the document and insert a new one instead.",
    );
  }
  // With the earlier values known, only the differences are written, so a stored field that was
  // never shown survives. If "name" went from "Ann" to "Di" and the rest is equal, "name" alone is
  // set.
  if (op.before) {
    const { [MONGO_ID_FIELD]: _id, ...before } = op.before;
    const { set, unset } = documentChanges(before, values);
    // "$unset" looks at the names and ignores the values, so an empty text will do.
    return {
      op: "update",
      id,
      doc: mongoWriteFields(set, types),
      unset: Object.fromEntries(unset.map((name) => [name, ""])),
      shown: set,
      before,
    };
  }
  // A replacement is stored as it stands, so "to.city" has to become { to: { city } } first,
  // whereas "$set" takes the dotted path itself. "shown" is nested likewise to keep the shape of
  // "doc".
  return {
    op: op.op,
    id,
    doc: unflattenDocument(mongoWriteFields(values, types)),
    shown: unflattenDocument(values),
  };
}

function insertedDocument(values: DbRowValues, types: MongoQueryContext, idType: string): JsonObject {
  const { [MONGO_ID_FIELD]: id = null, ...fields } = values;
  const document = unflattenDocument(mongoWriteFields(fields, types));
  // Without one the server makes it.
  return id === null || id === "" ? document : { [MONGO_ID_FIELD]: mongoIdEjson(id, idType), ...document };
}

/** An id of bytes, such as a UUID, is shown without its kind. */
function idFilter(id: DbCell, idType: string): unknown {
  // Only the exact type "object" gets the byte treatment; a text id in a column of mixed types is
  // converted by mongoIdEjson.
  if (typeof id !== "string" || idType !== "object") return mongoIdEjson(id, idType);
  // The kind of the bytes is part of the stored value, so the same base64 is tried with each of
  // three subtypes.
  return { $in: ["00", "03", "04"].map((subType) => ({ $binary: { base64: id, subType } })) };
}

// Without "promoteValues" the shell would forget which kind of number each was.
const MUTATE_BODY = `var __tarn_update_of = ${updateOf};
var __tarn_gone = "That document no longer exists.";
__tarn_result = [];
for (var __tarn_at = 0; __tarn_at < __tarn_ops.length; __tarn_at++) {
  try {
    var __tarn_op = __tarn_ops[__tarn_at];
    var __tarn_id = { _id: __tarn_op.id };
    if (__tarn_op.op === "insert") {
      __tarn_id = { _id: __tarn_coll.insertOne(__tarn_op.doc).insertedId };
    } else if (__tarn_op.op === "delete") {
      if (__tarn_coll.deleteOne(__tarn_id).deletedCount !== 1) throw new Error(__tarn_gone);
      __tarn_result.push({ ok: true });
      continue;
    } else {
      var __tarn_old = __tarn_coll.findOne(__tarn_id, {}, { promoteValues: false });
      if (!__tarn_old) throw new Error(__tarn_gone);
      var __tarn_doc = __tarn_keep(__tarn_op, __tarn_shown[__tarn_at], __tarn_old);
      var __tarn_update = __tarn_op.op === "update" ? __tarn_update_of(__tarn_doc, __tarn_op.unset) : null;
      var __tarn_answer = !__tarn_update
        ? __tarn_coll.replaceOne(__tarn_id, __tarn_doc)
        : Object.keys(__tarn_update).length > 0
          ? __tarn_coll.updateOne(__tarn_id, __tarn_update)
          : { matchedCount: 1 };
      if (__tarn_answer.matchedCount !== 1) throw new Error(__tarn_gone);
    }
    var __tarn_row = null;
    // The edit is made, whether or not it can be shown.
    try { __tarn_row = __tarn_coll.findOne(__tarn_id); } catch (__tarn_err) {}
    __tarn_result.push({ ok: true, row: __tarn_row });
  } catch (__tarn_err) {
    __tarn_result.push({ ok: false, error: String((__tarn_err && __tarn_err.message) || __tarn_err) });
    break;
  }
}`;

/**
 * Needs the same edits in the same order as the program was built from. A failure outside the
 * program's loop makes parseMongoResult throw instead of being reported for one edit.
 */
export function parseMongoMutate(stdout: string, ops: readonly DbRowOp[]): ParsedMutateResult {
  const outcomes = parseMongoResult(stdout);
  const result: ParsedMutateResult = {
    updated: [],
    deleted: [],
    inserted: [],
  };
  for (const [index, op] of ops.entries()) {
    // An answer that is no list, or is too short, gives undefined here and so counts as a failure
    // of this edit.
    const outcome: unknown = Array.isArray(outcomes) ? outcomes[index] : undefined;
    if (!isPlainObject(outcome) || outcome["ok"] !== true) {
      const error = isPlainObject(outcome) ? outcome["error"] : undefined;
      const message = (typeof error === "string" && error.trim()) || "The change could not be applied.";
      // What was done before the failure is kept. For three edits and the outcomes done, failed,
      // the result holds the first edit and "failed" has index 1.
      return { ...result, failed: { index, message } };
    }
    const row = mongoRow(outcome["row"]);
    // Sorted by the edit that was asked for, not by the compiled one, so a replace that ran as an
    // update is still listed under "replaced".
    if (op.op === "delete") result.deleted.push(op.key);
    else if (op.op === "insert") result.inserted.push(row);
    else if (op.op === "update") result.updated.push({ key: op.key, row });
    else {
      result.replaced ??= [];
      result.replaced.push({ key: op.key, row });
    }
  }
  return result;
}
