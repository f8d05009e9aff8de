import { chmod, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { isClosed } from "./paths.ts";

/** Removes a folder with all that is in it, also what package managers close to changes. One that is missing is fine. */
export async function removeFolder(path: string): Promise<void> {
  const remove = () => rm(path, { recursive: true, force: true, maxRetries: 5 });
  try {
    await remove();
  } catch (error) {
    if (!isClosed(error)) throw error;
    await openFolders(path);
    await remove();
  }
}

async function openFolders(path: string): Promise<void> {
  await chmod(path, 0o700);
  for (const entry of await readdir(path, { withFileTypes: true }))
    if (entry.isDirectory()) await openFolders(join(path, entry.name));
}
