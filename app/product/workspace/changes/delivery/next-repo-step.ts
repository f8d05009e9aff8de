import { repoNextSteps } from "../repos/repo-status.ts";
import type { WorkspaceRepo } from "../repos/workspace-repo.ts";

/** The repository with the most pressing step; the first with any work when nothing is left to do. */
export function nextRepoStep(repos: readonly WorkspaceRepo[]): WorkspaceRepo | undefined {
  const [step] = repoNextSteps(repos);
  return repos.find(({ repoId }) => repoId === step?.repoId) ?? repos.find(({ commitCount }) => commitCount > 0);
}
