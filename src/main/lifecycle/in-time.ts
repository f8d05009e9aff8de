/**
 * Waits for a step, though not for ever: false when it takes longer than its limit. The limit counts from before the
 * step begins, so that it is over before an equal one within the step.
 */
export async function inTime(limitMs: number, step: () => Promise<unknown>): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => late.resolve(false), limitMs).unref();
  try {
    return await Promise.race([step().then(() => true), late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
