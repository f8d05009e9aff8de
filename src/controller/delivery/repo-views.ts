import { basename, join } from "node:path";
import { lstatIfPresent, safePath } from "../base/paths.ts";
import type { DeliveryContext } from "../facade/folder-delivery.ts";
import { repoCheckpoint, writableRepoDirs } from "../workspace/copies/repo-checkpoint.ts";
import type { PreparedWorkspace } from "../workspace/files/files.ts";
import { objectRoot } from "../workspace/files/object-root.ts";

export type DeliveryRepo = { dir: string; name: string };

/** A thread's copy of one repository. */
export type RepoCopy = {
  workspace: PreparedWorkspace;
  /** The copy of the whole folder. */
  wholeCopy: string;
};

/** One of several repositories is gone from the person's folder, or from the copy. */
export class RepoUnavailable extends Error {}

/** What an action on one repository of the thread's folder works on. All else in it speaks of that repository alone. */
export type RepoContext = DeliveryContext &
  RepoCopy & {
    /** Where the starting contents of the copy lie. */
    objectsRoot: string;
  };

/** The repositories that a delivery covers, the folder's own first. */
export function deliveryRepos({ root, workspace }: Pick<DeliveryContext, "root" | "workspace">): DeliveryRepo[] {
  return writableRepoDirs(workspace.checkpoint).map((dir) => ({ dir, name: dir || basename(root) }));
}

export function repoCopy(workspace: PreparedWorkspace, dir: string): RepoCopy {
  const { checkpoint, hostPath } = workspace;
  return {
    workspace: { ...workspace, hostPath: join(hostPath, dir), checkpoint: repoCheckpoint(checkpoint, dir) },
    wholeCopy: hostPath,
  };
}

/** Narrows what a delivery works on to one repository. */
export async function repoContext(context: DeliveryContext, dir: string): Promise<RepoContext> {
  const { root, workspace } = context;
  if (!writableRepoDirs(workspace.checkpoint).includes(dir))
    throw new Error(`Repository ${dir || "."} is not writable in this thread.`);
  const narrowed = { ...context, ...repoCopy(workspace, dir), objectsRoot: objectRoot(workspace.hostPath) };
  if (dir === "") return narrowed;

  const [folder] = await Promise.all([root, workspace.hostPath].map((parent) => directoryIn(parent, dir)));
  if (!(await lstatIfPresent(join(folder!, ".git"))))
    throw new RepoUnavailable(`Repository ${dir} is no longer a Git repository.`);
  return { ...narrowed, root: folder!, source: "git" };
}

async function directoryIn(parent: string, dir: string): Promise<string> {
  const path = await safePath(parent, dir);
  if (!(await lstatIfPresent(path))?.isDirectory())
    throw new RepoUnavailable(`Repository ${dir} is no longer a directory.`);
  return path;
}
