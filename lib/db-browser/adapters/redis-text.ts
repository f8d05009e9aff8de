import { REDIS_ESCAPES, redisEscape } from "./redis-quote.ts";

const ESCAPED: Record<string, string> = Object.fromEntries(
  Object.entries(REDIS_ESCAPES).map(([byte, pair]) => [pair, byte]),
);

/** A text as redis-cli prints it within a key: only ASCII stands for itself. */
export function redisScanRepr(text: string): string {
  return Buffer.from(text)
    .toString("latin1")
    .replace(/[^ -~]|["\\]/g, redisEscape);
}

/** The arguments of a command line by redis-cli's own rules. Null for a line that it can't read. */
export function redisSplitArgs(line: string): string[] | null {
  const bytes = Buffer.from(line).toString("latin1");
  const args: string[] = [];
  const blank = /[ \t\n\v\f\r]*/y;
  // The text before a quote is a part of the same argument, and after a quote it ends.
  const arg = /([^ \t\n\v\f\r"']*)(?:"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)')?(?=[ \t\n\v\f\r]|$)/sy;
  for (let at = 0; ; at = arg.lastIndex) {
    blank.lastIndex = at;
    blank.exec(bytes);
    arg.lastIndex = blank.lastIndex;
    if (arg.lastIndex === bytes.length) return args;
    const found = arg.exec(bytes);
    if (!found) return null;
    const [, plain = "", double = "", single = ""] = found;
    const read = plain + double.replace(/\\x[\da-f]{2}|\\./gis, readEscape) + single.replaceAll("\\'", "'");
    args.push(Buffer.from(read, "latin1").toString());
  }
}

function readEscape(escaped: string): string {
  if (escaped.length > 2) return String.fromCharCode(Number.parseInt(escaped.slice(2), 16));
  return ESCAPED[escaped] ?? escaped.charAt(1);
}

/** The one argument of a line. */
export function redisUnquote(line: string): string | null {
  const args = redisSplitArgs(line);
  return args?.length === 1 ? (args[0] ?? null) : null;
}

/** A text that a pattern of the server takes as it is. */
export function redisGlobEscape(text: string): string {
  return text.replace(/[\\*?[\]]/g, "\\$&");
}

/** The same for the regular expressions of `grep -E`. */
export function redisEreEscape(text: string): string {
  return text.replace(/[\\.[\]{}()*+?^$|]/g, "\\$&");
}
