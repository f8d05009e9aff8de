import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** The names of temporary folders, with the process that each belongs to. */
export const OWN_FOLDER = /^tarn-[a-z-]+-(\d+)-/;

/** Gives the work a temporary folder of its own, which goes with it. */
export async function inFolderOfItsOwn<Result>(
  name: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), `tarn-${name}-${process.pid}-`));
  try {
    return await work(folder);
  } finally {
    // What an agent still writes there, or left unremovable, does not undo the work.
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}
