import { execFile } from "node:child_process";
import { promisify } from "node:util";

const PS_TIMEOUT_MS = 3_000;
/** Start times are told in whole seconds, and clocks are set. */
const TOLERANCE_MS = 2_000;

/** Whether the process that had this id at the time `at` still runs. Another one may have got the id since. */
export async function stillRuns(pid: number, at: number): Promise<boolean> {
  if (!isTaken(pid)) return false;
  const options = { env: { ...process.env, LC_ALL: "C" }, timeout: PS_TIMEOUT_MS };
  try {
    const { stdout } = await promisify(execFile)("ps", ["-o", "lstart=", "-p", String(pid)], options);
    return Date.parse(stdout.trim()) <= at + TOLERANCE_MS;
  } catch {
    return isTaken(pid); // It may have ended while it was looked at.
  }
}

function isTaken(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // One of another user.
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
