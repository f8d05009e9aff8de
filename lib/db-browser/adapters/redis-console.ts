/*
 * Turns the text of a Redis console into lines for redis-cli, and the replies into a result to
 * show. Both directions parse the same text afresh, so they need the same text and mode for
 * replies and commands to match. In run mode, or when all commands only read, the lines go out as
 * typed. Otherwise one DBSIZE or EXISTS goes out in their place, and its integer becomes the count
 * of what would be affected.
 */
import type { DbCell, DbConsoleMode, DbRow } from "#shared/db-browser/types.ts";
import { DbQueryError, PartlyDone } from "../query-error.ts";
import { capConsoleRows } from "./console-shared.ts";
import { redisQuote } from "./redis-quote.ts";
import type { RedisReply } from "./redis-replies.ts";
import { RedisError, RedisLine, redisFirstError, redisInteger, redisReplies } from "./redis-replies.ts";
import { redisSplitArgs } from "./redis-text.ts";
import type { ParsedConsoleResult } from "./types.ts";

/**
 * An entry of two words admits that subcommand alone: CLIENT LIST is a read, CLIENT KILL is not.
 * What is missing here counts as a write, so outside run mode it is not sent.
 */
const READS = new Set([
  ...["GET", "MGET", "GETRANGE", "STRLEN", "GETBIT", "BITCOUNT", "BITPOS"],
  ...["HGET", "HGETALL", "HLEN", "HKEYS", "HVALS", "HEXISTS", "HMGET", "HSTRLEN", "HRANDFIELD", "HSCAN"],
  ...["LRANGE", "LLEN", "LINDEX", "LPOS"],
  ...[
    "SMEMBERS",
    "SCARD",
    "SISMEMBER",
    "SMISMEMBER",
    "SRANDMEMBER",
    "SINTER",
    "SINTERCARD",
    "SUNION",
    "SDIFF",
    "SSCAN",
  ],
  ...["ZRANGE", "ZREVRANGE", "ZRANGEBYSCORE", "ZREVRANGEBYSCORE", "ZSCORE", "ZMSCORE", "ZRANK", "ZREVRANK"],
  ...["ZCARD", "ZCOUNT", "ZLEXCOUNT", "ZSCAN", "XRANGE", "XREVRANGE", "XLEN"],
  ...["TTL", "PTTL", "EXPIRETIME", "PEXPIRETIME", "TYPE", "EXISTS", "KEYS", "SCAN", "RANDOMKEY"],
  ...["INFO", "DBSIZE", "PING", "ECHO", "OBJECT", "MEMORY", "CLIENT LIST", "CONFIG GET"],
]);
/**
 * These are matched by the first word alone and refused while parsing, before a line of the text
 * is sent.
 */
const NEVER_RETURN = new Set([
  ...["MONITOR", "SUBSCRIBE", "PSUBSCRIBE", "SSUBSCRIBE", "PSYNC", "SYNC", "BLPOP", "BRPOP", "BLMOVE", "BLMPOP"],
  ...["BRPOPLPUSH", "BZPOPMIN", "BZPOPMAX", "BZMPOP", "XREAD", "XREADGROUP", "WAIT", "WAITAOF", "SHUTDOWN", "DEBUG"],
  ...["SAVE", "BGSAVE", "BGREWRITEAOF", "SLAVEOF", "REPLICAOF", "CLUSTER", "FAILOVER", "RESET"],
]);
/** Their keys tell what they would touch. */
const EVERY_KEY = new Set(["DEL", "UNLINK"]);
/**
 * Further arguments are no keys to count: a TTL for EXPIRE, the new name for RENAME.
 */
const FIRST_KEY = new Set(["EXPIRE", "PERSIST", "RENAME"]);
const FLUSHES = new Set(["FLUSHDB", "FLUSHALL"]);
/** They answer with a cursor before the items. */
const SCANS = new Set(["SCAN", "HSCAN", "SSCAN", "ZSCAN"]);

interface RedisCommand {
  /**
   * This is what gets sent, as typed but for the outer blanks; the name and arguments serve to
   * classify it.
   */
  line: string;
  /** In capitals. */
  name: string;
  args: readonly string[];
  reads: boolean;
}

/** The commands that redis-cli gets. Null when none of them can be asked what it would do. */
export function redisConsoleCommands(text: string, mode: DbConsoleMode): string[] | null {
  const commands = parseCommands(text);
  if (mode === "run" || commands.every(({ reads }) => reads)) return commands.map(({ line }) => line);
  if (commands.some(({ name }) => FLUSHES.has(name))) return ["DBSIZE"];
  // EXISTS counts a key as often as it is named, so duplicates must go: DEL a and DEL a b ask for
  // EXISTS a b, which gives 2 at most and not 3.
  const keys = new Set(commands.flatMap(touchedKeys));
  return keys.size === 0 ? null : [["EXISTS", ...[...keys].map(redisQuote)].join(" ")];
}

function touchedKeys({ args, name }: RedisCommand): readonly string[] {
  if (EVERY_KEY.has(name)) return args;
  return FIRST_KEY.has(name) ? args.slice(0, 1) : [];
}

function parseCommands(text: string): RedisCommand[] {
  const lines = text.split("\n").map((line) => line.trim());
  // Skipping lines with # also keeps the variants for each key type that redisChangeText writes
  // from running.
  const commands = lines.filter((line) => line !== "" && !line.startsWith("#")).map(parseCommand);
  if (commands.length === 0) throw new DbQueryError("There is nothing to run.");
  return commands;
}

function parseCommand(line: string): RedisCommand {
  // A line that can't be split and one that splits into nothing end in the same error.
  const [first, ...args] = redisSplitArgs(line) ?? [];
  if (first === undefined) throw new DbQueryError(`That is not a command Redis can read: ${JSON.stringify(line)}`);
  const name = first.toUpperCase();
  if (NEVER_RETURN.has(name)) throw new DbQueryError(`${name} would never return, so this console does not run it.`);
  return {
    line,
    name,
    args,
    reads: READS.has(name) || READS.has(`${name} ${args[0]?.toUpperCase()}`),
  };
}

export function parseRedisConsole(stdout: string, text: string, mode: DbConsoleMode): ParsedConsoleResult {
  const commands = parseCommands(text);
  const replies = redisReplies(stdout);
  const error = redisFirstError(replies);
  const onlyReads = commands.every(({ reads }) => reads);
  if (error !== null) {
    // A script may have come far before it failed.
    const isOne = commands.length === 1 && !commands.some(({ name }) => /^(?:EVAL|FCALL)/.test(name));
    // SET a 1 followed by a failing command gives PartlyDone, as the first write may stand. A lone
    // SET, reads only, or a failed dry run give a plain Error.
    throw new (mode === "run" && !onlyReads && !isOne ? PartlyDone : Error)(`redis: ${error}`);
  }
  // Only the answer tells what a write did: one is the number of items that are left, another the one taken out.
  if (mode === "run" || onlyReads) return readResult(commands, replies);
  const isFlush = commands.some(({ name }) => FLUSHES.has(name));
  // The count falls back to 0 without an integer reply, and the tag tells that apart from a real
  // 0.
  const tag = isFlush ? "FLUSH" : redisConsoleCommands(text, mode) ? undefined : "no dry run for this command";
  return {
    kind: "affected",
    count: redisInteger(replies[0]) ?? 0,
    committed: false,
    ...(tag && { tag }),
  };
}

function readResult(
  [command, ...others]: readonly RedisCommand[],
  replies: readonly RedisReply[],
): ParsedConsoleResult {
  const [reply] = replies;
  // Such as INFO answers.
  if (replies.length > 0 && replies.every((line) => line instanceof RedisLine))
    return { kind: "raw", text: replies.map(({ text }) => text).join("\n") };
  // With several commands the replies are shown together as JSON, since a table could hold just
  // one of them.
  const rows = command && others.length === 0 ? readRows(command, reply) : null;
  if (rows) return { kind: "rows", columns: rows.columns, ...capConsoleRows(rows.rows) };
  const shown = replies.length > 1 ? replies.map(displayable) : displayable(reply ?? null);
  return { kind: "raw", text: JSON.stringify(shown, null, 2) };
}

function readRows({ name }: RedisCommand, reply: RedisReply | undefined): { columns: string[]; rows: DbRow[] } | null {
  if (Array.isArray(reply)) {
    // A SCAN reply of ["0", ["a", "b"]] gives the rows a and b, without the cursor.
    const items = SCANS.has(name) && Array.isArray(reply[1]) ? reply[1] : reply;
    return { columns: ["value"], rows: items.map((item) => ({ value: displayable(item) })) };
  }
  // A single number, text or null makes no table, and the caller then shows it as JSON.
  if (typeof reply !== "object" || reply === null || reply instanceof RedisLine || reply instanceof RedisError)
    return null;
  return { columns: ["field", "value"], rows: Object.entries(reply).map(([field, value]) => ({ field, value })) };
}

function displayable(reply: RedisReply): DbCell {
  if (Array.isArray(reply)) return reply.map(displayable);
  if (reply instanceof RedisError) return { error: reply.message };
  return reply instanceof RedisLine ? reply.text : reply;
}
