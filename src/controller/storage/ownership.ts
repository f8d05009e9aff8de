import { execFile } from "node:child_process";
import { hash, randomUUID } from "node:crypto";
import { lstatSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { uptime } from "node:os";
import { promisify } from "node:util";
import type { Connection } from "./connection.ts";
import { hasColumn } from "./migrations/columns.ts";

const PS_TIMEOUT_MS = 3_000;

/** The controller process that has a database to itself. */
type Owner = { token: string; pid: number };

/** The owner on record, which may be long gone. */
export function recordedOwner(sqlite: Connection): Owner | null {
  if (!hasColumn(sqlite, "controller_owner", "pid")) return null;
  const owner = sqlite.prepare("SELECT token, pid FROM controller_owner WHERE id = 1").get();
  return (owner as Owner | undefined) ?? null;
}

/**
 * A token for the owner that this process becomes. It says when the process began, since another process may get the
 * same id later: a UUID of the kind that is free to mean something (version 8), random but for its last group.
 */
export async function newOwnerToken(): Promise<string> {
  const random = randomUUID();
  const start = await processStart(process.pid);
  return start ? `${random.slice(0, 14)}8${random.slice(15, 24)}${startMark(start)}` : random;
}

/** Whether the owner's process still runs. Only what is known to be gone counts as gone. */
export async function isLiveOwner({ token, pid }: Owner, databasePath: string): Promise<boolean> {
  if (!writtenSinceBoot(databasePath) || !isTaken(pid)) return false;
  const tellsStart = token[14] === "8";
  const start = tellsStart && (await processStart(pid));
  // A short-lived process that has the id by now may end while it is looked at.
  return start ? token.endsWith(startMark(start)) : isTaken(pid);
}

function startMark(start: string): string {
  return hash("sha256", start).slice(0, 12);
}

/** When the process with this id began, in the system's own words; null when it can't be told. */
async function processStart(pid: number): Promise<string | null> {
  try {
    if (process.platform === "linux") {
      // Counted from the machine's start, so that no change of its clock matters. The program's name may hold blanks.
      const stat = await readFile(`/proc/${pid}/stat`, "utf8");
      return stat.slice(stat.lastIndexOf(")") + 2).split(" ")[19]!;
    }
    const options = { env: { PATH: process.env["PATH"], LC_ALL: "C", TZ: "UTC" }, timeout: PS_TIMEOUT_MS };
    const { stdout } = await promisify(execFile)("ps", ["-o", "lstart=", "-p", String(pid)], options);
    return stdout.trim() || null;
  } catch {
    return null;
  }
}

/** If not, the owner went down with the machine, whatever process has its id by now. */
function writtenSinceBoot(path: string): boolean {
  const bootedAt = Date.now() - uptime() * 1000;
  return [path, `${path}-wal`].some((name) => {
    const file = lstatSync(name, { throwIfNoEntry: false });
    // Connecting makes an empty write-ahead log where none is left.
    return file !== undefined && file.size > 0 && file.mtimeMs >= bootedAt;
  });
}

function isTaken(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ESRCH") return false;
    // A process of another user holds the id.
    if (code === "EPERM") return true;
    throw error;
  }
}
