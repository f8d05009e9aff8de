/** Below it a number counts seconds since the epoch, above it milliseconds. */
const FIRST_MILLISECONDS = 1_000_000_000_000;

/** When a limit is lifted, in whole milliseconds; now, when the provider does not say. */
export function resetInstant(resetsAt: number | undefined, now: number): number {
  if (!resetsAt || resetsAt <= 0) return now;
  return Math.round(resetsAt < FIRST_MILLISECONDS ? resetsAt * 1_000 : resetsAt);
}
