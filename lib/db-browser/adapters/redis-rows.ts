import type { DbCell, DbRow } from "#shared/db-browser/types.ts";
import { parseKeepingDigits } from "./raw-json.ts";
import { redisQuote } from "./redis-quote.ts";
import type { RedisReply } from "./redis-replies.ts";
import { RedisError, RedisLine, redisInteger, redisReplies } from "./redis-replies.ts";

/** Of a list, set, sorted set or hash, a row has this many items. */
export const REDIS_VALUE_ITEM_CAP = 200;
const STREAM_ENTRY_CAP = 50;
/** A page may have no room for more of each. What lies above is so long that its cell is cut. */
const STRING_MAX_BYTES = 20_000;

/** With each type, the commands that tell its length and its value. */
export const REDIS_TYPES = {
  string: ["STRLEN", "GETRANGE"],
  hash: ["HLEN", "HSCAN"],
  list: ["LLEN", "LRANGE"],
  set: ["SCARD", "SRANDMEMBER"],
  zset: ["ZCARD", "ZRANGE"],
  stream: ["XLEN", "XRANGE"],
} as const;

export type RedisType = keyof typeof REDIS_TYPES;

export function isRedisType(type: unknown): type is RedisType {
  return typeof type === "string" && Object.hasOwn(REDIS_TYPES, type);
}

const ARGUMENTS: Record<string, string> = {
  // Each step looks at one place of the server's table, which may be ten times as large as what is in it.
  HSCAN: ` 0 COUNT ${REDIS_VALUE_ITEM_CAP * 10}`,
  // Of a set with fewer members it gives them all.
  SRANDMEMBER: ` ${REDIS_VALUE_ITEM_CAP}`,
  GETRANGE: ` 0 ${STRING_MAX_BYTES - 1}`,
  LRANGE: ` 0 ${REDIS_VALUE_ITEM_CAP - 1}`,
  ZRANGE: ` 0 ${REDIS_VALUE_ITEM_CAP - 1} WITHSCORES`,
  XRANGE: ` - + COUNT ${STREAM_ENTRY_CAP}`,
};
const ofTypes = Object.values(REDIS_TYPES);
/** Each key gets them all, whatever its type: those of other types answer with errors. */
const ROW_COMMANDS: readonly string[] = [
  ...["ECHO", "TYPE", "TTL"],
  ...ofTypes.map(([length]) => length),
  ...ofTypes.map(([, value]) => value),
];

/** Prints the commands that read the keys of the lines before. */
export const REDIS_ROW_COMMANDS_OF_KEYS = `while IFS= read -r key; do
  printf '%s\\n' ${ROW_COMMANDS.map((name) => `"${name} $key${ARGUMENTS[name] ?? ""}"`).join(" ")}
done`;

export function redisRowCommands(key: string): string[] {
  return ROW_COMMANDS.map((name) => `${name} ${redisQuote(key)}${ARGUMENTS[name] ?? ""}`);
}

export function parseRedisRows(stdout: string): DbRow[] {
  const all = redisReplies(stdout);
  // The client may print lines before the first reply.
  let start = 0;
  while ((all.length - start) % ROW_COMMANDS.length !== 0 && all[start] instanceof RedisLine) start++;
  const replies = all.slice(start);
  if (replies.length % ROW_COMMANDS.length !== 0) throw new Error("redis: could not read the key details.");
  const rows: DbRow[] = [];
  for (let at = 0; at < replies.length; at += ROW_COMMANDS.length) {
    const row = redisRow(replies.slice(at, at + ROW_COMMANDS.length));
    if (row) rows.push(row);
  }
  return rows;
}

/** Null for a key that went away meanwhile. */
function redisRow(replies: readonly RedisReply[]): DbRow | null {
  const reply = (command: string) => {
    const found = replies[ROW_COMMANDS.indexOf(command)];
    return found instanceof RedisError || found instanceof RedisLine ? undefined : found;
  };
  const [key, type] = [reply("ECHO"), reply("TYPE")];
  if (typeof key !== "string" || typeof type !== "string" || type === "none") return null;
  const [length, value] = isRedisType(type) ? REDIS_TYPES[type] : [];
  const size = length ? redisInteger(reply(length)) : null;
  return {
    key,
    type,
    ttl: redisInteger(reply("TTL")),
    length: size,
    value: value ? shownValue(type, reply(value) as DbCell | undefined, size) : null,
  };
}

function shownValue(type: string, value: DbCell | undefined, length: number | null): DbCell {
  if (type === "hash") return hashOf(value);
  if (Array.isArray(value)) return value.slice(0, REDIS_VALUE_ITEM_CAP);
  if (type !== "string") return value ?? null;
  // The last letter may have been cut through.
  if (typeof value === "string" && length !== null && length > STRING_MAX_BYTES) {
    const beginning = value.replace(/\ufffd{1,3}$/, "");
    return isText(beginning) ? beginning : { __bytes__: length };
  }
  if (typeof value === "string" && isText(value)) return /^\s*[[{]/.test(value) ? documentOf(value) : value;
  return length === null ? null : { __bytes__: length };
}

/** Each field with its value follows the cursor. */
function hashOf(scanned: DbCell | undefined): DbCell {
  const found = Array.isArray(scanned) ? scanned[1] : undefined;
  if (!Array.isArray(found)) return null;
  const fields = found.flatMap((field, at) => (at % 2 === 0 ? [[String(field), found[at + 1] ?? null]] : []));
  return Object.fromEntries(fields.slice(0, REDIS_VALUE_ITEM_CAP));
}

/** A document that would be another one when it is saved stays a text. */
function documentOf(text: string): DbCell {
  try {
    const document = JSON.parse(text);
    return JSON.stringify(parseKeepingDigits(text)) === JSON.stringify(document) ? document : text;
  } catch {
    return text;
  }
}

/** Bytes that are no text come as this character. */
export function isText(text: string): boolean {
  return !text.includes("\ufffd");
}
