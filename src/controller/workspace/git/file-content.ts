import { isUtf8 } from "node:buffer";
import { createHash, hash } from "node:crypto";
import type { Stats } from "node:fs";
import { closeSync, fstatSync, lstatSync, openSync, readSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { open } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { WORKSPACE_TEXT_FILE_LIMIT } from "#shared/workspace/file-limits.ts";
import { READ_ORDINARY, safePath } from "../../base/paths.ts";
import { contentHashes } from "./content-hashes.ts";

/** Null in place of a path that the rules refuse, above all because a link is on the way. */
export async function unlessRefused(path: Promise<string>): Promise<string | null> {
  try {
    return await path;
  } catch (error) {
    // The file system's own failures have a code.
    if ((error as NodeJS.ErrnoException).code) throw error;
    return null;
  }
}

/**
 * Looks at an entry of a workspace by its name in its own folder, whatever a program puts in the place of the folders on
 * the way. It must not wait. Null when no ordinary folder leads there, or nothing is there.
 */
export function lookInside<Result>(root: string, path: string, look: (name: string) => Result): Result | null {
  try {
    return inPinnedFolder(root, dirname(path), () => look(basename(path)));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // The refusal of a link has none.
    if (code === undefined || NOTHING_TO_OPEN.includes(code)) return null;
    throw error;
  }
}

/**
 * Opens an ordinary file of a workspace; null when there is none. An agent may put a link in a folder's place at any
 * moment, so a file is given out only when it is the one that lies inside.
 */
export async function openInside(root: string, path: string): Promise<{ file: FileHandle; stat: Stats } | null> {
  const full = await unlessRefused(safePath(root, path));
  const file = full && (await openOrdinary(full));
  if (!file) return null;
  let isInside = false;
  try {
    const stat = await file.stat();
    const found = lookInside(root, path, (name) => lstatSync(name));
    isInside = stat.isFile() && found !== null && isSameFile(stat, found);
    return isInside ? { file, stat } : null;
  } finally {
    if (!isInside) await file.close();
  }
}

/** Nothing is there, or a link or a socket. */
const NOTHING_TO_OPEN = ["ENOENT", "ENOTDIR", "ELOOP", "ENXIO"];

function isSameFile(one: Stats, other: Stats): boolean {
  return one.ino === other.ino && one.dev === other.dev;
}

async function openOrdinary(path: string): Promise<FileHandle | null> {
  try {
    return await open(path, READ_ORDINARY);
  } catch (error) {
    if (NOTHING_TO_OPEN.includes((error as NodeJS.ErrnoException).code!)) return null;
    throw error;
  }
}

const buffer = Buffer.allocUnsafeSlow(WORKSPACE_TEXT_FILE_LIMIT + 1);

/** A file became another one while it was read. */
export class ChangedWhileRead extends Error {}

/**
 * The bytes of an ordinary file, valid until the next call; null when it is larger than a text may be. It does not wait:
 * for one small file after another, that takes a tenth of the time. With `expected` it must be that file.
 */
export function readSmallFile(path: string, expected?: Stats): Buffer | null {
  const file = openSync(path, READ_ORDINARY);
  try {
    assertOrdinary(fstatSync(file), path, expected);
    const length = readSync(file, buffer, 0, buffer.length, null);
    return length < buffer.length ? buffer.subarray(0, length) : null;
  } finally {
    closeSync(file);
  }
}

/**
 * The SHA-256 of an ordinary file whose status was `stat`, taken at `statAt` or later. The file is read only when it
 * changed since the last time.
 */
export async function contentHash(path: string, stat: Stats, statAt: number): Promise<string> {
  const known = contentHashes.get(stat);
  if (known) return known;
  const small = stat.size < buffer.length ? readSmallFile(path, stat) : null;
  const found = small ? hash("sha256", small) : await hashFile(path, stat);
  contentHashes.set(stat, found, statAt);
  return found;
}

async function hashFile(path: string, expected: Stats): Promise<string> {
  await using file = await open(path, READ_ORDINARY);
  assertOrdinary(await file.stat(), path, expected);
  const digest = createHash("sha256");
  for await (const piece of file.createReadStream({ autoClose: false, highWaterMark: buffer.length }))
    digest.update(piece);
  return digest.digest("hex");
}

function assertOrdinary(stat: Stats, path: string, expected: Stats | undefined): void {
  if (!stat.isFile()) throw new Error(`Not an ordinary file: ${path}`);
  if (expected && !isSameFile(stat, expected)) throw new ChangedWhileRead(`${path} changed while it was read.`);
}

/** The text that bytes hold; null when they are no valid UTF-8 or hold a NUL. */
export function asText(bytes: Buffer): string | null {
  return isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : null;
}
