import { writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { AMBIGUOUS_FOLDER_NAMES, globalGitignore } from "#shared/workspace/global-gitignore.ts";
import { lstatIfPresent, mapConcurrent, safePath } from "../../base/paths.ts";
import { git } from "../git/git.ts";
import { records } from "../git/git-files.ts";
import { throwawayRepository } from "../git/throwaway-repository.ts";
import type { Checkpoint } from "../records.ts";
import { inCheckpoint, pathInRepo, repoDirOf, startingFolders, unsupportedPath } from "../rules.ts";
import { isInCheckout } from "./directory-status.ts";
import { syncedEnvFiles } from "./env-sync.ts";
import { subRepoDirs } from "./layout.ts";
import { checkpointTrackedPaths, globalExceptions } from "./tracked-files.ts";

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
  const ignored = await ignoredPaths(root, ["", ...dirs], async (dir) => {
    const folder = join(root, dir);
    const hasOwnGit = await isInCheckout(folder);
    return { hasOwnGit, exceptions: hasOwnGit ? await exceptionsInCheckout(folder) : [] };
  });
  return { excludes: (path, isDirectory) => !(isDirectory && dirs.includes(path)) && ignored.has(path) };
}

/** Listings under way, for scans that begin meanwhile. */
const listings = new Map<string, Promise<IgnoredPaths>>();

function ignoredInCopy(copyRoot: string, checkpoint: Checkpoint): Promise<IgnoredPaths> {
  let listing = listings.get(copyRoot);
  if (!listing) {
    const exceptions = exceptionsIn(checkpoint);
    listing = ignoredPaths(copyRoot, [...exceptions.keys()], (dir) => ({
      // The copy may hold Git data of the agent's making, whose settings must not count here.
      hasOwnGit: false,
      exceptions: exceptions.get(dir)!,
    })).finally(() => listings.delete(copyRoot));
    listings.set(copyRoot, listing);
  }
  return listing;
}

/** Kept beside a checkpoint, since that of a large repository takes a moment to go through. */
const knownExceptions = new WeakMap<Checkpoint, ReadonlyMap<string, readonly string[]>>();

/** For each repository of a copy, by its folder, what the global rules must not ignore there. */
function exceptionsIn(checkpoint: Checkpoint): ReadonlyMap<string, readonly string[]> {
  let exceptions = knownExceptions.get(checkpoint);
  if (!exceptions) {
    const dirs = checkpoint.repos.map(({ dir }) => dir);
    const tracked = new Map(["", ...dirs].map((dir) => [dir, [] as string[]]));
    for (const path of checkpointTrackedPaths(checkpoint)) {
      const dir = repoDirOf(dirs, path);
      tracked.get(dir)!.push(pathInRepo(dir, path));
    }
    exceptions = new Map([...tracked].map(([dir, paths]) => [dir, globalExceptions(paths)]));
    knownExceptions.set(checkpoint, exceptions);
  }
  return exceptions;
}

/** What can make an exception, so that a search need not read all that a large repository tracks. */
const EXCEPTIONAL_FILES = ["*.log", ...AMBIGUOUS_FOLDER_NAMES.map((name) => `:(glob)**/${name}/**`)];

/** The same for a checkout of the person's own, with patterns from its top. */
async function exceptionsInCheckout(folder: string): Promise<readonly string[]> {
  const tracked = await git(folder, ["ls-files", "-z", "--full-name", "--", ...EXCEPTIONAL_FILES]);
  return globalExceptions([...records(tracked)].filter((path) => !unsupportedPath(path)));
}

type RepositoryRules = {
  /** Whether its own Git data can be used. Otherwise every file counts as untracked. */
  hasOwnGit: boolean;
  /** What the global rules must not ignore. */
  exceptions: readonly string[];
};

/** Lists what is ignored in the repositories of a folder, each given by its own folder. */
async function ignoredPaths(
  root: string,
  dirs: readonly string[],
  rulesOf: (dir: string) => RepositoryRules | Promise<RepositoryRules>,
): Promise<IgnoredPaths> {
  await using scratch = await throwawayRepository();
  const list = ["ls-files", "-z", "--others", "--ignored", "--directory"];
  const lists = await mapConcurrent(dirs, 4, async (dir, index) => {
    const folder = join(root, dir);
    // An agent may have removed it.
    if (!(await lstatIfPresent(folder))?.isDirectory()) return [dir, new Set<string>()] as const;
    const { hasOwnGit, exceptions } = await rulesOf(dir);
    const globalRules = join(scratch.path, `global-rules-${index}`);
    await writeFile(globalRules, globalGitignore(exceptions));
    const output = hasOwnGit
      ? // The last rule counts, and that is to be the person's.
        await git(folder, [...list, `--exclude-from=${globalRules}`, "--exclude-standard"])
      : await git(folder, ["-c", `core.excludesFile=${globalRules}`, ...list, "--exclude-standard"], {
          env: scratch.environmentFor(folder),
        });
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
