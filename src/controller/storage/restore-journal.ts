import { lstat, readFile, realpath, rename, unlink } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { z } from "zod";
import { lstatIfPresent, syncDirectory } from "../base/paths.ts";

/** The names of folders beside the data directory that hold the data from before a restore. */
export const REPLACED_DATA = /^controller-before-restore-[0-9a-f-]{36}$/;

const journalSchema = z.object({
  version: z.literal(1),
  previous: z.string().regex(REPLACED_DATA),
});

/** The note that a restore leaves beside the data directory while it swaps folders. */
export function restoreJournalPath(dataDir: string): string {
  const directory = resolve(dataDir);
  return join(dirname(directory), `.${basename(directory)}-restore.json`);
}

/** Finishes or undoes a restore that was interrupted while it swapped the data directory. */
export async function recoverInterruptedRestore(dataDir: string): Promise<void> {
  const directory = resolve(dataDir);
  const parent = dirname(directory);
  const journalPath = restoreJournalPath(directory);

  const journalFile = await lstatIfPresent(journalPath);
  if (!journalFile) return;
  if (
    !journalFile.isFile() ||
    journalFile.nlink !== 1 ||
    journalFile.size > 4096 ||
    (await realpath(parent)) !== parent
  )
    throw new Error("The app-data restore journal is unsafe. Existing data was retained.");
  const journal = journalSchema.safeParse(JSON.parse(await readFile(journalPath, "utf8")));
  if (!journal.success) throw new Error("The app-data restore journal is invalid. Existing data was retained.");

  const current = await lstatIfPresent(directory);
  if (!current) {
    const previous = join(parent, journal.data.previous);
    const preserved = await lstat(previous);
    if (!preserved.isDirectory())
      throw new Error("The preserved app-data folder is unsafe. Restore was not continued.");
    await rename(previous, directory);
    // The journal must not vanish before the data is surely back.
    await syncDirectory(parent);
  } else if (!current.isDirectory()) {
    throw new Error("The restored app-data folder is unsafe.");
  }
  await unlink(journalPath);
  await syncDirectory(parent);
}
