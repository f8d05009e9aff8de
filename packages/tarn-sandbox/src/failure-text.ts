const MAX_REASON = 200;

/** What kind of failure it was, for a line of the log that must hold nothing of what was at work. */
export function kindOf(error: unknown): string {
  return error instanceof Error && error.name ? error.name : "error";
}

/** The beginning of what a failure says. */
export function reasonOf(error: unknown, max = MAX_REASON): string {
  const message = error instanceof Error ? error.message : "";
  return message ? message.slice(0, max) : "error";
}
