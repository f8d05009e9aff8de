const POLL_MS = 100;

export const sleep = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/** The first thing that the check finds, or null when the time is up. What it throws means "not yet". */
export async function waitFor<Found>(
  check: (elapsed: number) => Found | false | null | undefined,
  timeout: number,
  signal: AbortSignal,
): Promise<Found | null> {
  const start = Date.now();
  for (;;) {
    signal.throwIfAborted();
    const elapsed = Date.now() - start;
    try {
      const found = check(elapsed);
      if (found) return found;
    } catch {
      // An element may still appear.
    }
    if (elapsed >= timeout) return null;
    await sleep(POLL_MS);
  }
}

/** A number that a step may leave out, within its limits. */
export function within(
  given: number | undefined,
  { otherwise, min, max }: Record<"otherwise" | "min" | "max", number>,
) {
  return Math.min(Math.max(Number(given) || otherwise, min), max);
}
