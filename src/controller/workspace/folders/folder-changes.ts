import { join } from "node:path";
import { lookAt } from "../../base/paths.ts";
import { git } from "../git/git.ts";
import { records } from "../git/git-files.ts";
import { pathInRepo, workspacePathOf } from "../repo-paths.ts";
import type { UncommittedChange, UncommittedWork } from "./directory-status.ts";
import { uncommittedWork } from "./directory-status.ts";
import { hasGitData, isRepository, mapRepositories, subRepoDirs } from "./layout.ts";

export type FolderChanges = {
  /** Sorted by path. */
  changes: UncommittedChange[];
  /** False when there are files of which no repository tells whether they changed. */
  isComplete: boolean;
};

/**
 * Lists what is uncommitted in a folder: in its own checkout, in the repositories directly in it, and in those further
 * down that a checkout knows of. Null when there is none.
 */
export async function folderChanges(root: string): Promise<FolderChanges | null> {
  const changes = new Map<string, UncommittedChange>();
  const known = new Set<string>();
  let [isRecorded, isComplete] = [false, true];
  for (let dirs = ["", ...(await subRepoDirs(root))]; dirs.length > 0; ) {
    const found = await mapRepositories(dirs, async (dir) => ({ dir, work: await workIn(root, dir) }));
    const inside = new Set<string>();
    for (const { dir, work } of found) {
      known.add(dir);
      if (work) isRecorded = true;
      else isComplete = false;
      // The inner repository has the last word on a file that two of them track.
      for (const change of work?.changes ?? []) {
        const path = workspacePathOf(dir, change.path);
        changes.set(path, { ...change, path });
      }
      for (const path of work?.repositories ?? []) inside.add(workspacePathOf(dir, path));
    }
    dirs = [...inside].filter((dir) => !known.has(dir) && hasGitData(join(root, dir)));
  }
  if (!isRecorded) return null;
  return { changes: [...changes.values()].sort((a, b) => (a.path < b.path ? -1 : 1)), isComplete };
}

async function workIn(root: string, dir: string): Promise<UncommittedWork | null> {
  if (dir === "") return workWithSubmodules(root);
  try {
    const [nearest] = await repositoriesAbove(root, `${dir}/.git`);
    return nearest === dir ? await workWithSubmodules(join(root, dir)) : null;
  } catch {
    // A repository that is broken, or that an agent is removing, must not hide the changes in the others.
    return null;
  }
}

async function workWithSubmodules(folder: string): Promise<UncommittedWork | null> {
  const work = await uncommittedWork(folder);
  if (!work) return null;
  const submodules: string[] = [];
  // "160000 <commit> 0\t<path>"
  for (const record of records(await git(folder, ["ls-files", "-s", "-z"])))
    if (record.startsWith("160000 ")) submodules.push(record.slice(record.indexOf("\t") + 1));
  return { ...work, repositories: [...work.repositories, ...submodules] };
}

/** Finds what is uncommitted at a path, and the repository that says so. The change's path is the one from there. */
export async function folderChange(
  root: string,
  path: string,
): Promise<{ repository: string; change: UncommittedChange } | null> {
  for (const dir of await repositoriesAbove(root, path)) {
    const [repository, inRepo] = [join(root, dir), pathInRepo(dir, path)];
    const work = await uncommittedWork(repository, inRepo);
    const change = work?.changes.find((change) => change.path === inRepo);
    if (change) return { repository, change };
  }
  return null;
}

/** The repositories that a path lies in, the nearest first and the folder itself last. No link leads to one. */
async function repositoriesAbove(root: string, path: string): Promise<string[]> {
  const dirs = [""];
  for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) {
    const dir = path.slice(0, end);
    const folder = join(root, dir);
    if (!lookAt(folder)?.isDirectory()) break;
    if (hasGitData(folder) && (await isRepository(folder))) dirs.unshift(dir);
  }
  return dirs;
}
