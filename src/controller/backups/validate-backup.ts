import { readFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path/posix";
import { isDeepStrictEqual } from "node:util";
import { parsedJson } from "#shared/parsed-json.ts";
import { lstatIfPresent } from "../base/paths.ts";
import { BackupDamaged, ordinaryDirectory, ordinaryFile } from "./files.ts";
import { inventory, isFinderFile } from "./inventory.ts";
import type { Entry, Manifest } from "./manifest.ts";
import { checkLink, checkPath, DATABASE, MANIFEST, MAX_BYTES, MAX_MANIFEST_BYTES, manifestSchema } from "./manifest.ts";

/**
 * Reads the whole backup, and fails unless it holds exactly what its manifest says. Of Finder's files, which change when
 * the person looks at a folder of the backup, it answers what is there now.
 */
export async function validateBackup(folder: string): Promise<Manifest> {
  const source = resolve(folder);
  await ordinaryDirectory(source);
  const manifest = await readManifest(join(source, MANIFEST));
  const listed = checkEntries(manifest);
  const found = await inventory(source, listed.keys());
  for (const entry of listed.values()) if (isFinders(entry)) listed.delete(entry.path);
  for (const entry of found) if (isFinders(entry)) listed.set(entry.path, entry);
  const entries = [...listed.values()];
  const isWhole =
    countContents(found) === countContents(entries) && found.every((entry) => isSame(entry, listed.get(entry.path)));
  if (!isWhole) throw new BackupDamaged();
  return { ...manifest, entries };
}

function isFinders({ kind, path }: Entry): boolean {
  return kind === "file" && isFinderFile(path);
}

/** Without the links, which many outer disks do not keep: what the manifest says of them is enough. */
function countContents(entries: readonly Entry[]): number {
  return entries.filter(({ kind }) => kind !== "link").length;
}

/** Many outer disks keep no permissions, so what the manifest says of them holds. */
function isSame(found: Entry, listed: Entry | undefined): boolean {
  if (found.kind !== "file" || listed?.kind !== "file") return isDeepStrictEqual(found, listed);
  return found.bytes === listed.bytes && found.sha256 === listed.sha256;
}

async function readManifest(path: string): Promise<Manifest> {
  if (!(await lstatIfPresent(path)))
    throw new Error("This folder holds no Tarn Local backup. Choose the folder whose name begins with “Tarn-Local-”.");
  const { size } = await ordinaryFile(path);
  if (size > MAX_MANIFEST_BYTES) throw new Error("The backup manifest is too large.");
  const manifest = manifestSchema.safeParse(parsedJson(await readFile(path, "utf8")));
  if (!manifest.success) throw new Error("Unsupported or invalid Tarn Local backup manifest.");
  return manifest.data;
}

/** What the manifest lists, by path. Nothing of it could be written outside the folder that is being restored. */
function checkEntries({ entries }: Manifest): Map<string, Entry> {
  const byPath = new Map<string, Entry>();
  let total = 0;
  for (const entry of entries) {
    checkPath(entry.path);
    if (byPath.has(entry.path)) throw new Error("The backup has duplicate paths.");
    byPath.set(entry.path, entry);
    if (entry.kind === "file") total += entry.bytes;
    if (entry.kind === "link") checkLink(entry.path, entry.target);
  }
  if (total > MAX_BYTES || byPath.get(DATABASE)?.kind !== "file")
    throw new Error("The backup is too large or has no database.");
  for (const { path } of entries) {
    // Each parent is an entry itself, so the nearest one is enough.
    const parent = dirname(path);
    if (parent !== "." && byPath.get(parent)?.kind !== "directory")
      throw new Error("The backup has an unsafe parent path.");
  }
  return byPath;
}
