import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { sourceRoot } from "../workspace/git.ts";

/** The person's permission to read one folder: the one that stood at the path when they chose it, and no other. */
export type FolderGrant = {
  id: string;
  projectId: string;
  hostPath: string;
  /** With `inode` the folder's identity, both as decimal text, since numbers of 64 bits don't fit a `number`. */
  device: string;
  inode: string;
  /** "git-remote" is a checkout whose `origin` names a host. */
  kind: "folder" | "git" | "git-remote";
  remoteHost: string | null;
  /** Goes up when the grant comes to mean another folder, so that work under way on the old one can tell. */
  revision: number;
  grantedAt: string;
  /** Whether new workspaces copy untracked files. */
  includeUntracked: boolean;
};

/** What tells a folder from another one that takes its place: status numbers in their full length. */
export type FolderIdentity = Pick<BigIntStats, "dev" | "ino">;

export type FolderState = { state: "available" } | { state: "missing" | "replaced" | "unreadable"; message: string };

/** Whether the granted folder is still where it was: a quick look that reads nothing in it. */
export async function folderState(grant: FolderGrant): Promise<FolderState> {
  try {
    if (await isGranted(grant.hostPath, grant)) return { state: "available" };
    return {
      state: "replaced",
      message:
        "Something else is at this path now. Use Locate folder in Settings → Projects to reconnect the original or a restored copy.",
    };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ENOTDIR")
      return {
        state: "missing",
        message:
          "This folder is no longer on this Mac. It may have been moved, renamed or deleted. Use Locate folder in Settings → Projects to reconnect it.",
      };
    return { state: "unreadable", message: `This folder can’t be read right now${code ? ` (${code})` : ""}.` };
  }
}

/** Fails unless the granted folder may be read as a project's source now. */
export async function assertFolderGranted(grant: FolderGrant): Promise<void> {
  const { root } = await sourceRoot(grant.hostPath);
  if (root !== grant.hostPath || !(await isGranted(root, grant)))
    throw new Error(
      "The granted source folder was replaced. Use Locate folder in Settings → Projects before preparing a workspace.",
    );
}

async function isGranted(path: string, { device, inode }: FolderGrant): Promise<boolean> {
  const found = await lstat(path, { bigint: true });
  return found.isDirectory() && String(found.dev) === device && String(found.ino) === inode;
}
