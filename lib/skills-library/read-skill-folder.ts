/*
 * Walks a skill's folder from its root down and hands each regular file to one shared FoundFiles,
 * whose read gives the result. A file is handed over with functions that open it only when called,
 * so its kind and length are checked again then. Hidden entries are noted as skipped, while a link
 * or another special entry ends the import.
 */
import { constants } from "node:fs";
import { lstat, open, readdir } from "node:fs/promises";
import { join } from "node:path";
import {
  BEGINNING_BYTES,
  FoundFiles,
  linkFound,
  MAX_SKILL_FILE_BYTES,
  notRegular,
  type SkillFolder,
  tooLarge,
} from "./found-files.ts";
import { SkillImportRefused } from "./skill.ts";

/** Reads a skill's folder whole, and follows no link in it. */
export async function readSkillFolder(root: string): Promise<SkillFolder> {
  const folder = await lstat(root).catch(() => null);
  if (!folder) throw new SkillImportRefused("That folder no longer exists.");
  if (folder.isSymbolicLink())
    throw new SkillImportRefused("That folder is a symbolic link. Choose the folder it points to.");
  if (!folder.isDirectory()) throw new SkillImportRefused("Choose a folder that contains a SKILL.md file.");
  const found = new FoundFiles("folder");
  await find(root, "", found);
  return found.read();
}

async function find(root: string, prefix: string, found: FoundFiles): Promise<void> {
  const names = await readdir(join(root, prefix));
  for (const name of names.sort((a, b) => a.localeCompare(b))) {
    const path = prefix + name;
    const file = join(root, path);
    const entry = await lstat(file);
    // Dots are looked at before links, so a hidden link is skipped like any hidden file instead of
    // refusing the skill. A hidden folder is noted with a slash and never entered.
    if (name.startsWith(".")) {
      found.skipped.push(entry.isDirectory() ? `${path}/` : path);
    } else if (entry.isSymbolicLink()) {
      throw linkFound(path);
    } else if (entry.isDirectory()) {
      found.enter(path);
      await find(root, `${path}/`, found);
    } else if (entry.isFile()) {
      found.add({
        path,
        size: entry.size,
        begin: () => readUpTo(BEGINNING_BYTES, file, path),
        read: () => readFileBounded(file, path),
      });
    } else {
      throw notRegular(path);
    }
  }
}

async function readFileBounded(file: string, path: string): Promise<Buffer> {
  // The one byte beyond the limit tells a file that is too large from one that fits exactly.
  const bytes = await readUpTo(MAX_SKILL_FILE_BYTES + 1, file, path);
  if (bytes.length > MAX_SKILL_FILE_BYTES) throw tooLarge(path);
  return bytes;
}

/** Another file may stand there by now. */
async function readUpTo(most: number, file: string, path: string): Promise<Buffer> {
  // O_NOFOLLOW makes opening a link fail with ELOOP, and O_NONBLOCK keeps the opening of a pipe
  // without a writer from waiting forever.
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  await using handle = await open(file, flags).catch((error: NodeJS.ErrnoException) => {
    throw error.code === "ELOOP"
      ? linkFound(path)
      : new SkillImportRefused(`${path} could not be read: ${error.message}`);
  });
  if (!(await handle.stat()).isFile()) throw notRegular(path);
  const bytes = Buffer.alloc(most);
  let length = 0;
  // One read may give fewer bytes than asked for, so it goes on until the file ends or the buffer
  // is full.
  for (let read = -1; read !== 0 && length < bytes.length; length += read)
    ({ bytesRead: read } = await handle.read(bytes, length, bytes.length - length));
  return bytes.subarray(0, length);
}
