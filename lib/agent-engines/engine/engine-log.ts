/**
 * Tells standard error what reached no caller. Of an error it tells only the message and the place: its other fields
 * can hold the prompt and the key of a request.
 */
export function engineLog(message: string, detail?: unknown): void {
  const text = detail instanceof Error ? (detail.stack ?? detail.message) : detail === undefined ? "" : String(detail);
  process.stderr.write(`${message}${text && ` ${text}`}\n`);
}
