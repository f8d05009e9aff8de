import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { runsEngine } from "#lib/desktop-agent/engine-process.ts";
import { endGroup } from "./end-group.ts";

/** Where controllers keep the record of each engine, at whatever depth a test has its data. */
const RECORDS = ["", "*/", "*/*/", "*/*/*/"].map((depth) => `${depth}engine-runs/*/meta.json`);

/** Ends the engines of all controllers whose data the folder holds. They outlive a controller that is killed. */
export function endEnginesOf(folder: string): void {
  for (const record of globSync(RECORDS, { cwd: folder })) {
    const { pid, done } = readRecord(join(folder, record));
    // The process may have ended unseen, and another one have its number.
    if (!done && runsEngine(pid, "engine.cjs")) endGroup(pid);
  }
}

/** Other tests that begin just now remove the same folders. */
function readRecord(path: string): { pid: number; done: boolean } {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { pid: 0, done: true };
    throw error;
  }
}
