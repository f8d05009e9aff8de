import type { DbEngineKind, DbRow } from "#shared/db-browser/types.ts";
import { shellSingleQuote } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import { finiteOrNull, flattenDocument, isPlainObject } from "./elastic-documents.ts";
import { extractJsonPayload, parseExactJson } from "./json-payload.ts";
import type { DbOp } from "./types.ts";

export type ElasticKind = Extract<DbEngineKind, "elasticsearch" | "opensearch">;

export const ES_ID_FIELD = "_id";
export const ES_SCORE_FIELD = "_score";
/** Curl prints it after each answer, with the HTTP status. */
export const ES_STATUS_MARKER = "__TARN_STATUS__";
export const ES_URL_VAR = "TARN_ES_URL";

const ES_INDEX_NAME_RE = /^[A-Za-z0-9][A-Za-z0-9._+-]{0,254}$/;
const ES_MAX_ID_BYTES = 512;
const ES_REQUEST_TIMEOUT_SECONDS = 30;

export interface EsRequest {
  method: string;
  /** With its leading "/", and a query string if it has one. */
  path: string;
  body?: string;
}

/** One answer. */
export interface EsBlock {
  /** 0 when none came. */
  status: number;
  /** Null when the answer holds no JSON. */
  body: unknown;
  text: string;
}

/**
 * Curl must send a path as it stands: it would make several requests of "[1-3]", and of a document called ".." it would
 * make the whole index.
 */
export function esCurlFlags(url: string): string {
  return [
    "-sS -g --path-as-is",
    ...(/^https:/i.test(url.trim()) ? ["-k"] : []),
    `--max-time ${ES_REQUEST_TIMEOUT_SECONDS}`,
    "-H 'content-type: application/json'",
    `-w '\\n${ES_STATUS_MARKER} %{http_code}\\n'`,
  ].join(" ");
}

/** With a producer, the body is what that command prints. */
export function esCurlLine(flags: string, { method, path, body }: EsRequest, producer?: string): string {
  const curl = `curl ${flags} -X ${method}${body === undefined ? "" : " -d @-"} "$${ES_URL_VAR}${path}"`;
  return producer === undefined ? curl : `${producer} | ${curl}`;
}

export function esUrlExport(url: string): string {
  return `export ${ES_URL_VAR}=${shellSingleQuote(url.trim().replace(/\/+$/, ""))}`;
}

/** Requests that only read. Their one body comes in on standard input. */
export function esReadOp(url: string, requests: readonly EsRequest[]): DbOp {
  const bodies = requests.flatMap(({ body }) => body ?? []);
  if (bodies.length > 1) throw new Error("elastic: a read script can carry at most one request body.");
  const lines = requests.map((request) => esCurlLine(esCurlFlags(url), request));
  return {
    argv: ["bash", "-lc", ["set -eu", esUrlExport(url), ...lines].join("\n")],
    stdin: bodies[0] ?? "",
  };
}

/** The answers, in the order of their requests. */
export function parseEsBlocks(stdout: string): EsBlock[] {
  const blocks: EsBlock[] = [];
  let lines: string[] = [];
  for (const line of stdout.split("\n")) {
    const status = STATUS_LINE_RE.exec(line.trim())?.[1];
    if (status === undefined) {
      lines.push(line);
      continue;
    }
    const text = lines.join("\n");
    blocks.push({ status: Number(status), body: readBody(text), text });
    lines = [];
  }
  return blocks;
}

const STATUS_LINE_RE = new RegExp(`^${ES_STATUS_MARKER} (\\d+)$`);

function readBody(text: string): unknown {
  const payload = extractJsonPayload(text, "");
  if (!payload) return null;
  try {
    return parseExactJson(payload);
  } catch {
    // Whoever needs a body says so; the text is there for the others.
    return null;
  }
}

export function esOk(block: EsBlock | undefined): block is EsBlock {
  return block !== undefined && block.status >= 200 && block.status < 300;
}

/** Why there is no good answer, for the person. */
export function esBlockError(block: EsBlock | undefined): string {
  if (!block) return "The search engine did not answer this request.";
  const { status, body } = block;
  if (status === 0) return "The search engine could not be reached.";
  if (isPlainObject(body)) {
    const error = causeOf(body["error"]);
    const reason = isPlainObject(error) ? (sentence(error["reason"]) ?? sentence(error["type"])) : sentence(error);
    if (reason !== undefined) return reason;
    if (body["result"] === "not_found") {
      const id = body[ES_ID_FIELD];
      return typeof id === "string"
        ? `Document ${JSON.stringify(id)} no longer exists.`
        : "The document no longer exists.";
    }
  }
  const text = block.text.trim();
  return text !== "" && text.length <= 200 ? `HTTP ${status}: ${text}` : `The search engine answered HTTP ${status}.`;
}

/** Of a search that failed, the error itself says only "all shards failed". */
function causeOf(error: unknown): unknown {
  const causes = isPlainObject(error) && error["type"] === "search_phase_execution_exception" && error["root_cause"];
  return Array.isArray(causes) && isPlainObject(causes[0]) ? causes[0] : error;
}

function sentence(value: unknown): string | undefined {
  return typeof value === "string" && value.trim() !== "" ? value.trim() : undefined;
}

export function requireEsBlock(kind: ElasticKind, blocks: readonly EsBlock[], index: number): EsBlock {
  const block = blocks[index];
  if (!esOk(block)) throw new Error(`${kind}: ${esBlockError(block)}`);
  if (block.body === null) throw new Error(`${kind}: could not read the response as JSON.`);
  return block;
}

function esPathSegment(text: string): string {
  return encodeURIComponent(text).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

export function esIndexPath(name: string): string {
  if (!ES_INDEX_NAME_RE.test(name)) throw new DbQueryError(`Unsupported index name: ${JSON.stringify(name)}`);
  return esPathSegment(name);
}

export function esDocumentId(value: unknown): { id: string; path: string } {
  const id = typeof value === "number" && Number.isFinite(value) ? String(value) : value;
  if (typeof id !== "string" || id === "") {
    throw new DbQueryError('A document must be addressed by a non-empty "_id".');
  }
  if (new TextEncoder().encode(id).length > ES_MAX_ID_BYTES) {
    throw new DbQueryError('That document "_id" is longer than Elasticsearch allows.');
  }
  return { id, path: esPathSegment(id) };
}

/** A search hit as a row. */
export function esDocumentRow(hit: Record<string, unknown>): DbRow {
  const { [ES_ID_FIELD]: id, [ES_SCORE_FIELD]: score, _source: source } = hit;
  const { [ES_ID_FIELD]: _id, [ES_SCORE_FIELD]: _score, ...cells } = flattenDocument(source);
  return {
    [ES_ID_FIELD]: typeof id === "string" ? id : null,
    [ES_SCORE_FIELD]: typeof score === "number" ? score : null,
    ...cells,
  };
}

export function esHitsTotal(hits: unknown): number | undefined {
  if (!isPlainObject(hits)) return undefined;
  const { total } = hits;
  return finiteOrNull(isPlainObject(total) ? total["value"] : total) ?? undefined;
}

/** The answer to a count. */
export function esCount(body: unknown): number {
  return (isPlainObject(body) && finiteOrNull(body["count"])) || 0;
}
