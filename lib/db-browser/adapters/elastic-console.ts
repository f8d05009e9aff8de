/*
 * Runs console requests against Elasticsearch and OpenSearch, written as a method and path with an
 * optional JSON body below. `elasticConsoleOp` turns the text into a curl command, and
 * `parseElasticConsole` turns that command's output into rows, raw text or a count of affected
 * documents. Nothing is carried from one to the other: both parse the text anew, so they must be
 * given the same text and mode. Reads are sent in every mode, while writes are sent only in "run";
 * otherwise a by-query write is replaced by a count and any other write is not sent at all.
 */
import type { DbConsoleMode } from "#shared/db-browser/types.ts";
import { DbQueryError, PartlyDone } from "../query-error.ts";
import { capConsoleRows, consoleColumns } from "./console-shared.ts";
import { finiteOrNull, isPlainObject, type JsonObject } from "./elastic-documents.ts";
import {
  type ElasticKind,
  ES_ID_FIELD,
  ES_SCORE_FIELD,
  ES_URL_VAR,
  type EsBlock,
  esBlockError,
  esCount,
  esCurlFlags,
  esDocumentRow,
  esHitsTotal,
  esOk,
  esUrlExport,
  parseEsBlocks,
} from "./elastic-http.ts";
import { extractJsonPayload } from "./json-payload.ts";
import { parseKeepingDigits } from "./raw-json.ts";
import type { DbOp, ParsedConsoleResult } from "./types.ts";

const ES_CONSOLE_METHODS = ["GET", "POST", "PUT", "DELETE", "HEAD"];
/** None of these means anything to the shell between double quotes. */
const ES_CONSOLE_PATH_RE = /^\/[A-Za-z0-9\-._~:/?#[\]@()*+,;=%&]{0,2000}$/;
const ES_NO_DRY_RUN_TAG = "no dry run for this request";

/** What a POST only reads with. */
const READ_ENDPOINTS = new Set([
  "_search",
  "_count",
  "_msearch",
  "_mget",
  "_analyze",
  "_explain",
  "_validate",
  "_field_caps",
  "_termvectors",
  "_mtermvectors",
  "_search_shards",
  "_rank_eval",
  "_render",
]);
const BY_QUERY_ENDPOINTS = new Set(["_delete_by_query", "_update_by_query"]);
const DOCUMENT_ENDPOINTS = new Set(["_doc", "_create", "_update", "_source"]);
/** Their body is one JSON value on each line. */
const LINES_ENDPOINTS = new Set(["_bulk", "_msearch"]);

/** What chooses documents in a by-query request's address, and means the same to a count. */
const QUERY_PARAMETERS = new Set(["q", "df", "default_operator", "analyzer", "routing"]);

/** A request that is not sent. */
const NO_REQUEST: DbOp = { argv: ["bash", "-c", "exit 0"], stdin: "" };

/**
 * A console request after parsing, with all that decides how it is sent and how its answer is
 * read.
 */
export interface EsConsoleRequest {
  method: string;
  path: string;
  /**
   * Written anew from the parsed JSON, so its spacing differs from what was typed; null when
   * nothing stood below the first line.
   */
  body: string | null;
  /** The body, if it is one JSON object. */
  parsedBody: JsonObject | null;
  kind: "read" | "write";
  /**
   * What a write touches, which decides how it is counted. Reads carry "admin", but are dealt with
   * before this is looked at.
   */
  intent: "by-query" | "bulk" | "document" | "admin";
}

/** One request: a method and a path, and below them the body. */
function parseEsConsoleText(text: string): EsConsoleRequest {
  // Skips blank lines at the top, then splits the first line from the rest. The pattern matches
  // any text, so the result is never null.
  const [, head = "", rest = ""] = /^\s*([^\n]*)(.*)$/s.exec(text)!;
  if (head.trim() === "") throw new DbQueryError("There is nothing to run.");
  // Exactly two words: a body on the same line, or a space in the path, is refused.
  const [, word, path] = /^([A-Za-z]+)\s+(\S+)$/.exec(head.trim()) ?? [];
  if (word === undefined || path === undefined) {
    throw new DbQueryError("Start with a method and a path, e.g. `GET /my-index/_search`.");
  }
  const method = word.toUpperCase();
  if (!ES_CONSOLE_METHODS.includes(method)) throw new DbQueryError(`${method} is not a method this console runs.`);
  if (!path.startsWith("/")) throw new DbQueryError(`A path starts with "/": ${JSON.stringify(path)}`);
  if (!ES_CONSOLE_PATH_RE.test(path)) {
    throw new DbQueryError(`That path has characters this console will not send: ${JSON.stringify(path)}`);
  }
  const { endpoint } = splitPath(path);
  // PUT and DELETE are always writes. A POST is one unless its endpoint is known to read, so an
  // endpoint missing from the list is treated as a write.
  const isRead = method === "GET" || method === "HEAD" || (method === "POST" && READ_ENDPOINTS.has(endpoint));
  return {
    method,
    path,
    ...readBody(rest.trim(), LINES_ENDPOINTS.has(endpoint)),
    kind: isRead ? "read" : "write",
    intent: isRead ? "admin" : writeIntent(endpoint),
  };
}

/**
 * What a path addresses, and what it does there. The first part with an underscore decides: a later one is the id of a
 * document, which may be called "_search".
 */
function splitPath(path: string): { target: string; endpoint: string } {
  // For "/my-index/_doc/_search?pretty" the target is "/my-index" and the endpoint "_doc". "_all"
  // is passed over because it stands for indices, not for an action.
  const parts = path.replace(/[?#].*$/, "").split("/");
  const at = parts.findIndex((part) => part.startsWith("_") && part !== "_all");
  return at === -1 ? { target: path, endpoint: "" } : { target: parts.slice(0, at).join("/"), endpoint: parts[at]! };
}

function writeIntent(endpoint: string): EsConsoleRequest["intent"] {
  if (BY_QUERY_ENDPOINTS.has(endpoint)) return "by-query";
  if (endpoint === "_bulk") return "bulk";
  return DOCUMENT_ENDPOINTS.has(endpoint) ? "document" : "admin";
}

function readBody(text: string, isLines: boolean): Pick<EsConsoleRequest, "body" | "parsedBody"> {
  if (text === "") return { body: null, parsedBody: null };
  if (isLines) {
    // Each value is put back on a line of its own, and the last one ends with a line break too,
    // which the bulk format requires.
    const lines = text.split("\n").filter((line) => line.trim() !== "");
    const values = lines.map((line, index) => parseBody(line, `Line ${index + 1} of the bulk body`));
    return { body: values.map((value) => `${JSON.stringify(value)}\n`).join(""), parsedBody: null };
  }
  const value = parseBody(text, "The request body");
  // An indented body becomes one line. A list or a bare value is still sent, but has no
  // `parsedBody`.
  return { body: JSON.stringify(value), parsedBody: isPlainObject(value) ? value : null };
}

function parseBody(text: string, what: string): unknown {
  try {
    return parseKeepingDigits(text);
  } catch (error) {
    throw new DbQueryError(`${what} is not valid JSON: ${(error as Error).message}`);
  }
}

/**
 * Any mode but "run" is a dry run, in which a write itself must never reach the engine.
 */
export function elasticConsoleOp(url: string, text: string, mode: DbConsoleMode): DbOp {
  const request = parseEsConsoleText(text);
  if (request.kind === "read") return requestOp(url, request);
  if (mode === "run") return requestOp(url, withRefresh(request));
  return request.intent === "by-query" ? requestOp(url, byQueryCountRequest(request)) : NO_REQUEST;
}

function requestOp(url: string, { method, path, body }: Pick<EsConsoleRequest, "method" | "path" | "body">): DbOp {
  const curl = [
    `curl ${esCurlFlags(url)}`,
    method === "HEAD" ? "-I" : `-X ${method}`,
    // Byte for byte: a body of lines needs its line breaks.
    ...(body === null ? [] : ["--data-binary @-"]),
    `"$${ES_URL_VAR}${path}"`,
  ];
  // The body goes in by stdin, so the shell never interprets it. `set -eu` ends the script at a
  // failed command or an unset variable.
  return { argv: ["bash", "-lc", ["set -eu", esUrlExport(url), curl.join(" ")].join("\n")], stdin: body ?? "" };
}

/**
 * Makes the change visible to the next search. A `refresh=` the person wrote is kept; otherwise
 * "/a/_doc/1" becomes "/a/_doc/1?refresh=true".
 */
function withRefresh(request: EsConsoleRequest): EsConsoleRequest {
  const { path, intent } = request;
  if ((intent !== "document" && intent !== "by-query") || /[?&]refresh=/.test(path)) return request;
  return { ...request, path: `${path}${path.includes("?") ? "&" : "?"}refresh=true` };
}

/** Counts what a by-query write would touch. */
function byQueryCountRequest({ path, parsedBody }: EsConsoleRequest) {
  // "/logs/_delete_by_query?q=old&conflicts=proceed" is counted with "/logs/_count?q=old":
  // parameters that only steer the write are left out.
  const chosen = /\?([^#]*)/.exec(path)?.[1]?.split("&") ?? [];
  const parameters = chosen.filter((parameter) => QUERY_PARAMETERS.has(parameter.split("=")[0]!)).join("&");
  // Only the query is passed on, since a count takes no script. Without a query there is no body,
  // and the count covers every document of the target.
  const query = parsedBody?.["query"];
  return {
    method: "POST",
    path: `${splitPath(path).target}/_count${parameters === "" ? "" : `?${parameters}`}`,
    body: query === undefined ? null : JSON.stringify({ query }),
  };
}

export function parseElasticConsole(
  kind: ElasticKind,
  stdout: string,
  text: string,
  mode: DbConsoleMode,
): ParsedConsoleResult {
  const request = parseEsConsoleText(text);
  const block = parseEsBlocks(stdout)[0];
  // Called only where an answer is needed: a dry run that sent no request has no block, and
  // checking it would throw.
  const answer = () => {
    if (!esOk(block)) {
      // It stops at a document that changed meanwhile, and keeps what it did before.
      const status = (block as EsBlock | undefined)?.status ?? 0;
      // A by-query write may have changed documents before it failed. A 409, a server error or no
      // status at all (0) is therefore reported as partly done, whereas a 400 means it was refused
      // and becomes a plain error.
      const isStopped =
        mode === "run" && request.intent === "by-query" && (status < 400 || status === 409 || status >= 500);
      throw new (isStopped ? PartlyDone : Error)(`${kind}: ${esBlockError(block)}`);
    }
    return block;
  };
  if (request.kind === "read") {
    // A HEAD answer has no body, so its status is the result, and a 404 is shown instead of
    // thrown.
    return request.method === "HEAD" ? { kind: "raw", text: `HTTP ${block?.status ?? 0}` } : readResult(answer());
  }
  if (mode === "run") return runResult(request.intent, answer().body);
  const dryRun = { kind: "affected", committed: false } as const;
  if (request.intent === "by-query") return { ...dryRun, count: esCount(answer().body) };
  // A request for one document is not sent to find that out.
  if (request.intent === "document") return { ...dryRun, count: 1 };
  // Bulk and administrative writes get a count of 0, with the tag to tell that nothing was tried.
  return { ...dryRun, count: 0, tag: ES_NO_DRY_RUN_TAG };
}

function readResult({ body, text }: EsBlock): ParsedConsoleResult {
  // The answer was not JSON, so it is shown as it came.
  if (body === null) return { kind: "raw", text: text.trim() };
  const hits = isPlainObject(body) ? body["hits"] : null;
  // JSON without a list of hits, such as a count or a mapping, is shown indented.
  if (!isPlainObject(hits) || !Array.isArray(hits["hits"])) {
    return { kind: "raw", text: JSON.stringify(parseKeepingDigits(extractJsonPayload(text, "")!), null, 2) };
  }
  const { rows, hasMore } = capConsoleRows(hits["hits"].filter(isPlainObject).map(esDocumentRow));
  const total = esHitsTotal(hits);
  return {
    kind: "rows",
    columns: rows.length > 0 ? consoleColumns(rows) : [ES_ID_FIELD, ES_SCORE_FIELD],
    rows,
    hasMore,
    ...(total !== undefined && { total }),
  };
}

function runResult(intent: EsConsoleRequest["intent"], body: unknown): ParsedConsoleResult {
  const answer = isPlainObject(body) ? body : {};
  const done = { kind: "affected", committed: true } as const;
  if (intent === "bulk") {
    const { items, errors } = answer;
    // Counts every item answered, failed ones too: three items with one failure give 3 and the
    // tag.
    return {
      ...done,
      count: Array.isArray(items) ? items.length : 0,
      ...(errors === true && { tag: "some items failed" }),
    };
  }
  const tag = responseTag(answer);
  // A document write counts as 1 and its tag says what happened, such as "updated". Administrative
  // requests count 0.
  const count = intent === "by-query" ? touchedBy(answer) : intent === "document" ? 1 : 0;
  return { ...done, count, ...(tag !== undefined && { tag }) };
}

/** The answer to an update also says that it deleted nothing. */
function touchedBy({ deleted, updated, total }: JsonObject): number {
  // `deleted` 0 and `updated` 5 give 5. `total` is used only when neither is a number, and the
  // length check keeps `reduce` from running on an empty list.
  const changed = [deleted, updated].map(finiteOrNull).filter((count) => count !== null);
  return changed.length > 0 ? changed.reduce((sum, count) => sum + count) : (finiteOrNull(total) ?? 0);
}

function responseTag({ result, acknowledged }: JsonObject): string | undefined {
  if (typeof result === "string" && result !== "") return result;
  return acknowledged === true ? "acknowledged" : undefined;
}
