export type SetupOutcome = { state: "succeeded" | "incomplete" | "not-run" } | { state: "failed"; exitCode: number };

/** Closes a setup in its log: when it ended, its exit code, and how many milliseconds it took. */
export const SETUP_END_MARKER = /^@@TWK_SETUP_END \d+ (\d+) (\d+)$/m;

/** How the setup that wrote this log ended last; "incomplete" when the log does not tell. */
export function setupOutcome(log: string): SetupOutcome {
  const last = [...log.matchAll(new RegExp(SETUP_END_MARKER, "gm"))].at(-1);
  if (!last) return { state: log.trim() ? "incomplete" : "not-run" };
  const exitCode = Number(last[1]);
  return exitCode > 0 ? { state: "failed", exitCode } : { state: "succeeded" };
}
