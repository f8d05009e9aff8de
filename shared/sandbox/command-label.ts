/** On a container that runs a single command: the process that waits for it, and since when. */
export const COMMAND_LABEL = "com.tarn.local.command-of";

/** The beginning of such a container's name. */
export const COMMAND_PREFIX = "tarn-command-";

export function commandOf(pid: number, since: number): string {
  return `${pid}@${since}`;
}

export function readCommandOf(value: string): { pid: number; since: number } | null {
  const [, pid, since] = /^(\d+)@(\d+)$/.exec(value) ?? [];
  return pid && since ? { pid: Number(pid), since: Number(since) } : null;
}

/** In the environment of everything that a run's commands start, so that what outlives them can be found. */
export const COMMAND_VARIABLE = "TARN_COMMAND";
