import { ruleExclusion, unsupportedPath } from "../exclusions.ts";
import { git, repositoryLayout } from "../git/git.ts";
import type { GitFile, GitIndex } from "../git/git-files.ts";
import { readIndex, records } from "../git/git-files.ts";
import type { Skipped } from "../records.ts";
import { isAtOrBelow } from "../repo-paths.ts";
import { hasGitData } from "./layout.ts";
import { listPlainFolder } from "./plain-folder.ts";

/** What lies in a checkout or a plain folder, sorted by what a copy does with it. */
export type FolderContents = {
  /** The index of the checkout; null for a plain folder. */
  index: GitIndex | null;
  /** The files that a copy takes in any case, with what Git has of them. */
  tracked: ReadonlyMap<string, GitFile | null>;
  /** Files that Git doesn't know yet. */
  untracked: string[];
  excluded: string[];
  skipped: Skipped[];
  /** Other repositories below this one, and those that were named. */
  excludedRoots: string[];
  /** The folders of a plain folder. */
  directories: string[] | null;
};

/** Lists a folder as it is now, but for the folders that are named. */
export async function readContents(root: string, excludedRoots: readonly string[]): Promise<FolderContents> {
  return hasGitData(root) ? readCheckout(root, excludedRoots) : readPlainFolder(root, excludedRoots);
}

export type CheckoutContents = FolderContents & { index: GitIndex };

export async function readCheckout(root: string, leftOut: readonly string[]): Promise<CheckoutContents> {
  // Broken Git data would give the files of the repository around the folder.
  await repositoryLayout(root);
  const [index, others] = await Promise.all([
    readIndex(root),
    git(root, ["ls-files", "-z", "--others", "--exclude-standard"]),
  ]);

  const repositories = new Set([...leftOut, ...index.submodules]);
  const untracked: string[] = [];
  const excluded: string[] = [];
  const start = { files: others ? Object.fromEntries(index.files) : {}, excludedRoots: [] };
  const skipped = [...index.unsupported];
  for (const path of records(others)) {
    if (path.endsWith("/")) repositories.add(path.slice(0, -1));
    else if (ruleExclusion(path, start)) excluded.push(path);
    else {
      const unsupported = unsupportedPath(path);
      if (unsupported) skipped.push(unsupported);
      else untracked.push(path);
    }
  }
  const excludedRoots = [...repositories].sort();
  const isInside = (path: string) => !leftOut.some((folder) => isAtOrBelow(path, folder));
  return {
    index,
    tracked: leftOut.length === 0 ? index.files : new Map([...index.files].filter(([path]) => isInside(path))),
    untracked: untracked.filter(isInside).sort(),
    excluded: excluded.filter(isInside).sort(),
    skipped,
    excludedRoots,
    directories: null,
  };
}

/** Fails while a merge is unfinished: which version of a file would a copy take? */
export function assertMerged({ index }: FolderContents): void {
  if (index?.conflicted != null)
    throw new Error(`Resolve the merge conflict before creating a workspace: ${index.conflicted}`);
}

async function readPlainFolder(root: string, leftOut: readonly string[]): Promise<FolderContents> {
  const { files, directories, excluded, repositories, skipped } = await listPlainFolder(root);
  return {
    index: null,
    tracked: new Map(files.map((path) => [path, null])),
    untracked: [],
    excluded,
    skipped,
    excludedRoots: [...new Set([...leftOut, ...repositories])].sort(),
    directories,
  };
}
