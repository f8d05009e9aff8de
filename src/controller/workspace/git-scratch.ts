import { existsSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeWithThisProcess } from "#lib/runtime/process-keeper.ts";

let folder: string | null = null;

/** This process's folder for the Git data that it makes. It goes when the process does. */
export function gitScratch(): string {
  // A Mac clears away temporary folders that lie unused for days.
  if (!folder || !existsSync(folder)) {
    folder = mkdtempSync(join(tmpdir(), `tarnwick-git-${process.pid}-`));
    removeWithThisProcess(folder);
  }
  return folder;
}
