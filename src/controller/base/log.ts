import type { Log } from "#lib/log.ts";

export const logToStandardError: Log = (message, error) => {
  const detail = error instanceof Error ? error.message : error;
  process.stderr.write(`[tarn-local controller] ${message}${detail === undefined ? "" : ` ${detail}`}\n`);
};

/** A log that can be called anywhere: without one, lines are dropped, and its own failure disturbs nothing. */
export function quietLog(log: Log | undefined): Log {
  return (message, error) => {
    try {
      log?.(message, error);
    } catch {}
  };
}
