import { existsSync, mkdtempSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { OWN_FOLDER } from "#lib/agent-engines/own-folder.ts";
import { removeWithThisProcess } from "#lib/runtime/process-keeper.ts";
import { stillRuns } from "#lib/runtime/still-runs.ts";
import { lstatIfPresent } from "../../base/paths.ts";

const PREFIX = "tarnwick-git-";
const GIT_FOLDER = new RegExp(`^${PREFIX}(\\d+)-`);

let folder: string | null = null;

/** This process's folder for the Git data that it makes. It goes when the process does. */
export function gitScratch(): string {
  // A Mac clears away temporary folders that lie unused for days.
  if (!folder || !existsSync(folder)) {
    folder = mkdtempSync(join(tmpdir(), `${PREFIX}${process.pid}-`));
    removeWithThisProcess(folder);
  }
  return folder;
}

/** Removes the folders whose processes were killed, since those may hold copies of the person's files. */
export async function removeAbandonedScratch(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const pid = Number((GIT_FOLDER.exec(name) ?? OWN_FOLDER.exec(name))?.[1]);
    if (!pid) continue;
    const path = join(tmpdir(), name);
    const found = await lstatIfPresent(path);
    // On a shared machine the folder is for everybody's temporary files.
    if (found?.isDirectory() && found.uid === process.getuid!() && !(await stillRuns(pid, found.mtimeMs)))
      // An agent may outlive its controller for a moment, and write on. The next start tries again.
      await rm(path, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}
