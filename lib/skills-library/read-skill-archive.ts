import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { type Entry, openPromise, type ZipFile } from "yauzl";
import { BEGINNING_BYTES, FoundFiles, linkFound, type SkillFolder } from "./found-files.ts";
import { SkillImportRefused } from "./skill.ts";

/** What a Mac adds for itself. */
const OF_MAC = "__MACOSX/";
const FILE_KIND = 0o170000;
const LINK = 0o120000;
/** Repositories hold far more files than a skill. */
const MOST_ENTRIES = 10_000;

/** Reads a skill from a zip archive. Nothing is unpacked onto the disk. */
export async function readSkillArchive(path: string): Promise<SkillFolder> {
  try {
    const zip = await openPromise(path, { lazyEntries: true, autoClose: false });
    try {
      return await readFrom(zip);
    } finally {
      zip.close();
    }
  } catch (error) {
    if (error instanceof SkillImportRefused) throw error;
    const reason = error instanceof Error ? error.message : String(error);
    throw new SkillImportRefused(`That archive could not be read: ${reason}`);
  }
}

async function readFrom(zip: ZipFile): Promise<SkillFolder> {
  const found = new FoundFiles("archive");
  const entries: Entry[] = [];
  // The reader refuses paths that lead out of the archive.
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName.endsWith("/") || entry.fileName.startsWith(OF_MAC)) continue;
    if (entries.length === MOST_ENTRIES)
      throw new SkillImportRefused("That archive holds far more files than a skill. Choose the skill's own folder.");
    entries.push(entry);
  }

  const hidden = new Set<string>();
  const outer = outerFolder(entries);
  for (const entry of entries) {
    const path = entry.fileName.slice(outer.length);
    const [hiddenPath] = /^(?:[^./][^/]*\/)*\.[^/]*\/?/.exec(path) ?? [];
    if (hiddenPath) {
      hidden.add(hiddenPath);
      continue;
    }
    if (((entry.externalFileAttributes >>> 16) & FILE_KIND) === LINK) throw linkFound(path);
    if (path.includes("/")) found.enter(path.slice(0, path.lastIndexOf("/")));
    found.add({
      path,
      size: entry.uncompressedSize,
      begin: async () => beginningOf(await zip.openReadStreamPromise(entry)),
      read: async () => buffer(await zip.openReadStreamPromise(entry)),
    });
  }
  found.skipped.push(...hidden);
  return found.read();
}

async function beginningOf(stream: Readable): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const piece of stream as AsyncIterable<Buffer>) {
    pieces.push(piece);
    if (Buffer.concat(pieces).length >= BEGINNING_BYTES) break;
  }
  return Buffer.concat(pieces).subarray(0, BEGINNING_BYTES);
}

/** The one folder that holds everything, as in archives made of a folder; nothing when files lie beside it. */
function outerFolder(entries: readonly Entry[]): string {
  const [first] = entries;
  const folder = first?.fileName.slice(0, first.fileName.indexOf("/") + 1) ?? "";
  return entries.every(({ fileName }) => fileName.startsWith(folder)) ? folder : "";
}
