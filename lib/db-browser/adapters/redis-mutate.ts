import type { DbCell, DbRow, DbRowOp, DbRowValues, DbTableDescription } from "#shared/db-browser/types.ts";
import { shellSingleQuote } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import type { ColumnEntry, MutatePlan } from "./mutate-plan.ts";
import { identityTerms, insertEntries, mutatePlan, patchEntries, replaceEntries } from "./mutate-plan.ts";
import { redisPrintf } from "./redis-client.ts";
import { redisFirstError, redisReplies } from "./redis-replies.ts";
import { isText, parseRedisRows, REDIS_VALUE_ITEM_CAP, redisRowCommands } from "./redis-rows.ts";
import { redisQuote } from "./redis-text.ts";
import type { ParsedMutateResult } from "./types.ts";

const SECTION_MARKER = "__TARN_REDIS__";
const GONE = "That key no longer exists.";
const WRONG_SHAPE = "This key's type can't hold the value you entered.";
const TOO_LONG = `Only the first ${REDIS_VALUE_ITEM_CAP} items of this key are shown, so its value can't be replaced here.`;

/** These follow from the value. */
const DERIVED_COLUMNS = ["type", "length"];

/** The script does one edit after the other, each at once or not at all, and ends at the first that fails. */
export function redisMutateScript(ops: readonly DbRowOp[], description: DbTableDescription): string {
  const plan = mutatePlan(description);
  const edits = ops.map((op, index) => `echo '${SECTION_MARKER} w${index}'\n${editScript(op, index, plan)}`);
  // What an edit did is told by its output: a client that fails must not end the script before it.
  return `set +e\n${edits.join("\n")}\nexit 0`;
}

function editScript(op: DbRowOp, index: number, plan: MutatePlan): string {
  if (op.op === "delete") return `${transaction([`DEL ${keyOf(plan, op.key)}`])}\n${gate("[1]")}`;
  const readBack = (key: DbCell | undefined) =>
    `echo '${SECTION_MARKER} r${index}'\n${redisPrintf(redisRowCommands(keyText(key)))} | cli`;
  if (op.op === "insert") {
    return `${transaction([insertCommand(op.values, plan)])}\n${gate('["OK"]')}\n${readBack(op.values["key"])}`;
  }
  const key = keyOf(plan, op.key);
  const entries =
    op.op === "update" ? updated(plan, op.patch) : replaceEntries(plan, op.key, withoutDerived(op.values));
  return `${writeScript(key, editOf(entries, "edited"))}\n${gate("[")}\n${readBack(op.key["key"])}`;
}

interface KeyEdit {
  value?: DbCell;
  /** Null takes the expiry away. */
  ttl?: number | null;
}

function updated(plan: MutatePlan, patch: DbRowValues): ColumnEntry[] {
  const derived = DERIVED_COLUMNS.find((column) => Object.hasOwn(patch, column));
  if (derived) throw new DbQueryError(`A key's ${derived} follows from its value and can't be edited directly.`);
  return patchEntries(plan, patch);
}

function withoutDerived(values: DbRowValues): DbRowValues {
  return Object.fromEntries(Object.entries(values).filter(([name]) => !DERIVED_COLUMNS.includes(name)));
}

function editOf(entries: readonly ColumnEntry[], what: "edited" | "inserted"): KeyEdit {
  const edit: KeyEdit = {};
  for (const { column, value } of entries) {
    if (column.name === "value") edit.value = value;
    else if (column.name === "ttl") edit.ttl = ttlSeconds(value);
    else throw new DbQueryError(`Only a key's value and TTL can be ${what}: ${JSON.stringify(column.name)}`);
  }
  return edit;
}

function insertCommand(values: DbRowValues, plan: MutatePlan): string {
  const { key, type } = values;
  if (type && type !== "string") {
    throw new DbQueryError(`Only a string key can be created from the grid, not a ${textValue(type)}.`);
  }
  if (key === undefined || key === null) throw new DbQueryError("A new key needs a name.");
  const entries = insertEntries(plan, withoutDerived(values)).filter(({ column }) => column.name !== "key");
  const { ttl, value } = editOf(entries, "inserted");
  return `SET ${keyOf(plan, { key })} ${argument(value)} NX${ttl ? ` EX ${ttl}` : ""}`;
}

function keyOf(plan: MutatePlan, key: DbRow): string {
  return argument(keyText(identityTerms(plan, key)[0]?.value));
}

function keyText(key: DbCell | undefined): string {
  const text = typeof key === "number" || typeof key === "boolean" ? String(key) : key;
  if (typeof text !== "string" || text === "") throw new DbQueryError("A Redis key must be a non-empty string.");
  return text;
}

/** The server has far to go to this, and refuses what lies beyond its last date only after the value is written. */
const MAX_TTL = 1e12;

function ttlSeconds(value: DbCell): number | null {
  if (value === null || (typeof value === "string" && value.trim() === "")) return null;
  const seconds = typeof value === "string" || typeof value === "number" ? Math.trunc(Number(value)) : Number.NaN;
  if (!(seconds <= MAX_TTL)) throw new DbQueryError(`A TTL is a number of seconds: ${JSON.stringify(value)}`);
  return seconds > 0 ? seconds : null;
}

function textValue(value: DbCell | undefined): string {
  if (value === null || value === undefined) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
}

/** What was shown of bytes that are no text must not take their place. */
function argument(value: DbCell | undefined): string {
  const text = textValue(value);
  if (!isText(text) || /^\{"__bytes__":\d+\}$/.test(text)) {
    throw new DbQueryError("This key holds bytes that are no text, so they can't be saved here.");
  }
  return redisQuote(text);
}

/** Leaves in `out` what the commands answered, all of them done at once or none. */
function transaction(commands: readonly string[]): string {
  return `out=$(${redisPrintf(["MULTI", ...commands, "EXEC"])} | cli)`;
}

/** Ends the script unless the edit succeeded. */
function gate(success: string): string {
  return `printf '%s\\n' "$out"\ncase "$out" in *error:*) exit 0 ;; *${shellSingleQuote(success)}*) ;; *) exit 0 ;; esac`;
}

function failure(message: string): string {
  return `out=${shellSingleQuote(`error:${JSON.stringify(message)}`)}`;
}

/** How a value is written depends on the type that the key has now. */
function writeScript(key: string, { ttl, value }: KeyEdit): string {
  const expiry = ttl === undefined ? [] : [ttl === null ? `PERSIST ${key}` : `EXPIRE ${key} ${ttl}`];
  const branches =
    value === undefined
      ? [`*) ${transaction(expiry)} ;;`]
      : [...valueBranches(key, value, expiry), `*) ${failure(WRONG_SHAPE)} ;;`];
  return `type=$(${redisPrintf([`TYPE ${key}`])} | cli)
case "$type" in
'"none"') ${failure(GONE)} ;;
error:* | "") out=$type ;;
${branches.join("\n")}
esac`;
}

function valueBranches(key: string, value: DbCell, expiry: readonly string[]): string[] {
  const branch = (type: string, write: string) => `'"${type}"') ${write} ;;`;
  const renew = (command: string, args: readonly string[]) =>
    transaction([`DEL ${key}`, ...(args.length > 0 ? [`${command} ${key} ${args.join(" ")}`] : []), ...expiry]);
  const renewItems = (length: string, command: string, args: readonly string[]) =>
    `if [ "$(${redisPrintf([`${length} ${key}`])} | cli)" -le ${REDIS_VALUE_ITEM_CAP} ]; then ${renew(command, args)}
else ${failure(TOO_LONG)}; fi`;

  const branches = [branch("string", transaction([`SET ${key} ${argument(value)}`, ...expiry]))];
  if (Array.isArray(value)) {
    branches.push(branch("list", renewItems("LLEN", "RPUSH", value.map(argument))));
    branches.push(branch("set", renewItems("SCARD", "SADD", value.map(argument))));
    const pairs = value.map(scorePair);
    if (pairs.every((pair) => pair !== null)) branches.push(branch("zset", renewItems("ZCARD", "ZADD", pairs)));
  } else if (typeof value === "object" && value !== null) {
    const fields = Object.entries(value).map(([field, text]) => `${argument(field)} ${argument(text)}`);
    branches.push(branch("hash", renew("HSET", fields)));
  }
  return branches;
}

/** The score and the member. The server reads fewer forms of a number, and refuses one only after the key is gone. */
function scorePair(item: DbCell): string | null {
  if (!Array.isArray(item) || item.length !== 2) return null;
  const [member, score] = item;
  if (typeof score === "string" && /^[+-]?inf$/.test(score)) return `${score} ${argument(member)}`;
  const isNumber = typeof score === "number" || (typeof score === "string" && score.trim() !== "");
  return isNumber && Number.isFinite(Number(score)) ? `${Number(score)} ${argument(member)}` : null;
}

export function parseRedisMutate(stdout: string, ops: readonly DbRowOp[]): ParsedMutateResult {
  const sections = redisSections(stdout);
  const result: ParsedMutateResult = {
    updated: [],
    deleted: [],
    inserted: [],
  };
  for (const [index, op] of ops.entries()) {
    const message = writeFailure(op, sections.get(`w${index}`));
    if (message) return { ...result, failed: { index, message } };
    if (op.op === "delete") {
      result.deleted.push(op.key);
      continue;
    }
    const key = op.op === "insert" ? { key: op.values["key"] ?? null } : op.key;
    const row = readBackRow(sections.get(`r${index}`)) ?? key;
    if (op.op === "insert") result.inserted.push(row);
    else if (op.op === "update") result.updated.push({ key, row });
    else {
      result.replaced ??= [];
      result.replaced.push({ key, row });
    }
  }
  return result;
}

function redisSections(stdout: string): Map<string, string> {
  const [, ...sections] = `\n${stdout}`.split(`\n${SECTION_MARKER} `);
  return new Map(sections.map((section) => [/^\w+/.exec(section)?.[0] ?? "", section.replace(/^.*\n?/, "")]));
}

/** Null for an edit that was done. */
function writeFailure({ op }: DbRowOp, section: string | undefined): string | null {
  if (section === undefined) return "This change was not attempted.";
  const replies = redisReplies(section);
  const error = redisFirstError(replies);
  if (error !== null) return error;
  const done = replies.findLast(Array.isArray);
  if (!done) return "Redis did not answer this change.";
  if (op === "delete" && done[0] !== 1) return GONE;
  return op === "insert" && done[0] !== "OK" ? "A key with that name already exists." : null;
}

/** The change is made by then, so a row that can't be read is no failure. */
function readBackRow(section: string | undefined): DbRow | undefined {
  try {
    return parseRedisRows(section ?? "")[0];
  } catch {
    return undefined;
  }
}
