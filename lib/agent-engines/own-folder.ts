import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Gives the work a temporary folder of its own, which goes with it. */
export async function inFolderOfItsOwn<Result>(
  name: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), `tarn-${name}-`));
  try {
    return await work(folder);
  } finally {
    // What an agent still writes there, or left unremovable, does not undo the work.
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}
