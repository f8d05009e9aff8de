import type { Stats } from "node:fs";
import { constants, lstatSync } from "node:fs";
import { type FileHandle, lstat, mkdir, open, realpath } from "node:fs/promises";
import { dirname, isAbsolute, join, posix, relative, resolve, sep } from "node:path";
import { isPortable, isRelativePath } from "#shared/workspace/relative-path.ts";

export { mapConcurrent } from "#shared/map-concurrent.ts";

const OWNED_ANCESTORS = "Owned workspace ancestors must be ordinary directories.";

/** To open a file that is not ours: it follows no link, and does not wait for the other end of a pipe. */
export const READ_ORDINARY = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Whether the second folder is the first one or lies in it. Both paths are absolute and resolved. */
export function contains(parent: string, child: string): boolean {
  const path = relative(parent, child);
  return path !== ".." && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

/** Answers the path when it is a portable one below a root, and fails otherwise. */
export function relativePath(path: string): string {
  if (!isRelativePath(path)) throw new Error(`Unsupported file path: ${path}`);
  return path;
}

/** The absolute path of an entry below the root, with no symbolic link on the way or at its end. It may be missing. */
export function safePath(root: string, path: string): Promise<string> {
  return resolveInside(root, path, 0);
}

/** Like `safePath`, but the entry itself may be anything, a symbolic link too. */
export function safeEntryPath(root: string, path: string): Promise<string> {
  return resolveInside(root, path, 1);
}

async function resolveInside(root: string, path: string, uncheckedParts: 0 | 1): Promise<string> {
  const parts = relativePath(path).split("/");
  const realRoot = await ordinaryRoot(root);
  let current = realRoot;
  for (const [index, part] of parts.slice(0, parts.length - uncheckedParts).entries()) {
    current = join(current, part);
    const found = await lstatIfPresent(current);
    if (!found) break;
    if (found.isSymbolicLink()) throw new Error(`Symbolic links are not supported: ${path}`);
    if (!found.isDirectory() && index < parts.length - 1) throw new Error(`Invalid parent directory: ${path}`);
  }
  const full = join(realRoot, path);
  if (!full.startsWith(realRoot.endsWith(sep) ? realRoot : realRoot + sep))
    throw new Error("File is outside the workspace.");
  return full;
}

async function ordinaryRoot(root: string): Promise<string> {
  const absolute = resolve(root);
  if ((await realpath(absolute)) !== absolute)
    throw new Error("The workspace or source folder was replaced by a symbolic link.");
  return absolute;
}

/**
 * Answers where a symbolic link of the workspace leads, and fails unless that lies in the workspace too.
 * `excluded` says which paths the workspace leaves out: what a link leads to must not come in through it.
 */
export function validateSymbolicLink(path: string, target: string, excluded: (path: string) => boolean): string {
  if (target === "" || target.startsWith("/") || !isPortable(target))
    throw new Error(`Symbolic link must have a relative workspace target: ${path}`);
  const destination = posix.join(posix.dirname(path), target).replace(/\/$/, "");
  if (!isRelativePath(destination) || excluded(destination))
    throw new Error(`Symbolic link escapes the workspace or targets excluded files: ${path}`);
  return destination;
}

/** Creations under way, so that nobody builds on a folder before it is sure to survive a power cut. */
const creations = new Map<string, Promise<void>>();

/** Makes sure that the folder exists below the root, each missing one on the way for the person alone. */
export async function ensureOwnedDirectory(root: string, path: string, { sync = true } = {}): Promise<string> {
  if (path === ".") return root;
  const parts = relativePath(path).split("/");
  let current = await ordinaryRoot(root);
  for (const part of parts) {
    const directory = join(current, part);
    let creation = creations.get(directory);
    if (!creation) {
      creation = createOwnedDirectory(directory, path, sync).finally(() => creations.delete(directory));
      creations.set(directory, creation);
    }
    await creation;
    current = directory;
  }
  return current;
}

async function createOwnedDirectory(directory: string, path: string, sync: boolean): Promise<void> {
  try {
    await mkdir(directory, { mode: 0o700 });
  } catch (error) {
    if (errorCode(error) !== "EEXIST") throw error;
    const found = await lstat(directory);
    if (found.isSymbolicLink()) throw new Error(`Symbolic links are not supported: ${path}`);
    if (!found.isDirectory()) throw new Error(OWNED_ANCESTORS);
    return;
  }
  if (sync) await syncDirectory(dirname(directory));
}

/** Writes a new file so that it survives a power cut; an existing one is a failure. */
export async function durableWrite(path: string, bytes: string | Uint8Array, mode = 0o600): Promise<void> {
  await using file = await open(path, "wx", mode);
  await file.writeFile(bytes);
  await file.chmod(mode);
  await file.sync();
}

/** Makes the folder's entries survive a power cut: what was created, renamed or removed in it. */
export async function syncDirectory(path: string): Promise<void> {
  // An agent may have put a pipe there, which would keep us waiting.
  await using directory = await open(path, constants.O_RDONLY | constants.O_DIRECTORY);
  await directory.sync();
}

/** The rest of an open file, or null when it holds more than `limit` bytes. */
export async function readBounded(file: FileHandle, limit: number): Promise<Buffer | null> {
  const buffer = Buffer.allocUnsafe(limit + 1);
  let length = 0;
  while (length < buffer.length) {
    const { bytesRead } = await file.read(buffer, length, buffer.length - length, null);
    if (bytesRead === 0) return buffer.subarray(0, length);
    length += bytesRead;
  }
  return null;
}

/** What stands at the path, links not followed, or null for nothing. */
export async function lstatIfPresent(path: string): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    // Nothing stands below a file either.
    if (isMissing(error) || errorCode(error) === "ENOTDIR") return null;
    throw error;
  }
}

/** The same without waiting, for one file after the other. What is closed to us counts as nothing. */
export function lookAt(path: string): Stats | null {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) ?? null;
  } catch (error) {
    if (isClosed(error)) return null;
    throw error;
  }
}

export function isMissing(error: unknown): boolean {
  return errorCode(error) === "ENOENT";
}

/** Whether the system kept us from a file or folder that is there. */
export function isClosed(error: unknown): boolean {
  return ["EACCES", "EPERM"].includes(errorCode(error)!) || isInCloud(error);
}

/** Whether a file's content is in iCloud and does not come from there now. Only Macs number an error so without a name. */
export function isInCloud(error: unknown): boolean {
  return errorCode(error) === "Unknown system error -11";
}

function errorCode(error: unknown): string | undefined {
  return error instanceof Error ? (error as NodeJS.ErrnoException).code : undefined;
}
