/** As redis-cli writes and reads them between double quotes. */
export const REDIS_ESCAPES: Record<string, string> = {
  "\\": "\\\\",
  '"': '\\"',
  "\n": "\\n",
  "\r": "\\r",
  "\t": "\\t",
  "\x07": "\\a",
  "\b": "\\b",
};

/** An argument for a command line that redis-cli reads. */
export function redisQuote(text: string): string {
  return `"${text.replace(/[\x00-\x1f\x7f"\\]/g, redisEscape)}"`;
}

export function redisEscape(byte: string): string {
  return REDIS_ESCAPES[byte] ?? `\\x${byte.charCodeAt(0).toString(16).padStart(2, "0")}`;
}
