import { inTime } from "#shared/waiting.ts";

/**
 * Whether a step ends within its limit. That counts from before the step begins, so that it is over before an equal one
 * within the step.
 */
export function endsInTime(limitMs: number, step: () => Promise<unknown>): Promise<boolean> {
  const work = Promise.withResolvers<boolean>();
  const ended = inTime(work.promise, limitMs, () => false);
  work.resolve(step().then(() => true));
  return ended;
}
