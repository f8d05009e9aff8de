import type { Run } from "./run.ts";

/** How runs end in a backup that is made while they work, and only there. */
export const CUT_BY_BACKUP = "A backup was made while this run was at work. Retry to run it again.";
/** The ends of runs that only the application itself has brought about. */
export const QUIT_ENDINGS: readonly (string | null)[] = [
  CUT_BY_BACKUP,
  "Tarnwick quit before this run started.",
  "Tarnwick quit before this run finished.",
  "Tarnwick closed before this run started. Retry to run it.",
];

/** A prompt of the system that ends the application each time must not begin forever. */
export const MOST_STARTS = 3;

/** Whether a prompt that the system wrote never started because the application ended. A backup's copy stays as it is. */
export function isAutomationCutBeforeStart({ errorMessage, promptOrigin, startedAt, status }: Run): boolean {
  const wasCut = status === "error" && errorMessage !== CUT_BY_BACKUP && QUIT_ENDINGS.includes(errorMessage);
  return wasCut && promptOrigin === "automation" && !startedAt;
}
