import type { DbCell, DbRowOp, DbRowValues, DbTableDescription } from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";
import type { ColumnEntry, MutatePlan } from "./mutate-plan.ts";
import { identityTerms, insertEntries, mutatePlan, patchEntries, replaceEntries } from "./mutate-plan.ts";
import { redisQuote } from "./redis-quote.ts";
import type { RedisType } from "./redis-rows.ts";
import { isText } from "./redis-rows.ts";

/** What one edit sends to the server. */
export interface RedisChange {
  /** The key's name. */
  key: string;
  /** The commands for a key of this type, or of any, which are done at once or not at all. */
  writes: { type?: RedisType; commands: RedisWrite[] }[];
  /** The value that a new one takes the place of, if the key still has it. */
  before?: DbCell;
}

/** The command, then its arguments as the client reads them. */
export type RedisWrite = readonly string[];

/** These follow from the value. */
const DERIVED_COLUMNS = ["type", "length"];

export function redisChanges(ops: readonly DbRowOp[], description: DbTableDescription): RedisChange[] {
  const plan = mutatePlan(description);
  return ops.map((op) => changeOf(op, plan));
}

/** The same as the person reads it before. Only the server knows the key's type: where it decides, nothing here runs. */
export function redisChangeText({ writes }: RedisChange): string {
  const [only, ...others] = writes;
  const text = (command: RedisWrite) => command.join(" ");
  if (only && others.length === 0) return only.commands.map(text).join("\n");
  return writes.flatMap(({ type, commands }) => commands.map((command) => `# ${type}: ${text(command)}`)).join("\n");
}

function changeOf(op: DbRowOp, plan: MutatePlan): RedisChange {
  if (op.op === "insert") {
    return { key: keyName(op.values["key"]), writes: [{ commands: [insertCommand(op.values, plan)] }] };
  }
  const key = keyName(identityTerms(plan, op.key)[0]?.value);
  if (op.op === "delete") return { key, writes: [{ commands: [["DEL", argument(key)]] }] };
  const entries =
    op.op === "update" ? updated(plan, op.patch) : replaceEntries(plan, op.key, withoutDerived(op.values));
  const edit = editOf(entries, "edited");
  const before = edit.value === undefined ? undefined : op.before?.["value"];
  const isWhole = before !== undefined && !isBytes(JSON.stringify(before));
  return { key, writes: writesOf(argument(key), edit), ...(isWhole && { before }) };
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

function insertCommand(values: DbRowValues, plan: MutatePlan): RedisWrite {
  const { key, type } = values;
  if (type && type !== "string") {
    throw new DbQueryError(`Only a string key can be created from the grid, not a ${textValue(type)}.`);
  }
  if (key === undefined || key === null) throw new DbQueryError("A new key needs a name.");
  const entries = insertEntries(plan, withoutDerived(values)).filter(({ column }) => column.name !== "key");
  const { ttl, value } = editOf(entries, "inserted");
  return ["SET", argument(keyName(key)), argument(value), "NX", ...(ttl ? ["EX", String(ttl)] : [])];
}

function keyName(key: DbCell | undefined): string {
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

function isBytes(text: string): boolean {
  return !isText(text) || /^\{"__bytes__":\d+\}$/.test(text);
}

/** What was shown of bytes that are no text must not take their place. */
function argument(value: DbCell | undefined): string {
  const text = textValue(value);
  if (isBytes(text)) {
    throw new DbQueryError("This key holds bytes that are no text, so they can't be saved here.");
  }
  return redisQuote(text);
}

/** How a value is written depends on the type that the key has. */
function writesOf(key: string, { ttl, value }: KeyEdit): RedisChange["writes"] {
  const expiry = ttl === undefined ? [] : [ttl === null ? ["PERSIST", key] : ["EXPIRE", key, String(ttl)]];
  if (value === undefined) return [{ commands: expiry }];
  const renew = (type: RedisType, command: string, args: readonly string[]) => ({
    type,
    commands: [["DEL", key], ...(args.length > 0 ? [[command, key, ...args]] : []), ...expiry],
  });
  const string = { type: "string" as const, commands: [["SET", key, argument(value)], ...expiry] };
  if (Array.isArray(value)) {
    const items = value.map((item) => argument(item));
    const pairs = value.map(scorePair).filter((pair) => pair !== null);
    return [
      string,
      renew("list", "RPUSH", items),
      renew("set", "SADD", items),
      ...(pairs.length === value.length ? [renew("zset", "ZADD", pairs.flat())] : []),
    ];
  }
  if (typeof value !== "object" || value === null) return [string];
  const fields = Object.entries(value).flatMap(([field, text]) => [argument(field), argument(text)]);
  return [string, renew("hash", "HSET", fields)];
}

/** The score and the member. The server reads fewer forms of a number, and refuses one only after the key is gone. */
function scorePair(item: DbCell): string[] | null {
  if (!Array.isArray(item) || item.length !== 2) return null;
  const [member, score] = item;
  if (typeof score === "string" && /^[+-]?inf$/.test(score)) return [score, argument(member)];
  const isNumber = typeof score === "number" || (typeof score === "string" && score.trim() !== "");
  return isNumber && Number.isFinite(Number(score)) ? [String(Number(score)), argument(member)] : null;
}
