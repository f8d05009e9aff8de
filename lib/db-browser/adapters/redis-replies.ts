import type { DbCell } from "#shared/db-browser/types.ts";
import { parseExactJson } from "./json-payload.ts";

/** What redis-cli prints for one command. */
export type RedisReply = DbCell | RedisError | RedisLine | RedisReply[];

export class RedisError {
  readonly message: string;
  constructor(message: string) {
    this.message = message;
  }
}

/** A line that is no JSON: some replies are texts of several lines. */
export class RedisLine {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}

const ERROR_KEY = "__tarn_redis_error__";

/** redis-cli writes an error as `error:"…"`, also within a list, and an endless score as `inf`. Other texts stay. */
const NO_JSON = /error:("[^"\\]*(?:\\.[^"\\]*)*")|("[^"\\]*(?:\\.[^"\\]*)*")|([+-]?inf)\b/g;

export function redisReplies(stdout: string): RedisReply[] {
  return stdout
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "")
    .map(readReply);
}

function readReply(line: string): RedisReply {
  try {
    return parseExactJson(line) as DbCell;
  } catch {
    const json = line.replace(NO_JSON, (_all, error?: string, text?: string, score?: string) =>
      error ? `{"${ERROR_KEY}":${error}}` : (text ?? `"${score}"`),
    );
    try {
      return withErrors(parseExactJson(json) as DbCell);
    } catch {
      return new RedisLine(line);
    }
  }
}

function withErrors(reply: DbCell): RedisReply {
  if (Array.isArray(reply)) return reply.map(withErrors);
  if (typeof reply !== "object" || reply === null) return reply;
  const message = reply[ERROR_KEY];
  return typeof message === "string" ? new RedisError(message) : reply;
}

export function redisFirstError(replies: readonly RedisReply[]): string | null {
  for (const reply of replies) {
    const error = Array.isArray(reply) ? redisFirstError(reply) : reply instanceof RedisError ? reply.message : null;
    if (error !== null) return error;
  }
  return null;
}

export function redisInteger(reply: RedisReply | undefined): number | null {
  if (typeof reply === "string" && /^-?\d+$/.test(reply)) return Number(reply);
  return typeof reply === "number" && Number.isFinite(reply) ? Math.trunc(reply) : null;
}
