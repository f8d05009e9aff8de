import { lstat, realpath } from "node:fs/promises";
import { isAbsolute } from "node:path";

export const CONTAINER_WORKSPACE = "/workspace";

export type OwnedWorkspace = {
  id: string;
  /** The workspace's folder on this machine. */
  hostPath: string;
  /** The code is in the image, so the folder is not mounted. */
  codeInImage?: boolean;
  /** Folders outside the workspace that the container sees at their own paths. */
  gitDirs?: readonly string[];
};

/** Docker takes a mount as one argument of fields, which these characters would end. */
export const INEXPRESSIBLE = /[,"\n\r]/;

/** Refuses folders that Docker could not mount as they are. Gives those of Git in a fixed order. */
export async function checkedGitDirs({ hostPath, gitDirs = [] }: OwnedWorkspace): Promise<string[]> {
  if (INEXPRESSIBLE.test(hostPath))
    throw new Error("The workspace path contains characters Docker mounts cannot express.");
  if (!(await isOrdinaryFolder(hostPath))) throw new Error("The owned workspace must be an ordinary directory.");
  for (const folder of gitDirs) {
    const isBelow = folder === CONTAINER_WORKSPACE || folder.startsWith(`${CONTAINER_WORKSPACE}/`);
    if (!isAbsolute(folder) || INEXPRESSIBLE.test(folder) || isBelow)
      throw new Error("A Git folder of this workspace has a path Docker mounts cannot express.");
    if (!(await isOrdinaryFolder(folder)))
      throw new Error("A Git folder of this workspace must be an ordinary directory.");
  }
  return [...new Set(gitDirs)].sort();
}

/** Neither a link nor reached through one. */
async function isOrdinaryFolder(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isDirectory() && (await realpath(path)) === path;
  } catch {
    return false;
  }
}
