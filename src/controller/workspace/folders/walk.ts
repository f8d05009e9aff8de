import type { Dirent } from "node:fs";
import { opendirSync } from "node:fs";
import { join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";

/** "special" is a pipe, a socket or a device. */
export type EntryKind = "file" | "dir" | "symlink" | "special";
export type WalkedEntry = { path: string; kind: EntryKind };

const MOST_ENTRIES = 50_000;
const MOST_LEVELS = 40;

/** The entries of a folder, one after the other: a huge folder is never held as a whole. */
export function* readFolder(path: string): Generator<{ name: string; kind: EntryKind }> {
  const folder = opendirSync(path, { bufferSize: 1_000 });
  try {
    for (let entry = folder.readSync(); entry; entry = folder.readSync())
      yield { name: entry.name, kind: entryKind(entry) };
  } finally {
    folder.closeSync();
  }
}

export function entryKind(entry: Pick<Dirent, "isFile" | "isDirectory" | "isSymbolicLink">): EntryKind {
  if (entry.isFile()) return "file";
  if (entry.isDirectory()) return "dir";
  return entry.isSymbolicLink() ? "symlink" : "special";
}

/**
 * Lists what lies below a folder, level by level, so that the limits leave out what lies deepest. `isComplete` is false
 * when they did or a folder could not be read. What is skipped is left out with all that it holds. No limit counts what
 * is known, which is listed only if `listsKnown`.
 */
export async function walk(
  root: string,
  isSkipped: (path: string, isDirectory: boolean) => boolean,
  isKnown: (path: string, isDirectory: boolean) => boolean = () => false,
  { listsKnown = false } = {},
): Promise<{ entries: WalkedEntry[]; isComplete: boolean }> {
  const entries: WalkedEntry[] = [];
  const slices = new TimeSlices();
  let isComplete = true;
  let counted = 0;
  let level = [""];
  for (let depth = 0; depth < MOST_LEVELS; depth++) {
    const below: string[] = [];
    for (const folder of level) {
      try {
        for (const { name, kind } of readFolder(join(root, folder))) {
          await slices.pause();
          const path = folder ? `${folder}/${name}` : name;
          const isDirectory = kind === "dir";
          if (isSkipped(path, isDirectory)) continue;
          if (isDirectory) below.push(path);
          if (isKnown(path, isDirectory)) {
            if (listsKnown) entries.push({ path, kind });
            continue;
          }
          if (counted++ === MOST_ENTRIES) return { entries, isComplete: false };
          entries.push({ path, kind });
        }
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        if (!code) throw error;
        // Gone since its parent was read, or closed to us.
        isComplete &&= code === "ENOENT" || code === "ENOTDIR";
      }
    }
    level = below;
  }
  return { entries, isComplete: isComplete && level.length === 0 };
}
