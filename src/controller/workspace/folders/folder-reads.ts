/*
 * Answers how the folder of a thread stands in Git, and what changed in it as one patch. Both
 * functions first look up the thread's place and refuse with their own message when there is none,
 * so nothing is read from disk for a thread without such a folder.
 */
import type { DirectoryDiffReply, DirectoryThreadStatus } from "#ipc/workspace.ts";
import { DIRECTORY_DIFF_MAX_CHARS } from "#ipc/workspace.ts";
import { COPY_THREAD, DirectoryThreadRefused } from "./directory.ts";
import { directoryDiff, NoDirectoryDiff } from "./directory-diff.ts";
import { directoryStatus } from "./directory-status.ts";
import type { ThreadPlaces } from "./places.ts";

type Places = Pick<ThreadPlaces, "directory">;

/** How the person's folder stands, for a thread that works in it. */
export async function threadFolderStatus(places: Places, threadId: string): Promise<DirectoryThreadStatus> {
  const place = await places.directory(threadId);
  if (!place) throw new DirectoryThreadRefused(COPY_THREAD.status);
  return { root: place.path, cwd: place.cwd, git: await directoryStatus(place.path) };
}

/** What changed in that folder, as one patch. */
export async function threadFolderDiff(
  places: Places,
  threadId: string,
  { path, maxChars = DIRECTORY_DIFF_MAX_CHARS }: { path?: string | undefined; maxChars?: number | undefined },
): Promise<DirectoryDiffReply> {
  const place = await places.directory(threadId);
  if (!place) throw new DirectoryThreadRefused(COPY_THREAD.diff);
  try {
    return { status: "ok", ...(await directoryDiff(place.path, { path, maxChars })) };
  } catch (error) {
    // Having no diff to give is an expected outcome and becomes a reply with its message; other
    // errors go on to the caller.
    if (error instanceof NoDirectoryDiff) return { status: "none", message: error.message };
    throw error;
  }
}
