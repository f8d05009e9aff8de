import { setTimeout as delay } from "node:timers/promises";

/** Waits. Whoever waits for a sandbox keeps no process alive by it. */
export function pause(ms: number): Promise<void> {
  return delay(ms, undefined, { ref: false });
}

/** Does the work, and with `TARN_SANDBOX_TIMING` set writes how long it took. */
export async function timed<Result>(
  log: (line: string) => void,
  label: string,
  work: () => Promise<Result>,
): Promise<Result> {
  if (!process.env["TARN_SANDBOX_TIMING"]) return work();
  const start = performance.now();
  try {
    return await work();
  } finally {
    log(`timing ${label} ${Math.round(performance.now() - start)}ms`);
  }
}
