import { lstat, readdir, readlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { mapConcurrent } from "../base/paths.ts";
import { AT_ONCE, hashFile, isExecutable, ordinaryDirectory, ordinaryFile } from "./files.ts";
import type { Entry } from "./manifest.ts";
import { checkLink, checkPath, MANIFEST, MAX_BYTES, MAX_ENTRIES, MAX_FILE_BYTES } from "./manifest.ts";

/** A Mac writes these into each folder that a person looks at, or copies to an outer disk. */
export function isFinderFile(path: string): boolean {
  const name = basename(path);
  return name === ".DS_Store" || name.startsWith("._");
}

/**
 * Everything that a backup folder holds but the manifest, each folder before its contents. These paths were copied into
 * it: outer disks may spell them with other accents, and what Finder left there since does not count.
 */
export async function inventory(root: string, copied: Iterable<string>): Promise<Entry[]> {
  const paths = new Set(copied);
  const composed = new Map([...paths].map((path) => [path.normalize(), path]));
  const entries: Entry[] = [];
  const files: { full: string; entry: Extract<Entry, { kind: "file" }> }[] = [];
  let total = 0;

  const walk = async (folder: string) => {
    // The default order is that of the names' UTF-16 code units.
    for (const name of (await readdir(join(root, folder))).sort()) {
      const found = folder ? `${folder}/${name}` : name;
      const known = paths.has(found) ? found : composed.get(found.normalize());
      if (found === MANIFEST || (isFinderFile(found) && !known)) continue;
      const path = known ?? found;
      checkPath(path);
      if (entries.length >= MAX_ENTRIES) throw new Error("The backup exceeds the 500,000 entry limit.");
      const full = join(root, found);
      const stats = await lstat(full);
      if (stats.isDirectory()) {
        await ordinaryDirectory(full);
        entries.push({ kind: "directory", path });
        await walk(found);
      } else if (stats.isSymbolicLink()) {
        const target = await readlink(full);
        checkLink(path, target);
        entries.push({ kind: "link", path, target });
      } else {
        const file = await ordinaryFile(full);
        total += Number(file.size);
        if (file.size > MAX_FILE_BYTES || total > MAX_BYTES)
          throw new Error("The backup exceeds its size limit (16 GB per file, 100 GB total).");
        const entry = {
          kind: "file" as const,
          path,
          bytes: Number(file.size),
          sha256: "",
          executable: isExecutable(file),
        };
        entries.push(entry);
        files.push({ full, entry });
      }
    }
  };
  await walk("");
  await mapConcurrent(files, AT_ONCE, async ({ full, entry }) => {
    entry.sha256 = await hashFile(full, entry.bytes);
  });
  return entries;
}
