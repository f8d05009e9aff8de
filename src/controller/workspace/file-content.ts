import { createHash, hash } from "node:crypto";
import type { Stats } from "node:fs";
import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { open } from "node:fs/promises";
import { contentHashes } from "../delivery/content-hashes.ts";
import { lstatIfPresent, safePath } from "./paths.ts";

/** Follows no link, and does not wait for the other end of a pipe. */
const READ_ORDINARY = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/**
 * Opens an ordinary file of a workspace; null when there is none. An agent may put a link in a folder's place between
 * the look at the path and the opening, so a file is given out only when the path still leads to it.
 */
export async function openInside(root: string, path: string): Promise<{ file: FileHandle; stat: Stats } | null> {
  const file = await openOrdinary(await safePath(root, path));
  if (!file) return null;
  let isInside = false;
  try {
    const stat = await file.stat();
    const found = await lstatIfPresent(await safePath(root, path));
    isInside = stat.isFile() && found?.ino === stat.ino && found.dev === stat.dev;
    return isInside ? { file, stat } : null;
  } finally {
    if (!isInside) await file.close();
  }
}

async function openOrdinary(path: string): Promise<FileHandle | null> {
  try {
    return await open(path, READ_ORDINARY);
  } catch (error) {
    // Nothing is there, or a link or a socket.
    if (["ENOENT", "ENOTDIR", "ELOOP", "ENXIO"].includes((error as NodeJS.ErrnoException).code!)) return null;
    throw error;
  }
}

/**
 * The SHA-256 of an ordinary file whose status was `stat`, taken at `statAt` or later. The file is read only when it
 * changed since the last time, and a small one at once: waiting for each of many takes ten times as long.
 */
export async function contentHash(path: string, stat: Stats, statAt: number): Promise<string> {
  const known = contentHashes.get(path, stat);
  if (known) return known;
  const found = (stat.size < buffer.length ? hashSmallFile(path) : null) ?? (await hashFile(path));
  contentHashes.set(path, stat, found, statAt);
  return found;
}

const buffer = Buffer.allocUnsafeSlow(1_048_576);

/** Null when the file is not that small. */
function hashSmallFile(path: string): string | null {
  const file = openSync(path, READ_ORDINARY);
  try {
    assertOrdinary(fstatSync(file), path);
    const length = readSync(file, buffer, 0, buffer.length, null);
    return length < buffer.length ? hash("sha256", buffer.subarray(0, length)) : null;
  } finally {
    closeSync(file);
  }
}

async function hashFile(path: string): Promise<string> {
  await using file = await open(path, READ_ORDINARY);
  assertOrdinary(await file.stat(), path);
  const digest = createHash("sha256");
  for await (const piece of file.createReadStream({ autoClose: false, highWaterMark: buffer.length }))
    digest.update(piece);
  return digest.digest("hex");
}

function assertOrdinary(stat: Stats, path: string): void {
  if (!stat.isFile()) throw new Error(`Not an ordinary file: ${path}`);
}
