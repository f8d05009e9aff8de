import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { stripVTControlCharacters } from "node:util";
import { redactCredentials } from "./redact-credentials.ts";

const STDERR_TAIL_BYTES = 4_096;
const STDERR_EXCERPT_MAX = 300;
/** Long and with a digit: most likely a key or an id, which nobody needs to read. */
const OPAQUE_TOKEN = /\b(?=[\w-]*\d)[\w-]{24,}\b/g;

/** The end of an engine's standard error on one line, fit for a log; null when it wrote nothing that can be read. */
export const stderrExcerpt = (path: string): string | null => excerptOf(lastLines(path));

/** The same of an output that is at hand. */
export function excerptOf(output: string): string | null {
  const text = redactCredentials(stripVTControlCharacters(output)).replace(OPAQUE_TOKEN, "[REDACTED]");
  const lines = text.split("\n").map((line) => line.replace(/\s+/g, " ").trim());
  const excerpt = lines.filter((line) => line !== "").join(" | ");
  if (excerpt.length > STDERR_EXCERPT_MAX) return `…${excerpt.slice(1 - STDERR_EXCERPT_MAX)}`;
  return excerpt || null;
}

/** How a failure's log line quotes the excerpt. */
export const stderrNote = (excerpt: string | null) => (excerpt === null ? "" : ` Engine stderr: "${excerpt}"`);

/** How a failure's log line tells how the process ended. */
export function exitNote(exitCode: number | null | undefined): string {
  if (exitCode === undefined) return "exit code unknown";
  return exitCode === null ? "stopped by a signal" : `exit code ${exitCode}`;
}

function lastLines(path: string): string {
  try {
    const file = openSync(path, "r");
    try {
      const { size } = fstatSync(file);
      const start = Math.max(0, size - STDERR_TAIL_BYTES);
      const bytes = Buffer.alloc(size - start);
      readSync(file, bytes, 0, bytes.length, start);
      const text = bytes.toString();
      // The first line of a cut text is a part of one.
      return start === 0 ? text : text.slice(text.indexOf("\n") + 1 || text.length);
    } finally {
      closeSync(file);
    }
  } catch {
    return "";
  }
}
