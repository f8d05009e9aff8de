/*
 * Runs an HTTP server on a free local port that answers search requests from indices held in
 * memory. Each request is split into path parts for `answerTo`, which picks the index and the
 * endpoint and leaves single documents to `documentAnswer`. Searches, counts and deletions by
 * query share one filter built on `matches`. All requests work on the same `indices`, so a write
 * shows in the next answer, and the server closes when the test finishes.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import { isPlainObject, type JsonObject } from "#lib/db-browser/adapters/elastic-documents.ts";
import { parseExactJson } from "#lib/db-browser/adapters/json-payload.ts";
import { parseKeepingDigits } from "#lib/db-browser/adapters/raw-json.ts";

interface Index {
  mapping: JsonObject;
  aliases?: string[];
  documents: Record<string, JsonObject>;
}

/**
 * Answers like a search engine over HTTP, for the running test, since none can be installed here. It finds documents by
 * the few queries that the database browser sends, and keeps the digits of their numbers as the real ones do.
 */
export async function startSearchEngine(
  given: Record<string, Omit<Index, "documents"> & { documents: Record<string, string> }>,
) {
  // The documents are parsed into new objects, so writes to them do not reach the texts the test
  // passed in.
  const indices = mapValues(
    given,
    ({ documents, ...index }): Index => ({
      ...index,
      documents: mapValues(documents, (text) => parseKeepingDigits(text) as JsonObject),
    }),
  );
  const writes: string[] = [];
  const server = createServer(async (request, response) => {
    const body = await text(request);
    const address = new URL(request.url!, "http://engine");
    // As it came: a real engine resolves no ".." either.
    const parts = request.url!.replace(/\?.*$/, "").split("/").slice(1).map(decodeURIComponent);
    // A write is recognised by its effect and not by its method: the state is compared before and
    // after. An update that sets the value already stored is therefore not listed in `writes`.
    const before = JSON.stringify(indices);
    const [status, answer] = answerTo(indices, request.method!, parts, body, address.searchParams);
    if (JSON.stringify(indices) !== before) writes.push(`${request.method} ${request.url}`);
    response.writeHead(status, { "content-type": "application/json" });
    response.end(request.method === "HEAD" ? undefined : JSON.stringify(answer));
  });
  // Port 0 lets the system choose a free one, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The requests that changed anything. */
    writes,
    /** The documents of an index as text. */
    documents: (index: string) => mapValues(indices[index]?.documents ?? {}, (document) => JSON.stringify(document)),
  };
}

type Answer = [status: number, body: unknown];

function answerTo(
  indices: Record<string, Index>,
  method: string,
  [name = "", endpoint = "", id]: string[],
  body: string,
  parameters: URLSearchParams,
): Answer {
  // The paths of `_cat` and `_alias` start without an index, so they must be handled before the
  // lookup below would answer 404.
  if (name === "_cat") {
    const rows = Object.entries(indices).map(([index, { documents }]) => {
      return { index, health: "yellow", "docs.count": `${Object.keys(documents).length}` };
    });
    return [200, rows];
  }
  if (name === "_alias") {
    const named = ({ aliases = [] }: Index) => ({ aliases: Object.fromEntries(aliases.map((alias) => [alias, {}])) });
    return [200, mapValues(indices, named)];
  }
  // The first index that bears the name, has it as an alias or is asked for as `_all` answers
  // alone; results of several indices are not joined.
  const found = Object.entries(indices).find(([index, { aliases }]) =>
    [index, "_all", ...(aliases ?? [])].includes(name),
  );
  if (!found) return [404, { error: { type: "index_not_found_exception", reason: `no such index [${name}]` } }];
  const [index, { documents, mapping }] = found;
  // A bulk body is several JSON texts, one to a line, and would fail as a single one.
  const asked = endpoint !== "_bulk" && body ? (parseExactJson(body) as JsonObject) : {};
  // The body's query and the `q` parameter must both hold. `q=color:red` keeps the documents whose
  // `color` reads "red", and without either all match.
  const matching = () =>
    Object.entries(documents).filter(([key, source]) => {
      const [field, value] = parameters.get("q")?.split(":") ?? [];
      return matches(asked["query"], key, source) && (field === undefined || valueAt(source, field) === value);
    });
  switch (endpoint) {
    case "":
      if (method === "DELETE") delete indices[index];
      return [200, method === "DELETE" ? { acknowledged: true } : { [index]: {} }];
    case "_mapping":
      return [200, { [index]: { mappings: mapping } }];
    case "_settings":
      return [200, { [index]: { settings: { index: { number_of_shards: "1", routing: {} } } } }];
    case "_count":
      return [200, { count: matching().length }];
    case "_search": {
      // Looks at the raw body for a query text that begins with a slash, and answers with the
      // error instead of searching.
      if (body.includes('"query":"/')) {
        const root_cause = [{ type: "query_shard_exception", reason: "Failed to parse query [/]" }];
        return [400, { error: { type: "search_phase_execution_exception", reason: "all shards failed", root_cause } }];
      }
      const hits = matching().map(([_id, _source]) => ({ _index: index, _id, _score: 1, _source }));
      // The total counts all matches and not the page: with 25 matches and neither `from` nor
      // `size`, 10 hits come back with a total of 25.
      const from = Number(asked["from"] ?? 0);
      const page = hits.slice(from, from + Number(asked["size"] ?? 10));
      return [200, { hits: { total: { value: hits.length, relation: "eq" }, hits: page } }];
    }
    case "_delete_by_query": {
      const gone = matching();
      for (const [key] of gone) delete documents[key];
      return [200, { deleted: gone.length, total: gone.length }];
    }
    case "_bulk": {
      const lines = body.trim().split("\n");
      for (let at = 0; at < lines.length; at += 2) documents[`bulk-${at / 2}`] = JSON.parse(lines[at + 1]!);
      return [200, { errors: false, items: lines.filter((_, at) => at % 2 === 0) }];
    }
    case "_doc":
    case "_update":
      // Without an id, the number of documents makes one: the fourth document becomes "made-3".
      return documentAnswer(documents, method, endpoint, id ?? `made-${Object.keys(documents).length}`, body);
    default:
      return [405, { error: `Incorrect HTTP method for uri [/${name}/${endpoint}]` }];
  }
}

function documentAnswer(
  documents: Record<string, JsonObject>,
  method: string,
  endpoint: string,
  _id: string,
  body: string,
): Answer {
  // Parsed only on demand, since reads and deletions return before a body is needed.
  const given = () => parseKeepingDigits(body) as JsonObject;
  // Read before any change, as the answers below depend on whether the document was there.
  const stored = documents[_id];
  if (method === "GET") return stored ? [200, { _id, found: true, _source: stored }] : [404, { _id, found: false }];
  if (method === "DELETE") {
    delete documents[_id];
    return stored ? [200, { _id, result: "deleted" }] : [404, { _id, result: "not_found" }];
  }
  // Replaces the whole document, whereas an update changes the stored one in place.
  if (endpoint === "_doc") {
    documents[_id] = given();
    return [stored ? 200 : 201, { _id, result: stored ? "updated" : "created" }];
  }
  if (!stored) return [404, { error: { type: "document_missing_exception", reason: `[${_id}]: document missing` } }];
  const { doc, script } = given();
  if (isPlainObject(doc)) merge(stored, doc);
  else for (const change of scriptedChanges(script)) applyChange(stored, change);
  return [200, { _id, result: "updated" }];
}

type Change = { path: string[]; value?: unknown };

/** What the script is given: nothing here runs it. */
function scriptedChanges(script: unknown): Change[] {
  return (script as { params: { changes: Change[] } }).params.changes;
}

/**
 * Walks down the path and creates objects on the way: path ["size", "eu"] with value 42 turns {}
 * into {"size":{"eu":42}}. A change without the key `value` deletes the field, while a `value` of
 * null stores null.
 */
function applyChange(stored: JsonObject, { path: [name, ...rest], ...change }: Change): void {
  if (rest.length > 0) {
    stored[name!] ??= {};
    applyChange(stored[name!] as JsonObject, { path: rest, ...change });
  } else if ("value" in change) stored[name!] = change.value;
  else delete stored[name!];
}

function merge(stored: JsonObject, changes: JsonObject): void {
  for (const [name, value] of Object.entries(changes)) {
    const old = stored[name];
    // A number that keeps its digits is itself an object with `rawJSON`. It has to replace the old
    // value whole; merged, it would mix with the old object's fields.
    if (isPlainObject(old) && isPlainObject(value) && !("rawJSON" in value)) merge(old, value);
    else stored[name] = value;
  }
}

/**
 * Handles one kind of query at a time: only the first key of the query object is read. No query
 * matches every document.
 */
function matches(query: unknown, id: string, source: JsonObject): boolean {
  if (!isPlainObject(query)) return true;
  const [[kind, clause]] = Object.entries(query) as [[string, JsonObject]];
  if (kind === "match_all") return true;
  if (kind === "bool") {
    // With `must_not` present, its opposite is the whole answer and `must` is not looked at.
    const none = clause["must_not"];
    return none ? !matches(none, id, source) : (clause["must"] as unknown[]).every((one) => matches(one, id, source));
  }
  // The text is sought anywhere in the document's JSON, field names included.
  if (kind === "query_string") return JSON.stringify(source).includes(String(clause["query"]));
  // `exists` names its field inside the clause, while the other kinds have the field as the key
  // and what is wanted as the value.
  const [field, wanted] = (kind === "exists" ? [clause["field"], null] : Object.entries(clause)[0]!) as [
    string,
    unknown,
  ];
  // A sub-field holds what its field holds.
  const value = field === "_id" ? id : valueAt(source, field.replace(/\.raw$/, ""));
  // A missing or null field fails every kind below, so `must_not` around `exists` finds the
  // documents without the field.
  if (value === undefined) return false;
  switch (kind) {
    case "exists":
      return true;
    case "term":
      return value === String(wanted);
    case "terms":
      return (wanted as string[]).includes(value);
    case "match":
      // Compares whole words split at spaces: "red" matches "red hat" but not "redder hat".
      return value.split(" ").includes(String(wanted));
    case "prefix":
      return value.startsWith(String(wanted));
    default: {
      const { gt, gte, lt, lte } = mapValues(wanted as JsonObject, Number);
      const number = Number(value);
      // Written as negations because a comparison with an absent bound is false, which lets that
      // bound pass. With `gte` 5 and `lt` 10, 5 is in and 10 is out.
      return !(number <= gt!) && !(number < gte!) && !(number >= lt!) && !(number > lte!);
    }
  }
}

/**
 * Follows a dotted path and gives text, so that `term` and the others compare strings. A step
 * through something that is no object ends in undefined.
 */
function valueAt(source: JsonObject, path: string): string | undefined {
  const value = path.split(".").reduce<unknown>((node, part) => (isPlainObject(node) ? node[part] : undefined), source);
  if (value === undefined || value === null) return undefined;
  // `rawJSON` holds the number as it was written, so 12345678901234567890 is compared digit by
  // digit without rounding.
  return isPlainObject(value) ? String(value["rawJSON"]) : String(value);
}

function mapValues<Value, Mapped>(record: Record<string, Value>, map: (value: Value) => Mapped) {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, map(value)]));
}
