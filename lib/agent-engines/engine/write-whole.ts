import { writeSync } from "node:fs";

const LOOK_AGAIN_MS = 250;
const pause = new Int32Array(new SharedArrayBuffer(4));

/**
 * Writes all of it, however long the disk stays full. The process stands still meanwhile, and its agent with it: going
 * on would lose what the agent does, and ending would lose the run.
 */
export function writeWhole(file: number, bytes: Buffer): void {
  for (let written = 0; written < bytes.length; ) {
    try {
      written += writeSync(file, bytes, written);
    } catch (error) {
      if (!isDiskFull(error)) throw error;
      Atomics.wait(pause, 0, 0, LOOK_AGAIN_MS);
    }
  }
}

function isDiskFull(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "ENOSPC" || code === "EDQUOT";
}
