import type { Log } from "#lib/log.ts";

/** Writes one line to standard error, with the error's own message when there is one. */
export const log: Log = (message, error) => {
  process.stderr.write(`${logLine(message, error)}\n`);
};

export function logLine(message: string, error?: unknown): string {
  const detail = error instanceof Error ? error.message : error;
  return `[tarn-local] ${message}${detail === undefined ? "" : ` ${detail}`}`.replaceAll(/\s*\n\s*/g, " ");
}
