import type { DbCell, DbRow, DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { shellSingleQuote } from "../identifiers.ts";
import { CHANGED_MEANWHILE } from "./document-changes.ts";
import type { RedisChange, RedisWrite } from "./redis-changes.ts";
import { redisChanges } from "./redis-changes.ts";
import { redisPrintf } from "./redis-client.ts";
import { REDIS_VALUE_DIFFERS, redisWriteIfSame } from "./redis-guard.ts";
import { redisQuote } from "./redis-quote.ts";
import { redisFirstError, redisReplies } from "./redis-replies.ts";
import type { RedisType } from "./redis-rows.ts";
import { parseRedisRows, REDIS_TYPES, REDIS_VALUE_ITEM_CAP, redisRowCommands } from "./redis-rows.ts";
import type { ParsedMutateResult } from "./types.ts";

const SECTION_MARKER = "__TARN_REDIS__";
const GONE = "That key no longer exists.";
const WRONG_SHAPE = "This key's type can't hold the value you entered.";
const TOO_LONG = `Only the first ${REDIS_VALUE_ITEM_CAP} items of this key are shown, so its value can't be replaced here.`;

/** The script does one edit after the other, each at once or not at all, and ends at the first that fails. */
export function redisMutateScript(ops: readonly DbRowOp[], description: DbTableDescription): string {
  const edits = redisChanges(ops, description).map(
    (change, index) => `echo '${SECTION_MARKER} w${index}'\n${editScript(ops[index]?.op, change, index)}`,
  );
  // What an edit did is told by its output: a client that fails must not end the script before it.
  return `set +e\n${edits.join("\n")}\nexit 0`;
}

function editScript(op: DbRowOp["op"] | undefined, change: RedisChange, index: number): string {
  const commands = change.writes[0]?.commands ?? [];
  if (op === "delete") return `${transaction(commands)}\n${gate("[1]")}`;
  const write =
    op === "insert" ? `${transaction(commands)}\n${gate('["OK"]')}` : `${writeByType(change)}\n${gate("[")}`;
  return `${write}\necho '${SECTION_MARKER} r${index}'\n${redisPrintf(redisRowCommands(change.key))} | cli`;
}

/** Leaves in `out` what the commands answered, all of them done at once or none. */
function transaction(commands: readonly RedisWrite[]): string {
  const lines = commands.map((command) => command.join(" "));
  return `out=$(${redisPrintf(["MULTI", ...lines, "EXEC"])} | cli)`;
}

/** Ends the script unless the edit succeeded. */
function gate(success: string): string {
  return `printf '%s\\n' "$out"\ncase "$out" in *error:*) exit 0 ;; *${shellSingleQuote(success)}*) ;; *) exit 0 ;; esac`;
}

function failure(message: string): string {
  return `out=${shellSingleQuote(`error:${JSON.stringify(message)}`)}`;
}

/** The same, if the key still has the value that the person saw. */
function guardedWrite(key: string, type: RedisType, before: DbCell, commands: readonly RedisWrite[]): string {
  const line = redisWriteIfSame(key, type, before, commands);
  return `out=$(${redisPrintf([line])} | cli); [ "$out" != ${REDIS_VALUE_DIFFERS} ] || ${failure(CHANGED_MEANWHILE)}`;
}

function writeByType({ key, writes, before }: RedisChange): string {
  const ask = (command: string) => `$(${redisPrintf([`${command} ${redisQuote(key)}`])} | cli)`;
  const branches = writes.map(({ type, commands }) => {
    if (type === undefined) return `*) ${transaction(commands)} ;;`;
    const write = before === undefined ? transaction(commands) : guardedWrite(key, type, before, commands);
    if (type === "string") return `'"${type}"') ${write} ;;`;
    const isShown = `[ "${ask(REDIS_TYPES[type][0])}" -le ${REDIS_VALUE_ITEM_CAP} ]`;
    return `'"${type}"') if ${isShown}; then ${write}; else ${failure(TOO_LONG)}; fi ;;`;
  });
  return `type=${ask("TYPE")}
case "$type" in
'"none"') ${failure(GONE)} ;;
error:* | "") out=$type ;;
${branches.join("\n")}
*) ${failure(WRONG_SHAPE)} ;;
esac`;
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
