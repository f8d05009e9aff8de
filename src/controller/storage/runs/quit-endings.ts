/** The ends of runs that only the application's own quit has brought about. */
export const QUIT_ENDINGS: readonly (string | null)[] = [
  "Tarnwick quit before this run started.",
  "Tarnwick quit before this run finished.",
  "Tarnwick closed before this run started. Retry to run it.",
];
