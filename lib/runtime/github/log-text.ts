import { stripVTControlCharacters } from "node:util";
import { textEnd } from "#shared/cut-text.ts";

const TIME_STAMP = /^\d{4}-\d\d-\d\dT[\d:.]+Z\s/;
/** GitHub begins the line with it that tells why a job failed. */
const ERROR_MARKER = "##[error]";

/** A job's log without the times of its lines and its colours. */
export function cleanLog(raw: string): string {
  return stripVTControlCharacters(raw)
    .split("\n")
    .map((line) => line.replace(TIME_STAMP, "").trimEnd())
    .join("\n")
    .trimEnd();
}

/** What stands before the last error of a log; its end when it tells of none. What follows an error only tidies up. */
export function extractLogTail(raw: string, maxChars: number): { text: string; truncated: boolean } {
  const log = cleanLog(raw);
  if (log.length <= maxChars) return { text: log, truncated: false };
  const marker = log.lastIndexOf(ERROR_MARKER);
  const lineEnd = marker < 0 ? -1 : log.indexOf("\n", marker);
  const end = lineEnd < 0 ? log.length : lineEnd;
  let text = textEnd(log.slice(0, end), maxChars);
  if (end > maxChars) {
    const partEnd = text.indexOf("\n");
    text = `…[earlier log truncated]\n${partEnd > 0 ? text.slice(partEnd + 1) : text}`;
  }
  const omitted = log.length - end;
  if (omitted > 0) text += `\n…[${omitted} chars of later CI steps / teardown after the error omitted]`;
  return { text, truncated: true };
}
