import { writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { globalGitignore } from "#shared/workspace/global-gitignore.ts";
import { isInCheckout } from "./directory-status.ts";
import { syncedEnvFiles } from "./env-sync.ts";
import { git } from "./git.ts";
import { subRepoDirs } from "./layout.ts";
import { lstatIfPresent, mapConcurrent, safePath } from "./paths.ts";
import type { Checkpoint } from "./records.ts";
import type { StartingFiles } from "./rules.ts";
import { inCheckpoint, isProjectFolder, pathInRepo, repoDirOf, startingFolders } from "./rules.ts";
import { throwawayRepository } from "./throwaway-repository.ts";

/** Tells which files are there but are no work of the thread's. */
export type Ignores = { excludes(path: string, isDirectory: boolean): boolean };

/**
 * What a thread's copy ignores now. Ask afresh for each scan: Git also names a folder whose files all happen to be
 * ignored, and another file may come into it. `wholeCopy` is given when the copy is that of one repository of several.
 */
export async function workspaceIgnores(
  copyRoot: string,
  checkpoint: Checkpoint,
  wholeCopy = copyRoot,
): Promise<Ignores> {
  // Fails when the copy is gone or a link is in its place.
  await safePath(copyRoot, "any");
  const dirs = checkpoint.repos.map(({ dir }) => dir);
  const [ignored, synced] = await Promise.all([
    ignoredInCopy(copyRoot, checkpoint),
    syncedEnvFiles(dirname(wholeCopy)),
  ]);
  const toWholeCopy = relative(wholeCopy, copyRoot);
  const folders = startingFolders(checkpoint);
  return {
    excludes: (path, isDirectory) =>
      !inCheckpoint(checkpoint, path) &&
      !(isDirectory && (folders.has(path) || dirs.includes(path))) &&
      (synced.has(join(toWholeCopy, path)) || ignored.has(path)),
  };
}

/** What the person's own folder ignores, for a thread that works in it. */
export async function directoryIgnores(root: string): Promise<Ignores> {
  const dirs = await subRepoDirs(root);
  const ignored = await ignoredPaths(root, new Map(["", ...dirs].map((dir) => [dir, []])), isInCheckout);
  return { excludes: (path, isDirectory) => !(isDirectory && dirs.includes(path)) && ignored.has(path) };
}

/** Listings under way, for scans that begin meanwhile. */
const listings = new Map<string, Promise<IgnoredPaths>>();

function ignoredInCopy(copyRoot: string, checkpoint: Checkpoint): Promise<IgnoredPaths> {
  let listing = listings.get(copyRoot);
  if (!listing) {
    // The copy may hold Git data of the agent's making, whose settings must not count here.
    listing = ignoredPaths(copyRoot, globalExceptions(checkpoint), async () => false).finally(() =>
      listings.delete(copyRoot),
    );
    listings.set(copyRoot, listing);
  }
  return listing;
}

type ProjectFiles = Pick<StartingFiles, "files"> & { repos: readonly { dir: string }[] };

/**
 * For each repository, by its folder, what the global rules must not ignore, since the project has such files itself: of
 * one that is renamed, only the deletion would count. The project's own rules come after these.
 */
export function globalExceptions(checkpoint: ProjectFiles): Map<string, string[]> {
  const dirs = checkpoint.repos.map(({ dir }) => dir);
  const exceptions = new Map(["", ...dirs].map((dir) => [dir, [] as string[]]));
  const add = (path: string, ending: string) => {
    const dir = repoDirOf(dirs, path);
    const literal = pathInRepo(dir, path).replace(/[\\*?[]/g, "\\$&");
    exceptions.get(dir)!.push(`/${literal}${ending}`);
  };
  for (const folder of startingFolders(checkpoint)) if (isProjectFolder(checkpoint, folder)) add(folder, "/");
  const logs = Object.keys(checkpoint.files).filter((path) => path.endsWith(".log"));
  for (const folder of new Set(logs.map((path) => path.slice(0, path.lastIndexOf("/") + 1)))) add(folder, "*.log");
  return exceptions;
}

/**
 * Lists what is ignored in a folder and in the repositories in it, each given with its exceptions from the global rules.
 * `hasOwnGit` tells whose own Git data can be used; for another one every file counts as untracked.
 */
async function ignoredPaths(
  root: string,
  exceptions: ReadonlyMap<string, readonly string[]>,
  hasOwnGit: (folder: string) => Promise<boolean>,
): Promise<IgnoredPaths> {
  await using scratch = await throwawayRepository();
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const lists = await mapConcurrent([...exceptions], 4, async ([dir, patterns], index) => {
    const folder = join(root, dir);
    // An agent may have removed it.
    if (!(await lstatIfPresent(folder))?.isDirectory()) return [dir, new Set<string>()] as const;
    const globalRules = join(scratch.path, `global-rules-${index}`);
    await writeFile(globalRules, globalGitignore(patterns));
    const output = (await hasOwnGit(folder))
      ? await git(folder, [...list, `--exclude-from=${globalRules}`])
      : await git(folder, ["-c", `core.excludesFile=${globalRules}`, ...list], { env: scratch.environmentFor(folder) });
    const paths = output.split("\0").map((path) => path.replace(/\/$/, ""));
    return [dir, new Set(paths)] as const;
  });
  return new IgnoredPaths(new Map(lists));
}

/** The ignored paths of each repository, by its folder. One entry stands for all that lies below it. */
class IgnoredPaths {
  readonly #dirs: readonly string[];
  readonly #lists: ReadonlyMap<string, ReadonlySet<string>>;

  constructor(lists: ReadonlyMap<string, ReadonlySet<string>>) {
    this.#dirs = [...lists.keys()];
    this.#lists = lists;
  }

  has(path: string): boolean {
    const dir = repoDirOf(this.#dirs, path);
    const ignored = this.#lists.get(dir)!;
    const inRepo = pathInRepo(dir, path);
    for (let end = inRepo.length; end > 0; end = inRepo.lastIndexOf("/", end - 1))
      if (ignored.has(inRepo.slice(0, end))) return true;
    return false;
  }
}
