import { readdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { isRelativePath } from "#shared/workspace/relative-path.ts";
import { lookAt, mapConcurrent } from "../../base/paths.ts";
import { checkedOutBranch } from "../git/branch-standing.ts";
import { originHost, repositoryLayout } from "../git/git.ts";
import { NoOwnGitData } from "../git/git-data.ts";
import type { Checkpoint, FolderLayout, RepoEntry } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";

/** A repository as its place tells it, without a look into its Git data. */
export type FoundRepo = Pick<RepoEntry, "dir" | "name" | "kind" | "path">;

/** Finds which repositories a project's folder holds: itself, and those in its folders. */
export async function findRepositories(root: string): Promise<{ rootRepo: FoundRepo; subRepos: FoundRepo[] }> {
  const found = (path: string, dir: string, kind: RepoEntry["kind"]) => ({ dir, name: folderName(path), kind, path });
  return {
    rootRepo: found(root, "", hasGitData(root) ? "git" : "folder"),
    subRepos: (await subRepoDirs(root))
      .filter((dir) => holdsRepository(join(root, dir)))
      .map((dir) => found(join(root, dir), dir, "git")),
  };
}

/** Finds the repositories of a project's folder, and what is checked out in each. */
export async function detectFolderLayout(root: string): Promise<FolderLayout> {
  const found = await findRepositories(root);
  const [rootRepo, ...subRepos] = await mapRepositories([found.rootRepo, ...found.subRepos], describe);
  const isMulti = subRepos.length > 0;
  const kind = rootRepo!.kind === "git" ? (isMulti ? "multi-context" : "single") : isMulti ? "multi-flat" : "folder";
  return { kind, root, rootRepo: rootRepo!, subRepos };
}

/** The folders directly below the root that are repositories of their own, sorted. */
export async function subRepoDirs(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)
    .filter((name) => !name.startsWith(".") && name !== "node_modules" && name !== "vendor" && isRelativePath(name))
    .filter((name) => hasGitData(join(root, name)))
    .sort();
}

/** Runs the action over repositories of a folder, some at a time, and gives the results in their order. */
export function mapRepositories<Repo, Result>(
  repositories: readonly Repo[],
  action: (repository: Repo) => Promise<Result>,
): Promise<Result[]> {
  return mapConcurrent(repositories, 8, action);
}

/** Whether the folder is the top of a checkout, going by what lies in it. */
export function hasGitData(folder: string): boolean {
  return lookAt(join(folder, ".git")) !== null;
}

/**
 * Whether a folder in a project is a repository of its own. One without a branch, as `cargo new` makes it, has nothing yet
 * that a copy could start from: until its first commit it is a folder like others.
 */
export function holdsRepository(folder: string): boolean {
  const gitData = join(folder, ".git");
  const found = lookAt(gitData);
  if (!found?.isDirectory()) return found !== null;
  if (["packed-refs", "reftable"].some((name) => lookAt(join(gitData, name)))) return true;
  try {
    return ["heads", "remotes"].some((name) => {
      const refs = join(gitData, "refs", name);
      return lookAt(refs) !== null && readdirSync(refs).length > 0;
    });
  } catch {
    return true; // Whoever reads it gets told.
  }
}

async function describe(repo: FoundRepo): Promise<RepoEntry> {
  const isWhole = repo.kind === "git" && (await isRepository(repo.path));
  const [branch, remoteHost] = isWhole
    ? await Promise.all([checkedOutBranch(repo.path), originHost(repo.path)])
    : [null, null];
  return { ...repo, writable: repo.kind === "git", branch, remoteHost };
}

/** False for Git data that can't be used. Whoever reads the repository gets told. */
export async function isRepository(folder: string): Promise<boolean> {
  try {
    await repositoryLayout(folder);
    return true;
  } catch (error) {
    if (error instanceof NoOwnGitData) return false;
    throw error;
  }
}

function folderName(path: string): string {
  return basename(path) || "Folder";
}

/** The repository folders of a project: null for one repository or none, "." for the folder itself. */
export function detectedRepoDirs({ rootRepo, subRepos }: FolderLayout): string[] | null {
  return repoDirs(
    rootRepo.kind === "git",
    subRepos.map(({ dir }) => dir),
  );
}

/** The same list as `detectedRepoDirs` gave when the copy was made. */
export function checkpointRepoDirs({ head, repos }: Pick<Checkpoint, "head" | "repos">): string[] | null {
  return repoDirs(
    head !== PLAIN_FOLDER,
    repos.map(({ dir }) => dir),
  );
}

/** The commits that a copy was made from, by the folders of its repositories; null for the root. */
export function checkpointCommits({ head, repos }: Pick<Checkpoint, "head" | "repos">): [string | null, string][] {
  const heads: [string | null, string][] = repos.map(({ dir, head }) => [dir, head]);
  return head === PLAIN_FOLDER ? heads : [[null, head], ...heads];
}

function repoDirs(isRootGit: boolean, dirs: string[]): string[] | null {
  if (dirs.length === 0) return null;
  return isRootGit ? [".", ...dirs] : dirs;
}
