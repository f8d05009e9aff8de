import { basename, join } from "node:path";
import { lstatIfPresent, safePath } from "../base/paths.ts";
import type { DeliveryContext } from "../facade/folder-delivery.ts";
import { repoCheckpoint, writableRepoDirs } from "../workspace/copies/repo-checkpoint.ts";
import { objectRoot } from "../workspace/files/object-root.ts";

export type DeliveryRepo = { dir: string; name: string };

/** What an action on one repository of the thread's folder works on. All else in it speaks of that repository alone. */
export type RepoContext = DeliveryContext & {
  /** The copy of the whole folder. */
  wholeCopy: string;
  /** Where the starting contents of that copy lie. */
  objectsRoot: string;
};

/** The repositories that a delivery covers, the folder's own first. */
export function deliveryRepos({ root, workspace }: Pick<DeliveryContext, "root" | "workspace">): DeliveryRepo[] {
  return writableRepoDirs(workspace.checkpoint).map((dir) => ({ dir, name: dir || basename(root) }));
}

/** Narrows what a delivery works on to one repository. */
export async function repoContext(context: DeliveryContext, dir: string): Promise<RepoContext> {
  const { root, workspace } = context;
  if (!writableRepoDirs(workspace.checkpoint).includes(dir))
    throw new Error(`Repository ${dir || "."} is not writable in this thread.`);
  const wholeCopy = workspace.hostPath;
  const checkpoint = repoCheckpoint(workspace.checkpoint, dir);
  const whole = { ...context, wholeCopy, objectsRoot: objectRoot(wholeCopy) };
  if (dir === "") return { ...whole, workspace: { ...workspace, checkpoint } };

  const [folder, copy] = await Promise.all([root, wholeCopy].map((parent) => directoryIn(parent, dir)));
  if (!(await lstatIfPresent(join(folder!, ".git"))))
    throw new Error(`Repository ${dir} is no longer a Git repository.`);
  return { ...whole, root: folder!, source: "git", workspace: { ...workspace, hostPath: copy!, checkpoint } };
}

async function directoryIn(parent: string, dir: string): Promise<string> {
  const path = await safePath(parent, dir);
  if (!(await lstatIfPresent(path))?.isDirectory()) throw new Error(`Repository ${dir} is no longer a directory.`);
  return path;
}
