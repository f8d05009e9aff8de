import { createHash } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { lstatSync } from "node:fs";
import { lstat, open, realpath } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { foldedName } from "../base/folded-name.ts";
import { mapConcurrent, READ_ORDINARY, syncDirectory } from "../base/paths.ts";
import { lookInside } from "../workspace/git/file-content.ts";
import type { Entry } from "./manifest.ts";
import { MAX_FILE_BYTES, Unfit } from "./manifest.ts";

/** Enough that a disk can write several files in one go: each is flushed by itself. */
export const AT_ONCE = 16;
const CHUNK = 1024 ** 2;
const REPLACED = "A backup source parent was replaced by a symbolic link.";
const INTEGRITY = "Backup integrity check failed. Existing app data was retained.";

/** What a file holds, as the manifest has it. */
export type FileContent = Pick<Extract<Entry, { kind: "file" }>, "bytes" | "sha256" | "executable">;

/** Somebody wrote to the file while it was being copied. */
export class FileChanged extends Error {
  constructor() {
    super("A backup file changed while it was being read.");
  }
}

export class BackupDamaged extends Error {
  constructor() {
    super(INTEGRITY);
  }
}

/** Whether no symbolic link is on the way there. A Mac answers with the names as the disk spells them. */
async function isStraight(path: string): Promise<boolean> {
  const found = await realpath(path).catch(() => null);
  return found !== null && isSamePath(found, path);
}

function isSamePath(found: string, path: string): boolean {
  return found === path || foldedName(found) === foldedName(path);
}

/** Whether the open file is the one at the path, also while a program swaps folders on the way there for links. */
function isAt(path: string, opened: BigIntStats): boolean {
  const folder = dirname(path);
  // Within the folder, where the system says truly which one it is.
  const found = lookInside(folder, basename(path), (name) =>
    isSamePath(process.cwd(), folder) ? lstatSync(name, { bigint: true }) : null,
  );
  return found?.ino === opened.ino && found.dev === opened.dev;
}

/** Fails unless it is a folder with no symbolic link on the way to it. */
export async function ordinaryDirectory(path: string): Promise<void> {
  if (!(await isStraight(path)) || !(await lstat(path)).isDirectory())
    throw new Unfit("Choose an ordinary folder without symbolic-link parents.");
}

/** Fails unless it is a regular file. One with other names may be shared with what lies outside. */
export async function ordinaryFile(path: string, { mayBeShared = false } = {}): Promise<BigIntStats> {
  const found = await lstat(path, { bigint: true });
  if (!found.isFile() || (found.nlink !== 1n && !mayBeShared))
    throw new Unfit("Backup files must be ordinary files without hard links.");
  return found;
}

export function isExecutable({ mode }: Pick<BigIntStats, "mode">): boolean {
  return (mode & 0o111n) !== 0n;
}

type CopyOptions = {
  /** What the source must hold. */
  expected?: FileContent;
  mayBeShared?: boolean;
  /** Takes what is there also while somebody goes on writing. */
  mayChange?: boolean;
};

/**
 * Copies one file, for the person alone, and flushes the copy to the disk. Whether it can be executed is as expected: a
 * backup may have come by way of a disk that does not keep that.
 */
export async function copyRegular(source: string, target: string, options: CopyOptions = {}): Promise<FileContent> {
  const { expected, mayBeShared = false, mayChange = false } = options;
  if (!(await isStraight(dirname(source)))) throw new Unfit(REPLACED);
  const found = await ordinaryFile(source, { mayBeShared });
  if (found.size > MAX_FILE_BYTES) throw new Error("A backup file exceeds the 16 GB limit.");
  const executable = expected?.executable ?? isExecutable(found);

  await using input = await open(source, READ_ORDINARY);
  const opened = await input.stat({ bigint: true });
  if ((opened.ino !== found.ino || opened.dev !== found.dev) && !mayChange) throw new FileChanged();
  // Whoever saves the file just now puts another one there.
  if (!isAt(source, opened)) throw mayChange ? new Unfit(REPLACED) : new FileChanged();
  await using output = await open(target, "wx", executable ? 0o700 : 0o600);
  const digest = createHash("sha256");
  const size = Number(found.size);
  const buffer = Buffer.allocUnsafe(Math.min(CHUNK, size + 1));
  let bytes = 0;
  for (;;) {
    const { bytesRead } = await input.read(buffer, 0, buffer.length, null);
    if (bytesRead === 0) break;
    bytes += bytesRead;
    if (bytes > size && !mayChange) throw new FileChanged();
    const chunk = buffer.subarray(0, bytesRead);
    digest.update(chunk);
    await output.writeFile(chunk);
    // A log may grow faster than it is read.
    if (bytes >= size && mayChange) break;
  }
  const after = await input.stat({ bigint: true });
  const changed = bytes !== size || after.mtimeNs !== found.mtimeNs || after.ctimeNs !== found.ctimeNs;
  if (changed && !mayChange) throw expected ? new BackupDamaged() : new FileChanged();
  const sha256 = digest.digest("hex");
  if (expected && (bytes !== expected.bytes || sha256 !== expected.sha256)) throw new BackupDamaged();
  await output.sync();
  return { bytes, sha256, executable };
}

export async function hashFile(path: string, size: number): Promise<string> {
  await ordinaryDirectory(dirname(path));
  await using file = await open(path, READ_ORDINARY);
  const digest = createHash("sha256");
  const buffer = Buffer.allocUnsafe(Math.min(CHUNK, size + 1));
  for (;;) {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, null);
    if (bytesRead === 0) return digest.digest("hex");
    digest.update(buffer.subarray(0, bytesRead));
  }
}

export async function syncFile(path: string): Promise<void> {
  await using file = await open(path, "r+");
  await file.sync();
}

/** Flushes folders, each after those in it. */
export async function syncDirectories(paths: readonly string[]): Promise<void> {
  const deepestFirst = paths.toSorted((one, other) => other.split("/").length - one.split("/").length);
  await mapConcurrent(deepestFirst, AT_ONCE, syncDirectory);
}
