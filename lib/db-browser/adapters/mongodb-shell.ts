import { parsedJson } from "#shared/parsed-json.ts";
import { shellSingleQuote } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import { isPlainObject } from "./elastic-documents.ts";
import type { DbOp } from "./types.ts";

const MONGO_URL_VAR = "TARN_MONGO_URL";
const MONGO_RESULT_START = "__TARN_MONGO__";
const MONGO_RESULT_END = "__TARN_MONGO_END__";
const MONGO_ERROR_KEY = "__tarn_error";
const MONGO_DEFAULT_DATABASE = "test";

/** Runs a program in the engine's shell. Its lines leave what they found in `__tarn_result`. */
export function mongoScriptOp(url: string, bodyLines: readonly string[]): DbOp {
  const script = `set -eu
export ${MONGO_URL_VAR}=${shellSingleQuote(url.trim())}
if ! command -v mongosh >/dev/null 2>&1; then
  nix-env -iA nixpkgs.mongosh </dev/null >/dev/null 2>&1 || true
  hash -r
fi
if ! command -v mongosh >/dev/null 2>&1; then
  echo "mongosh is not available in this workspace and could not be installed." >&2
  exit 127
fi
# With this variable the shell begins all that it says with a warning.
exec env -u NODE_TLS_REJECT_UNAUTHORIZED mongosh --quiet --norc --file /dev/stdin "$${MONGO_URL_VAR}"`;
  return { argv: ["bash", "-lc", script], stdin: mongoProgram(url, bodyLines) };
}

function mongoProgram(url: string, bodyLines: readonly string[]): string {
  const print = (json: string) => `print("${MONGO_RESULT_START}" + ${json} + "${MONGO_RESULT_END}");`;
  // Relaxed, the shell would round long numbers.
  return `try {
var __tarn_db = db.getSiblingDB(${mongoJsJson(mongoDatabaseName(url))});
var __tarn_result = null;
${bodyLines.join("\n")}
if (__tarn_result === undefined) __tarn_result = null;
${print("EJSON.stringify(__tarn_result, { relaxed: false })")}
} catch (__tarn_err) {
${print(`JSON.stringify({ ${MONGO_ERROR_KEY}: String((__tarn_err && __tarn_err.message) || __tarn_err) })`)}
}
`;
}

/** What the program left, as Extended JSON. */
export function parseMongoResult(stdout: string): unknown {
  const payload = readPayload(stdout);
  if (payload === undefined) throw new Error("mongodb: could not read the query result as JSON.");
  if (isPlainObject(payload) && MONGO_ERROR_KEY in payload) {
    const message = payload[MONGO_ERROR_KEY];
    throw new DbQueryError((typeof message === "string" && message.trim()) || "The database command failed.");
  }
  return payload;
}

/** What the program itself printed before. */
export function mongoPrinted(stdout: string): string {
  return stdout.slice(0, Math.max(0, stdout.indexOf(MONGO_RESULT_START))).trim();
}

function readPayload(stdout: string): unknown {
  const start = stdout.indexOf(MONGO_RESULT_START);
  const end = stdout.lastIndexOf(MONGO_RESULT_END);
  if (start !== -1 && end > start) return parsedJson(stdout.slice(start + MONGO_RESULT_START.length, end));
  for (const line of stdout.split("\n").reverse()) {
    const opening = line.trim().search(/[[{]/);
    const found = parsedJson(line) ?? (opening > 0 ? parsedJson(line.trim().slice(opening)) : undefined);
    if (found !== undefined) return found;
  }
  return undefined;
}

function mongoDatabaseName(url: string): string {
  const path = /^(?:mongodb(?:\+srv)?:\/\/)?[^/?#]*\/([^?#]*)/i.exec(url.trim())?.[1] ?? "";
  try {
    return decodeURIComponent(path) || MONGO_DEFAULT_DATABASE;
  } catch {
    return path;
  }
}

export function mongoCollectionName(name: string): string {
  if (name === "" || name.length > 255 || /[\0$]/.test(name)) {
    throw new DbQueryError(`Unsupported collection name: ${JSON.stringify(name)}`);
  }
  return name;
}

/** The collection, as the program reaches it. */
export function mongoCollectionExpr(name: string): string {
  return `__tarn_db.getCollection(${mongoJsJson(mongoCollectionName(name))})`;
}

/** A value as the program writes it. JSON allows two line breaks that a program may not hold. */
export function mongoJsJson(value: unknown): string {
  const json = JSON.stringify(value ?? null);
  return json.replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");
}

/** The same for Extended JSON, which becomes the ids, dates and numbers that it stands for, with all their digits. */
export function mongoEjson(value: unknown): string {
  return `EJSON.deserialize(${mongoJsJson(value)}, { relaxed: false })`;
}
