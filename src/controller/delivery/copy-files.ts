import { createHash, hash } from "node:crypto";
import type { Stats } from "node:fs";
import { closeSync, fchmodSync, lstatSync, openSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { unsupportedPath } from "../workspace/exclusions.ts";
import { lookInside, openInside, readSmallFile } from "../workspace/git/file-content.ts";

/** What stands at a path of a thread's copy. Git can have a file or a link there. */
export type CopyEntry =
  /** Also a folder. */
  | { kind: "absent" }
  | { kind: "link"; target: string }
  /** A pipe or the like, what lies behind a link, or a name that not every machine can have. */
  | { kind: "other" }
  | { kind: "file"; stat: Stats };

/** A file as it was read: the SHA-256 of its bytes, and its permissions. */
export type ReadFile = { hash: string; mode: number };

const PIECE = 1_048_576;

/** Looks at a path of a copy, where a program may put anything in the place of anything at any moment. */
export function statCopy(copyRoot: string, path: string): CopyEntry {
  if (unsupportedPath(path)) return { kind: "other" };
  try {
    return inPinnedFolder(copyRoot, dirname(path), () => entryAt(basename(path)));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // The refusal of a link on the way has none.
    if (code === undefined) return { kind: "other" };
    if (code === "ENOENT" || code === "ENOTDIR") return { kind: "absent" };
    throw error;
  }
}

function entryAt(name: string): CopyEntry {
  const stat = lstatSync(name, { throwIfNoEntry: false });
  if (!stat || stat.isDirectory()) return { kind: "absent" };
  if (stat.isSymbolicLink()) return { kind: "link", target: readlinkSync(name) };
  return stat.isFile() ? { kind: "file", stat } : { kind: "other" };
}

/** Copies a file of a copy into a new one with these permissions. */
export async function streamCopyFile(
  copyRoot: string,
  path: string,
  destination: string,
  mode: number,
): Promise<ReadFile> {
  const copy = openSync(destination, "wx", mode);
  try {
    // The process takes some from a new file.
    fchmodSync(copy, mode);
    return await readCopyFile(copyRoot, path, (piece) => writeFileSync(copy, piece));
  } catch (error) {
    rmSync(destination, { force: true });
    throw error;
  } finally {
    closeSync(copy);
  }
}

async function readCopyFile(copyRoot: string, path: string, take: (piece: Buffer) => void): Promise<ReadFile> {
  const small = readSmallCopyFile(copyRoot, path);
  if (small) {
    take(small.content);
    return small;
  }
  const opened = await openInside(copyRoot, path);
  if (!opened) throw new NotRegular(path);
  await using file = opened.file;
  const digest = createHash("sha256");
  for await (const piece of file.createReadStream({ autoClose: false, highWaterMark: PIECE })) {
    digest.update(piece);
    take(piece);
  }
  return { hash: digest.digest("hex"), mode: opened.stat.mode & 0o7777 };
}

/**
 * Reads a file of a copy without waiting, which takes a tenth of the time where there are thousands. The content is valid
 * until the next one is read. Null for a large file.
 */
export function readSmallCopyFile(copyRoot: string, path: string): (ReadFile & { content: Buffer }) | null {
  const entry = statCopy(copyRoot, path);
  if (entry.kind !== "file") throw new NotRegular(path);
  const content = entry.stat.size < PIECE ? readSmallFile(join(copyRoot, path), entry.stat) : null;
  return content && { content, hash: hash("sha256", content), mode: entry.stat.mode & 0o7777 };
}

/** Something else came to a path since it was looked at. */
class NotRegular extends Error {
  constructor(path: string) {
    super(`Not a regular file in the copy: ${path}`);
  }
}

/** Makes the folders that a path needs below a root, where none of them may be a link. */
export function ensureParents(root: string, path: string): void {
  try {
    inPinnedFolder(root, dirname(path), () => {}, { create: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOTDIR") throw error;
    throw new Error(`A file is in the way of ${path}.`, { cause: error });
  }
}

/** Removes whatever lies at a path below a root. What is only there through a link lies elsewhere, and stays. */
export function removeInside(root: string, path: string): void {
  lookInside(root, path, (name) => rmSync(name, { recursive: true, force: true }));
}
