/*
 * Takes one statement from the console, judges from its text whether it reads or writes, and turns
 * the shell's answer into rows, raw text or a count of affected documents. Outside run mode only a
 * read is sent as typed; a write is replaced by a query that counts its documents, or by a script
 * that does nothing. The parser judges the statement again to know which of these was sent, so it
 * must get the same input and mode as the operation did.
 */
import type { DbConsoleMode } from "#shared/db-browser/types.ts";
import { DbQueryError, PartlyDone } from "../query-error.ts";
import { CONSOLE_FETCH_LIMIT, capConsoleRows, consoleColumns } from "./console-shared.ts";
import { finiteOrNull, isPlainObject, type JsonObject } from "./elastic-documents.ts";
import { mongoValue } from "./mongodb-cells.ts";
import { isEjsonWrapper, mongoLooseRow } from "./mongodb-documents.ts";
import { mongoPrinted, mongoScriptOp, parseMongoResult } from "./mongodb-shell.ts";
import { firstArgument, maskJs, onlyReads } from "./mongodb-statement.ts";
import type { DbOp, ParsedConsoleResult } from "./types.ts";

/**
 * Matched on the masked code. The first match decides, and its end is where the arguments begin.
 */
const WRITE_METHOD_RE =
  /\.\s*((?:insert|update|replace|delete|drop|create|rename)\w*|remove|bulkWrite|findOneAnd(?:Update|Replace|Delete)|findAndModify|save)\s*\(/;
/** Their first argument says which documents they touch. */
const COUNTABLE_METHODS = ["updateOne", "updateMany", "deleteOne", "deleteMany"];
const MONGO_NO_DRY_RUN_TAG = "no dry run for this statement";

/** A statement that is not sent. */
const MONGO_NO_SCRIPT: DbOp = { argv: ["bash", "-c", "exit 0"], stdin: "" };

export interface MongoStatement {
  text: string;
  /** "unknown" may write, as far as can be told from its text. */
  kind: "read" | "write" | "unknown";
  /** Counts what a write would touch. */
  count?: string;
}

function parseMongoConsoleText(input: string): MongoStatement {
  // Positions found in the masked code are used to cut the input, so masking must keep every
  // character's place.
  const code = maskJs(input);
  const start = code.search(/[^\s;]/);
  if (start === -1) throw new DbQueryError("There is nothing to run.");
  const semicolon = code.indexOf(";", start);
  const end = semicolon === -1 ? input.length : semicolon;
  const masked = code.slice(start, end).trimEnd();
  // Trailing semicolons and blanks pass, but `db.a.find(); db.b.drop()` is refused. So is a new
  // line that starts with `db.`, while one that starts with `.sort(` continues the statement.
  if (/[^\s;]/.test(code.slice(end)) || /[\n\r\u2028\u2029]\s*db\s*\./.test(masked)) {
    throw new DbQueryError("One statement at a time.");
  }
  if (!/^db\s*\./.test(masked)) {
    throw new DbQueryError("Start with `db.`, e.g. `db.products.find({ stock: { $gt: 0 } })`.");
  }
  const text = input.slice(start, start + masked.length);
  const write = WRITE_METHOD_RE.exec(masked);
  if (!write) {
    // The stage is sought in the unmasked text, since its name may be a quoted key.
    const isStored = /\.\s*aggregate\s*\(/.test(masked) && /\$(?:out|merge)\b/.test(text);
    return { text, kind: isStored ? "write" : onlyReads(text) ? "read" : "unknown" };
  }
  if (!COUNTABLE_METHODS.includes(write[1]!)) return { text, kind: "write" };
  // For `db.a.deleteOne({ x: 1 })` the text before the method is `db.a` and the filter `{ x: 1 }`,
  // which gives a countDocuments call with that filter and a limit of 1. A missing filter counts
  // as `{}`.
  const filter = firstArgument(text, masked, write.index + write[0].length);
  const most = write[1]!.endsWith("One") ? ", { limit: 1 }" : "";
  // A comment may end either of them.
  const count = `${text.slice(0, write.index)}\n.countDocuments(${filter || "{}"}\n${most})`;
  // The count runs without the user asking for a write, so it is kept only if it does nothing but
  // read.
  return { text, kind: "write", ...(onlyReads(count) && { count }) };
}

export function mongoConsoleOp(url: string, input: string, mode: DbConsoleMode): DbOp {
  const { text, kind, count } = parseMongoConsoleText(input);
  if (kind === "read" || mode === "run") return mongoScriptOp(url, [valueBody(text)]);
  return count === undefined ? MONGO_NO_SCRIPT : mongoScriptOp(url, [valueBody(count)]);
}

/** What a statement gives. A cursor stands for its documents. */
function valueBody(statement: string): string {
  // The line breaks around the statement keep a comment at its end from swallowing the closing
  // bracket. A cursor is read only up to the limit, so a large collection is not fetched whole.
  return `var __tarn_value = (
${statement}
);
if (__tarn_value && typeof __tarn_value.hasNext === "function") {
  var __tarn_rows = [];
  while (__tarn_rows.length < ${CONSOLE_FETCH_LIMIT} && __tarn_value.hasNext()) __tarn_rows.push(__tarn_value.next());
  __tarn_value = __tarn_rows;
} else if (__tarn_value && typeof __tarn_value.toArray === "function") {
  __tarn_value = __tarn_value.toArray();
}
if (Array.isArray(__tarn_value)) __tarn_value = __tarn_value.slice(0, ${CONSOLE_FETCH_LIMIT});
__tarn_result = { value: __tarn_value };`;
}

export function parseMongoConsole(stdout: string, input: string, mode: DbConsoleMode): ParsedConsoleResult {
  const { kind, count } = parseMongoConsoleText(input);
  // Read on demand: without a count nothing was sent, so there is no result to parse.
  const value = () => {
    const payload = parseMongoResult(stdout);
    return isPlainObject(payload) ? payload["value"] : payload;
  };
  if (kind === "read") return readResult(value(), mongoPrinted(stdout));
  if (mode === "run") {
    try {
      const answer = value();
      return writtenCount(mongoValue(answer)) ?? readResult(answer, mongoPrinted(stdout));
    } catch (error) {
      // These go on from one document to the next.
      const isLong = /\b(?:insertMany|bulkWrite|forEach)\b/.test(input);
      // Some documents may already be written when such a statement fails, and the error has to
      // say so.
      throw isLong && error instanceof DbQueryError ? new PartlyDone(error.message) : error;
    }
  }
  return {
    kind: "affected",
    committed: false,
    ...(count === undefined
      ? { count: 0, tag: MONGO_NO_DRY_RUN_TAG }
      : { count: finiteOrNull(mongoValue(value())) ?? 0 }),
  };
}

function readResult(value: unknown, printed: string): ParsedConsoleResult {
  // A statement that only prints has no value, so its printed text is the answer.
  if ((value === null || value === undefined) && printed !== "") return { kind: "raw", text: printed };
  const isDocument = (item: unknown): item is JsonObject => isPlainObject(item) && !isEjsonWrapper(item);
  // An empty list passes this test and gives a result of zero rows. One item that is not a
  // document turns the whole list into raw text.
  if (!Array.isArray(value) || !value.every(isDocument)) {
    return { kind: "raw", text: JSON.stringify(mongoValue(value), null, 2) };
  }
  const { rows, hasMore } = capConsoleRows(value.map(mongoLooseRow));
  return {
    kind: "rows",
    columns: consoleColumns(rows),
    rows,
    hasMore,
  };
}

/** Null where the engine counted nothing: then its answer tells what was done. */
function writtenCount(answer: unknown): ParsedConsoleResult | null {
  const done = { kind: "affected", committed: true } as const;
  const fields = isPlainObject(answer) && "acknowledged" in answer ? answer : {};
  const counts = ["modifiedCount", "deletedCount", "insertedCount", "upsertedCount"].map((name) =>
    finiteOrNull(fields[name]),
  );
  const known = counts.filter((count) => count !== null);
  // An update that modified 2 documents and upserted 1 gives 3. Matched documents are not counted.
  if (known.length > 0) return { ...done, count: known.reduce((sum, count) => sum + count) };
  const { insertedIds } = fields;
  // An answer may list the new ids without a count, so the ids are counted.
  return isPlainObject(insertedIds) ? { ...done, count: Object.keys(insertedIds).length } : null;
}
