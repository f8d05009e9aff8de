import type { DbRow, DbRowOp, DbRowValues, DbTableDescription } from "#shared/db-browser/types.ts";
import { shellSingleQuote } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import type { DocumentChanges } from "./document-changes.ts";
import { documentChanges, POINT_IN_NAME } from "./document-changes.ts";
import { flattenDocument, isPlainObject, type JsonObject, unflattenDocument } from "./elastic-documents.ts";
import {
  ES_ID_FIELD,
  ES_SCORE_FIELD,
  ES_STATUS_MARKER,
  type EsBlock,
  esBlockError,
  esCurlFlags,
  esCurlLine,
  esDocumentId,
  esIndexPath,
  esOk,
  esUrlExport,
  parseEsBlocks,
} from "./elastic-http.ts";
import { type MappingField, mappingTargets } from "./elastic-query.ts";
import { parseExactJson } from "./json-payload.ts";
import { identityTerms, type MutatePlan, mutatePlan } from "./mutate-plan.ts";
import { rawJSON } from "./raw-json.ts";
import type { DbOp, ParsedMutateResult } from "./types.ts";

/** So that what is read back, and the next page, have the change. */
const REFRESH = "?refresh=true";
/** The whole save may take 30 seconds. Cut off in the middle, nobody would know which edits were made. */
const LAST_START_SECONDS = 15;
const OUT_OF_TIME = "The search engine is slow, so the save stopped here. Save again to go on.";

const ES_RESERVED_FIELDS = new Set([
  ES_ID_FIELD,
  ES_SCORE_FIELD,
  "_index",
  "_type",
  "_source",
  "_version",
  "_seq_no",
  "_primary_term",
  "_routing",
  "_ignored",
  "_shards",
]);

const NUMBER_TYPES = new Set(["long", "unsigned_long", "double", "float", "half_float", "scaled_float"]);

interface Edits {
  index: string;
  ops: readonly DbRowOp[];
  description: DbTableDescription;
}

/**
 * A partial document can neither take a field away nor the old fields out of an object. The names come as lists, since
 * they may hold points.
 */
const CHANGE_SCRIPT = [
  "for (def change : params.changes) {",
  "def node = ctx._source; def names = change.path; def last = names.get(names.size() - 1);",
  "for (int i = 0; i < names.size() - 1; i++) {",
  "if (node.get(names.get(i)) == null) { node.put(names.get(i), new HashMap()); }",
  "node = node.get(names.get(i)); }",
  "if (change.containsKey('value')) { node.put(last, change.value); } else { node.remove(last); } }",
].join(" ");

interface CompiledOp {
  method: "POST" | "PUT" | "DELETE";
  path: string;
  /** What shows the stored document; for an insert the engine's id follows. Empty for a delete. */
  readback: string;
  /** One line. Empty for a delete. */
  body: string;
  /** Finds names in the stored document for which the edit can't be made. Empty when it always can. */
  refused?: string;
}

/**
 * One request after the other, up to the first that fails. The script reads from its input what to send, five lines for
 * each edit: as an argument 200 edits would be too long.
 */
export function elasticMutateOp({ url, ...edits }: Edits & { url: string }): DbOp {
  const lines = compileOps(edits).flatMap(({ method, path, readback, body, refused = "" }) => {
    return [method, path, readback, body, refused];
  });
  return { argv: ["bash", "-lc", mutateScript(url)], stdin: lines.map((line) => `${line}\n`).join("") };
}

/** What each edit sends, to be read before. */
export function elasticChanges(edits: Edits): string[] {
  return compileOps(edits).map(({ method, path, body }) => `${method} ${path}${body === "" ? "" : `\n${body}`}`);
}

function compileOps({ index, ops, description }: Edits): CompiledOp[] {
  const plan = mutatePlan(description);
  const targets = mappingTargets(description.mapping);
  return ops.map((op) => compileOp(`/${esIndexPath(index)}`, op, plan, targets));
}

function mutateScript(url: string): string {
  const flags = esCurlFlags(url);
  const write = { method: '"$__tarn_method"', path: "$__tarn_path" };
  // Without "-e": when a request fails, the answers so far still count.
  return `set -u
${esUrlExport(url)}
__tarn_next() { IFS= read -r "$1"; }
while __tarn_next __tarn_method && __tarn_next __tarn_path && __tarn_next __tarn_readback && __tarn_next __tarn_body && __tarn_next __tarn_refused; do
  if [ "$SECONDS" -ge ${LAST_START_SECONDS} ]; then
    printf '{"error":"%s"}\\n${ES_STATUS_MARKER} 408\\n' '${OUT_OF_TIME}'
    exit 0
  fi
  if [ -n "$__tarn_refused" ] &&
    ${esCurlLine(flags, { method: "GET", path: "$__tarn_readback" })} </dev/null | LC_ALL=C grep -qE -e "$__tarn_refused"; then
    printf '{"error":"%s"}\\n${ES_STATUS_MARKER} 409\\n' ${shellSingleQuote(POINT_IN_NAME)}
    exit 0
  fi
  if [ -n "$__tarn_body" ]; then
    __tarn_out=$(${esCurlLine(flags, { ...write, body: "" }, "printf '%s' \"$__tarn_body\"")})
  else
    __tarn_out=$(${esCurlLine(flags, write)} </dev/null)
  fi
  printf '%s\\n' "$__tarn_out"
  case "\${__tarn_out##*${ES_STATUS_MARKER} }" in 2*) ;; *) exit 0 ;; esac
  [ -n "$__tarn_readback" ] || continue
  case "$__tarn_readback" in
    */)
      __tarn_id=\${__tarn_out#*'"_id":"'}
      __tarn_readback=$__tarn_readback\${__tarn_id%%'"'*}
      ;;
  esac
  ${esCurlLine(flags, { method: "GET", path: "$__tarn_readback" })} </dev/null
done
exit 0`;
}

function compileOp(
  index: string,
  op: DbRowOp,
  plan: MutatePlan,
  targets: ReadonlyMap<string, MappingField>,
): CompiledOp {
  const json = (values: DbRowValues) => JSON.stringify(exactNumbers(unflattenDocument(values), "", targets));
  const update = ({ set, unset }: DocumentChanges, id: string): CompiledOp => ({
    method: "POST",
    path: `${index}/_update/${id}${REFRESH}`,
    readback: `${index}/_doc/${id}`,
    body:
      unset.length > 0 || Object.values(set).some(isPlainObject)
        ? scriptBody({ set, unset }, targets)
        : `{"doc":${json(set)}}`,
    refused: namesWithPoint(Object.keys(set), unset),
  });
  if (op.op === "insert") {
    return {
      method: "POST",
      path: `${index}/_doc${REFRESH}`,
      readback: `${index}/_doc/`,
      body: json(checkedFields(op.values)),
    };
  }
  const id = esDocumentId(identityTerms(plan, op.key)[0]?.value).path;
  const document = `${index}/_doc/${id}`;
  switch (op.op) {
    case "delete":
      return {
        method: "DELETE",
        path: document + REFRESH,
        readback: "",
        body: "",
      };
    case "update":
      if (Object.keys(op.patch).length === 0) throw new DbQueryError("An update needs at least one changed field.");
      return update({ set: checkedFields(op.patch), unset: [] }, id);
    case "replace": {
      // A row as it was shown has the score of its search, which is no part of the document.
      const { [ES_SCORE_FIELD]: _score, ...values } = op.values;
      if (op.before) {
        const { [ES_ID_FIELD]: _id, [ES_SCORE_FIELD]: _before, ...before } = op.before;
        return update(documentChanges(before, checkedFields(values)), id);
      }
      return {
        method: "PUT",
        path: document + REFRESH,
        readback: document,
        body: json(checkedFields(values)),
        refused: namesWithPoint(Object.keys(values)),
      };
    }
  }
}

function scriptBody({ set, unset }: DocumentChanges, targets: ReadonlyMap<string, MappingField>): string {
  const changes = [
    ...Object.entries(set).map(([name, value]) => ({
      path: name.split("."),
      value: exactNumbers(value, name, targets),
    })),
    ...unset.map((name) => ({ path: name.split(".") })),
  ];
  return JSON.stringify({ script: { source: CHANGE_SCRIPT, params: { changes } } });
}

/**
 * The same field may be stored as "log.level" or as the "level" of "log", and a row shows no difference: a change would
 * add the other one.
 */
function namesWithPoint(set: readonly string[], unset: readonly string[] = []): string {
  const escaped = (path: string) => path.replace(/[\\.[\]{}()*+?^$|]/g, "\\$&");
  const names = [
    ...set.filter((path) => path.includes(".")).map(escaped),
    // All that a row shows below this name is to go.
    ...unset.map((path) => `${escaped(path)}${path.includes(".") ? "" : "\\."}[^"]*`),
  ];
  return names.length === 0 ? "" : `"(${names.join("|")})"[[:space:]]*:`;
}

function checkedFields(values: DbRowValues): DbRowValues {
  for (const name of Object.keys(values)) {
    if (name.trim() === "") throw new DbQueryError("A field name can't be blank.");
    if (ES_RESERVED_FIELDS.has(name)) {
      throw new DbQueryError(`${JSON.stringify(name)} is engine metadata and can't be edited.`);
    }
  }
  return values;
}

/** A number with more digits than JavaScript holds is shown as a text. In a numeric field it goes back as a number. */
function exactNumbers(value: unknown, path: string, targets: ReadonlyMap<string, MappingField>): unknown {
  if (typeof value === "string") {
    return NUMBER_TYPES.has(targets.get(path)?.type ?? "") && isLongNumber(value) ? rawJSON(value) : value;
  }
  if (Array.isArray(value)) return value.map((item) => exactNumbers(item, path, targets));
  if (!isPlainObject(value)) return value;
  const fields = Object.entries(value).map(([name, field]) => {
    return [name, exactNumbers(field, path === "" ? name : `${path}.${name}`, targets)] as const;
  });
  return Object.fromEntries(fields);
}

function isLongNumber(text: string): boolean {
  return /^-?(0|[1-9]\d*)(\.\d+)?(e[+-]?\d+)?$/i.test(text) && parseExactJson(text) === text;
}

/** Each edit printed one answer, or two with what it left: so the answers tell how far the script came. */
export function parseElasticMutate(stdout: string, ops: readonly DbRowOp[]): ParsedMutateResult {
  const blocks = parseEsBlocks(stdout).values();
  const result: ParsedMutateResult = {
    updated: [],
    deleted: [],
    inserted: [],
  };
  for (const [index, op] of ops.entries()) {
    const written = blocks.next().value;
    if (!esOk(written)) return { ...result, failed: { index, message: esBlockError(written) } };
    if (op.op === "delete") {
      result.deleted.push(op.key);
      continue;
    }
    const row = storedRow(written, blocks.next().value);
    if (op.op === "insert") result.inserted.push(row);
    else if (op.op === "update") result.updated.push({ key: op.key, row });
    else {
      result.replaced ??= [];
      result.replaced.push({ key: op.key, row });
    }
  }
  return result;
}

function storedRow(written: EsBlock, readback: EsBlock | undefined): DbRow {
  const stored: JsonObject = esOk(readback) && isPlainObject(readback.body) ? readback.body : {};
  const id = documentIdOf(stored) ?? documentIdOf(written.body);
  const { [ES_ID_FIELD]: _id, ...cells } = flattenDocument(stored["_source"]);
  return { [ES_ID_FIELD]: id, ...cells };
}

function documentIdOf(body: unknown): string | null {
  const id = isPlainObject(body) ? body[ES_ID_FIELD] : null;
  return typeof id === "string" && id !== "" ? id : null;
}
