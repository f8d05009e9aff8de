import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { LOCATE_FOLDER } from "#shared/product/locate-folder.ts";
import { explained, PROTECTED_FOLDER } from "../../base/sentence-of.ts";
import { sourceRoot } from "../git/git.ts";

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

/** In the place of a folder's identity, until the person says where that of a restored project is. */
export const AWAITS_FOLDER = "restore-reconnect-required";

const RESTORED = `This project came back from a backup. Use ${LOCATE_FOLDER} to say once where its folder is.`;

/** What tells a folder from another one that takes its place: status numbers in their full length. */
export type FolderIdentity = Pick<BigIntStats, "dev" | "ino"> & Partial<Pick<BigIntStats, "birthtimeMs">>;

/** "restored" is a project from a backup, of which nobody has said yet that this folder is still its own. */
export type FolderState =
  { state: "available" } | { state: "missing" | "replaced" | "restored" | "unreadable"; message: string };

/** Whether the granted folder is still where it was: a quick look that reads nothing in it. */
export async function folderState(grant: FolderGrant): Promise<FolderState> {
  try {
    if (await findSameFolder(grant.hostPath, grant, grant.grantedAt)) return { state: "available" };
    if (grant.device === AWAITS_FOLDER) return { state: "restored", message: RESTORED };
    return {
      state: "replaced",
      message: `Something else is at this path now. Use ${LOCATE_FOLDER} to reconnect the original or a restored copy.`,
    };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ENOTDIR")
      return {
        state: "missing",
        message: `This folder is no longer on this Mac. It may have been moved, renamed or deleted. Use ${LOCATE_FOLDER} to reconnect it.`,
      };
    if (code === "EPERM") return { state: "unreadable", message: PROTECTED_FOLDER };
    return { state: "unreadable", message: `This folder can’t be read right now${code ? ` (${code})` : ""}.` };
  }
}

/** Gives the granted folder's place of now. Fails unless it may be read as a project's source. */
export async function assertFolderGranted(grant: FolderGrant): Promise<Pick<FolderGrant, "hostPath" | "device">> {
  const { root } = await sourceRoot(grant.hostPath).catch(async (error) => {
    const found = await folderState(grant);
    throw found.state === "missing" || found.state === "unreadable" ? explained(error, found.message) : error;
  });
  const found = await findSameFolder(root, grant, grant.grantedAt);
  if (!found && grant.device === AWAITS_FOLDER) throw new Error(RESTORED);
  if (!found)
    throw new Error(`The granted source folder was replaced. Use ${LOCATE_FOLDER} before preparing a workspace.`);
  return { hostPath: root, device: String(found.dev) };
}

/**
 * The folder at the path, if it is the one that had these numbers at that time. A disk gets another device number when
 * it is attached again, so with another one it is enough that the folder existed then, or that its disk can't tell.
 */
export async function findSameFolder(
  path: string,
  { device, inode }: Pick<FolderGrant, "device" | "inode">,
  at: string,
): Promise<FolderIdentity | null> {
  const found = await lstat(path, { bigint: true });
  if (!found.isDirectory() || String(found.ino) !== inode) return null;
  return String(found.dev) === device || existedAt(found, at) ? found : null;
}

/** Whether the folder can be one that was known at that time. A disk gives the number of a deleted one to a new one. */
export function existedAt({ birthtimeMs = 0n }: FolderIdentity, at: string): boolean {
  return birthtimeMs <= Date.parse(at);
}
