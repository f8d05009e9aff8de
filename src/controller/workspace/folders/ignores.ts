import { writeFile } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import {
  GLOBAL_GITIGNORE_CONTENT,
  isDependencyOrBuildFolder,
  PLAIN_FOLDER_GITIGNORE,
} from "#shared/workspace/global-gitignore.ts";
import { ignoresLetterCase } from "../../base/folded-name.ts";
import { lstatIfPresent, mapConcurrent, safePath } from "../../base/paths.ts";
import { syncedEnvFiles } from "../env-files/env-sync.ts";
import { isGeneratedEnvFile } from "../env-files/generated-env-file.ts";
import { usualExclusion } from "../exclusions.ts";
import { git } from "../git/git.ts";
import { dottedPaths, records } from "../git/git-files.ts";
import { throwawayRepository } from "../git/throwaway-repository.ts";
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { foldersOf, pathInRepo, repoDirOf, workspacePathOf } from "../repo-paths.ts";
import { startingPaths } from "../starting-paths.ts";
import { isInCheckout } from "./directory-status.ts";
import { subRepoDirs } from "./layout.ts";

export type Ignores = {
  /** Whether a file is there but is no work of the thread's. */
  excludes(path: string, isDirectory: boolean): boolean;
  /** Whether the project has the file, or a file in the folder, by what the copy started with or by what Git tracks. */
  isKnown(path: string, isDirectory: boolean): boolean;
};

export type CopyIgnores = Ignores & {
  /** Whether only our rules exclude a new file, not the project's own. A line with "!" in those takes it in. */
  isLeftOut(path: string): boolean;
};

/**
 * What a thread's copy ignores now. Ask afresh for each scan: Git also names a folder whose files all happen to be
 * ignored, and another file may come into it. `wholeCopy` is given when the copy is that of one repository of several.
 */
export async function workspaceIgnores(
  copyRoot: string,
  checkpoint: Checkpoint,
  wholeCopy = copyRoot,
): Promise<CopyIgnores> {
  // Fails when the copy is gone or a link is in its place.
  await safePath(copyRoot, "any");
  const dirs = checkpoint.repos.map(({ dir }) => dir);
  const [ignored, synced] = await Promise.all([
    ignoredInCopy(copyRoot, checkpoint),
    syncedEnvFiles(dirname(wholeCopy)),
  ]);
  /** What holds the person's settings and secrets is no work, whatever the project's own rules take in. */
  const isLocal = (path: string) =>
    synced.has(join(relative(wholeCopy, copyRoot), path)) || isGeneratedEnvFile(join(copyRoot, path));
  const start = startingPaths(copyRoot, checkpoint);
  return {
    excludes: (path, isDirectory) =>
      start.fileAt(path) === null &&
      !(isDirectory && (start.hasFolder(path) || dirs.includes(path))) &&
      (ignored.has(path) || isLocal(path)),
    isKnown: (path, isDirectory) => (isDirectory ? start.hasFolder(path) : start.fileAt(path) !== null),
    isLeftOut: (path) => hasAtOrAbove(ignored.leftOut, path) && !isLocal(path),
  };
}

/** What the person's own folder ignores, for a thread that works in it. */
export async function directoryIgnores(root: string): Promise<Ignores> {
  const dirs = await subRepoDirs(root);
  const tracked = new Set<string>();
  const ignored = await ignoredPaths(root, ["", ...dirs], async (dir) => {
    const folder = join(root, dir);
    const hasOwnGit = await isInCheckout(folder);
    if (hasOwnGit)
      for (const path of records(await git(folder, ["ls-files", "-z"]))) tracked.add(workspacePathOf(dir, path));
    return { hasOwnGit, rules: hasOwnGit ? GLOBAL_GITIGNORE_CONTENT : PLAIN_FOLDER_GITIGNORE };
  });
  const folders = foldersOf(tracked);
  return {
    excludes: (path, isDirectory) => !(isDirectory && dirs.includes(path)) && ignored.has(path),
    isKnown: (path, isDirectory) => (isDirectory ? folders : tracked).has(path),
  };
}

/** Listings under way, for scans that begin meanwhile. */
const listings = new Map<string, Promise<IgnoredPaths>>();

function ignoredInCopy(copyRoot: string, { head, repos }: Checkpoint): Promise<IgnoredPaths> {
  let listing = listings.get(copyRoot);
  if (!listing) {
    const dirs = ["", ...repos.map(({ dir }) => dir)];
    listing = ignoredPaths(copyRoot, dirs, (dir) => ({
      // The copy may hold Git data of the agent's making, whose settings must not count here.
      hasOwnGit: false,
      rules: dir === "" && head === PLAIN_FOLDER ? PLAIN_FOLDER_GITIGNORE : GLOBAL_GITIGNORE_CONTENT,
    })).finally(() => listings.delete(copyRoot));
    listings.set(copyRoot, listing);
  }
  return listing;
}

type RepositoryRules = {
  /** Whether its own Git data can be used. Otherwise every file counts as untracked. */
  hasOwnGit: boolean;
  /** What counts besides its own rules, and less than those. */
  rules: string;
};

/** Lists what is ignored in the repositories of a folder, each given by its own folder. */
async function ignoredPaths(
  root: string,
  dirs: readonly string[],
  rulesOf: (dir: string) => RepositoryRules | Promise<RepositoryRules>,
): Promise<IgnoredPaths> {
  await using scratch = await throwawayRepository();
  const list = ["ls-files", "-z", "--others", "--ignored", "--directory"];
  const leftOut = new Set<string>();
  const lists = await mapConcurrent(dirs, 4, async (dir, index) => {
    const folder = join(root, dir);
    // An agent may have removed it.
    if (!(await lstatIfPresent(folder))?.isDirectory()) return [dir, new Set<string>()] as const;
    const { hasOwnGit, rules } = await rulesOf(dir);
    const ourRules = join(scratch.path, `rules-${index}`);
    await writeFile(ourRules, rules);
    if (hasOwnGit) {
      // The last rule counts, and that is to be the person's.
      const output = await git(folder, [...list, `--exclude-from=${ourRules}`, "--exclude-standard"]);
      return [dir, pathsIn(output)] as const;
    }
    const env = scratch.environmentFor(folder);
    const settings = [`core.excludesFile=${ourRules}`, `core.ignorecase=${ignoresLetterCase(folder)}`];
    const read = (argv: string[], options = {}) =>
      git(folder, [...settings.flatMap((setting) => ["-c", setting]), ...argv], { env, ...options });
    const paths = pathsIn(await read([...list, "--exclude-standard"]));
    const input = dottedPaths([...paths].filter(isUsuallyLeftOut));
    const matches = input && (await read(["check-ignore", "-z", "-v", "--no-index", "--stdin"], { input, codes: [1] }));
    // The file with the rule, its line, the rule, the path.
    for (const [, file, path] of matches.matchAll(/([^\0]*)\0[^\0]*\0[^\0]*\0\.\/([^\0]*)\0/g))
      if (file === ourRules) leftOut.add(workspacePathOf(dir, path!));
    return [dir, paths] as const;
  });
  return new IgnoredPaths(new Map(lists), leftOut);
}

function pathsIn(output: string): Set<string> {
  return new Set([...records(output)].map((path) => path.replace(/\/$/, "")));
}

function isUsuallyLeftOut(path: string): boolean {
  const name = basename(path);
  return /\.(?:pyc|log)$/.test(name) || isDependencyOrBuildFolder(name) || usualExclusion(name) !== null;
}

/** The ignored paths of each repository, by its folder. One entry stands for all that lies below it. */
class IgnoredPaths {
  readonly #dirs: readonly string[];
  readonly #lists: ReadonlyMap<string, ReadonlySet<string>>;

  /** Those that only our rules name. */
  readonly leftOut: ReadonlySet<string>;

  constructor(lists: ReadonlyMap<string, ReadonlySet<string>>, leftOut: ReadonlySet<string>) {
    this.#dirs = [...lists.keys()];
    this.#lists = lists;
    this.leftOut = leftOut;
  }

  has(path: string): boolean {
    const dir = repoDirOf(this.#dirs, path);
    return hasAtOrAbove(this.#lists.get(dir)!, pathInRepo(dir, path));
  }
}

function hasAtOrAbove(paths: ReadonlySet<string>, path: string): boolean {
  for (let end = path.length; end > 0; end = path.lastIndexOf("/", end - 1))
    if (paths.has(path.slice(0, end))) return true;
  return false;
}
