/*
 * Collects the branches of each Git repository in a project's folder, then counts in how many of
 * them a name occurs. The counts order the merged list, and the suggestion is picked from that
 * order.
 */
import type { ProjectBranches } from "#ipc/projects.ts";
import { git, repositoryLayout } from "../git/git.ts";
import type { RepoEntry } from "../records.ts";
import { detectFolderLayout, mapRepositories } from "./layout.ts";

/** Lists the branches that a new thread of the project can start from. */
export async function listProjectBranches(root: string, projectName: string): Promise<ProjectBranches> {
  const { rootRepo, subRepos } = await detectFolderLayout(root);
  const repositories = [{ ...rootRepo, name: projectName }, ...subRepos].filter(({ kind }) => kind === "git");
  const repos = await mapRepositories(repositories, repositoryBranches);

  const counts = new Map<string, number>();
  // Names are unique within a repository, so each count is a number of repositories.
  for (const name of repos.flatMap((repo) => repo.branches)) counts.set(name, (counts.get(name) ?? 0) + 1);
  const branches = [...counts]
    .map(([name, repoCount]) => ({ name, repoCount }))
    .sort((a, b) => b.repoCount - a.repoCount || (a.name < b.name ? -1 : 1));
  const isCheckedOut = (name: string) => repos.some(({ defaultBranch }) => defaultBranch === name);
  // The list is already sorted, so the first match is the most widely shared branch that no
  // repository has checked out.
  const suggested = branches.find(({ name, repoCount }) => repoCount > 1 && !isCheckedOut(name));
  return { repos, branches, suggested: suggested?.name ?? null };
}

async function repositoryBranches({ dir, name, path, branch }: RepoEntry): Promise<ProjectBranches["repos"][number]> {
  const repo = { repoId: dir || ".", fullName: name, defaultBranch: branch };
  try {
    // Broken Git data would give the branches of the repository around the folder.
    const [branches] = await Promise.all([branchNames(path), repositoryLayout(path)]);
    return { ...repo, branches, error: null };
  } catch (error) {
    // The failure becomes part of this repository's entry, so the rest are still listed.
    return { ...repo, branches: [], error: (error as Error).message };
  }
}

async function branchNames(root: string): Promise<string[]> {
  const output = await git(root, ["for-each-ref", "--format=%(refname)", "refs/heads/", "refs/remotes/origin/"]);
  const names = output.split("\n").map((ref) => ref.replace(/^refs\/(?:heads|remotes\/origin)\//, ""));
  // A branch that is both local and on origin appears once; empty output splits into one empty
  // name, and origin/HEAD shortens to "HEAD", which is no branch.
  return [...new Set(names)].filter((name) => name !== "" && name !== "HEAD").sort();
}
