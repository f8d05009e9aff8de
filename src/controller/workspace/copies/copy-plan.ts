import { sentenceOf } from "../../base/sentence-of.ts";
import { assertMerged, readContents } from "../folders/folder-contents.ts";
import type { FoundRepo } from "../folders/layout.ts";
import { findRepositories, mapRepositories } from "../folders/layout.ts";
import type { GitFile, GitFiles } from "../git/git-files.ts";
import { readCommit, steersCheckout } from "../git/git-files.ts";
import type { Checkpoint, Skipped } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { isAtOrBelow } from "../repo-paths.ts";
import type { CopySource, CopySourceOptions, RepositoryState } from "./copy-source.ts";
import { chooseSource, readRepository } from "./copy-source.ts";

export type CopyPlanOptions = CopySourceOptions & { baseBranch?: string | null | undefined };

/** A file that a copy takes, with its path in its repository. */
export type PlannedFile = {
  path: string;
  /** What Git has of it; null when that is nothing, or may be something else. */
  gitFile: GitFile | null;
  isTracked: boolean;
  /** Whether the folder has the file as the copy takes it. Otherwise it comes out of the commit. */
  isInFolder: boolean;
};

/** What a copy takes of a repository or a plain folder. */
export type RepositoryPlan = {
  repo: FoundRepo;
  start: Omit<Checkpoint["repos"][number], "dir">;
  files: PlannedFile[];
  excludedRoots: string[];
  directories: string[] | null;
  skipped: Skipped[];
};

/**
 * Lists what a copy of a folder takes: of the folder itself first, then of each repository directly below it. As long
 * as the list stays the same, no file came or went, and none was committed. A repository without the base branch gives
 * the one that is checked out, but one of them must have it.
 */
export async function planCopy(root: string, options: CopyPlanOptions): Promise<RepositoryPlan[]> {
  const { rootRepo, subRepos } = await findRepositories(root);
  const dirs = subRepos.map(({ dir }) => dir);
  const plans = await mapRepositories([rootRepo, ...subRepos], async (repo) => {
    const copiedApart = repo === rootRepo ? dirs : [];
    const planned = (repo.kind === "git" ? planCheckout : planPlainFolder)(repo, copiedApart, options);
    const plan = await planned.catch((error) => {
      if (repo === rootRepo) throw error;
      throw new Error(`${repo.dir}: ${sentenceOf(error, "This repository can’t be read.")}`, { cause: error });
    });
    return { repo, ...plan, excludedRoots: plan.excludedRoots.filter((path) => !copiedApart.includes(path)) };
  });
  const { baseBranch } = options;
  // Fetching forgets a branch that its remote has no more. The thread must not start from another one unnoticed.
  if (baseBranch && !plans.some(({ start }) => start.baseBranch))
    throw new Error(
      `There is no branch ${baseBranch} any more, neither in your folder nor on its remote. Start a new thread from another branch, or bring this one back and try again.`,
    );
  return plans;
}

type Plan = Omit<RepositoryPlan, "repo">;

async function planPlainFolder({ path }: FoundRepo, copiedApart: readonly string[]): Promise<Plan> {
  const { tracked, excludedRoots, directories, skipped } = await readContents(path, copiedApart);
  const files = [...tracked.keys()].map((file) => ({ path: file, gitFile: null, isTracked: true, isInFolder: true }));
  return { start: { head: PLAIN_FOLDER, indexHash: null }, files, excludedRoots, directories, skipped };
}

async function planCheckout(repo: FoundRepo, copiedApart: readonly string[], options: CopyPlanOptions): Promise<Plan> {
  const state = await readRepository(repo, options.baseBranch, copiedApart);
  const source = chooseSource(state, options);
  const plan =
    source.kind === "commit"
      ? await planCommit(repo, source, state, copiedApart)
      : planFolder(source, state, options.includeUntracked);
  const { baseBranch } = options;
  return baseBranch && source.branch === baseBranch ? { ...plan, start: { ...plan.start, baseBranch } } : plan;
}

function planFolder(
  { head, indexHash }: CopySource & { kind: "folder" },
  { contents, changed }: RepositoryState,
  includeUntracked: boolean,
): Plan {
  assertMerged(contents);
  const tracked = [...contents.tracked].map(([path, gitFile]) => ({
    path,
    gitFile: changed.has(path) ? null : gitFile,
    isTracked: true,
    isInFolder: true,
  }));
  const untracked = (includeUntracked ? contents.untracked : []).map((path) => ({
    path,
    gitFile: null,
    isTracked: false,
    isInFolder: true,
  }));
  const { excludedRoots, skipped } = contents;
  return { start: { head, indexHash }, files: [...tracked, ...untracked], excludedRoots, directories: null, skipped };
}

/** Most files of a commit are often checked out in the folder, which is much faster than to get them from Git. */
async function planCommit(
  { path: root }: FoundRepo,
  { commit, ref }: CopySource & { kind: "commit" },
  { standing, contents: { index }, changed }: RepositoryState,
  copiedApart: readonly string[],
): Promise<Plan> {
  const isInIndex = standing.isCheckedOut && commit === standing.commit && changed.size === 0;
  const { files, submodules, unsupported } = isInIndex ? index : await readCommit(root, commit);
  const isCheckedOutAlike = isInIndex || checkoutRules(files) === checkoutRules(index.files);
  const isInFolder = (path: string, { blob, mode }: GitFile) => {
    const here = index.files.get(path);
    return isCheckedOutAlike && here?.blob === blob && here.mode === mode && !changed.has(path);
  };
  return {
    start: { head: commit, indexHash: null, ...(ref && { sourceRef: ref }) },
    files: [...files]
      .filter(([path]) => !copiedApart.some((dir) => isAtOrBelow(path, dir)))
      .map(([path, gitFile]) => ({ path, gitFile, isTracked: true, isInFolder: isInFolder(path, gitFile) })),
    excludedRoots: submodules,
    directories: null,
    skipped: unsupported,
  };
}

function checkoutRules(files: GitFiles["files"]): string {
  return JSON.stringify([...files].filter(([path]) => steersCheckout(path)));
}
