import type { FolderPull, FolderSyncRepo } from "#ipc/projects.ts";
import { classifyGitExit, gitCouldNotPromptForLogin } from "#lib/runtime/git-errors.ts";
import { cutText } from "#shared/cut-text.ts";
import { chooseSource, readRepository } from "../workspace/copies/copy-source.ts";
import { mapRepositories } from "../workspace/folders/layout.ts";
import type { BranchStanding } from "../workspace/git/branch-standing.ts";
import { branchStanding, countBetween, remoteDefaultBranch } from "../workspace/git/branch-standing.ts";
import { git as inspect } from "../workspace/git/git.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import { guardedEnvironment } from "../workspace/git/guarded-repository.ts";
import { ownFiltered } from "../workspace/git/own-filters.ts";
import type { GitSetting } from "../workspace/git/repository-settings.ts";
import type { RepoEntry } from "../workspace/records.ts";
import { pathsBetween } from "./changed-files.ts";
import type { FastForward } from "./fast-forward.ts";
import { fastForward, moveAlone } from "./fast-forward.ts";
import { obstructedSentence, obstructions, operationInProgress, otherWorktree, pathList } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { withPrograms } from "./remote-programs.ts";

type PullOutcome = FolderPull["repos"][number];
/** None means the branch that is checked out. */
type BaseBranch = string | null | undefined;

const MOST_LISTED_PATHS = 20;
/** Short enough for the failures of several repositories to be told together. */
const DETAIL_LENGTH = 300;

/**
 * Fetches what the remote of a repository has now, without touching the person's own branches and tags. Answers why that
 * failed; null also when there is nothing to fetch from.
 */
export async function fetchRepo(
  git: GitWriter,
  { path }: RepoEntry,
  baseBranch: BaseBranch,
  signal: AbortSignal,
  /** Settings of the repository's that name programs, as far as the person knows them. */
  programs: readonly GitSetting[] = [],
): Promise<string | null> {
  const { branch } = await branchStanding(path, baseBranch);
  const followed =
    branch && (await inspect(path, ["config", "--get", `branch.${branch}.remote`], { codes: [1] })).trim();
  const remotes = (await inspect(path, ["remote"])).split("\n");
  const remote = [followed, "origin"].find((name) => name && remotes.includes(name));
  if (!remote) return null;

  const refspecs = (await inspect(path, ["config", "--get-all", `remote.${remote}.fetch`], { codes: [1] })).split("\n");
  // No others: in a mirror, or where tags are followed, pruning would remove what only the person has.
  const toRemoteBranches = refspecs.filter((refspec) => refspec.includes(":refs/remotes/"));
  if (toRemoteBranches.length === 0) return null;
  const exceptions = refspecs.filter((refspec) => refspec.startsWith("^"));
  // Without pruning nobody would notice that a branch is gone there.
  const options = ["--prune", "--no-tags", "--no-recurse-submodules", "--no-write-fetch-head", "--refmap="];
  const argv = ["fetch", ...options, "--", remote, ...toRemoteBranches, ...exceptions];
  const env = withPrograms(await guardedEnvironment(path), programs);
  const result = await git({ argv, cwd: path, env, signal, unasked: true });
  const said = `${result.stderr}\n${result.stdout}`;
  const exit = classifyGitExit(result.exitCode, said);
  if (exit === "ok") return null;
  if (exit === "auth_failed" || gitCouldNotPromptForLogin(said))
    return `Git couldn't sign in to ${remote}. Fetch once from a terminal so Git remembers your login.`;
  if (exit === "network") return `Git couldn't reach ${remote}, so new commits weren't checked.`;
  return `Git couldn't check ${remote} for new commits: ${detail(result)}`;
}

/** Tells where the branch that a new copy would take stands against its remote, for each repository. */
export function readFolderSync(
  repos: readonly RepoEntry[],
  baseBranch: BaseBranch,
  options: { includeUntracked: boolean },
): Promise<FolderSyncRepo[]> {
  const repositories = repos.filter(({ kind }) => kind === "git");
  return mapRepositories(repositories, async (repo) => {
    const standing = await branchStanding(repo.path, baseBranch);
    const finished = await finishedBranch(repo.path, standing);
    const { branch, isCheckedOut, upstream, ahead, behind } = standing;
    return {
      dir: repo.dir,
      name: repo.name,
      branch,
      checkedOut: isCheckedOut && branch !== null,
      upstream: upstream?.name ?? null,
      ahead,
      behind,
      state: syncState(standing, finished),
      finished,
      uncommitted: isCheckedOut && behind > 0 ? await workTakenAlong(repo, baseBranch, options) : null,
    };
  });
}

/** Brings a branch that is only behind its upstream up to that. Every other one stays as it is. */
export async function pullRepo(
  { git, scratchRoot }: Pulling,
  repo: RepoEntry,
  baseBranch: BaseBranch,
): Promise<PullOutcome> {
  const { dir, name, path } = repo;
  const standing = await branchStanding(path, baseBranch);
  const state = syncState(standing, await finishedBranch(path, standing));
  if (state === "up-to-date") return { status: "up-to-date", dir, name };
  if (state !== "behind" && state !== "diverged") return { status: "skipped", dir, name };

  const message =
    state === "diverged" ? divergedSentence(standing) : await moveForward({ git, scratchRoot }, path, standing);
  if (message) return { status: "refused", dir, name, message };
  const { branch, upstream, behind } = standing;
  return {
    status: "pulled",
    dir,
    name,
    branch: branch!,
    upstream: upstream!.name,
    count: behind,
    sha: upstream!.commit,
  };
}

/** Pulls write with this git, and leave notes in this folder of ours meanwhile. */
export type Pulling = Pick<FastForward, "git" | "scratchRoot">;

type Finished = NonNullable<FolderSyncRepo["finished"]>;

/** Set when the checked-out branch has done its work: its remote merged it or has it no more. */
async function finishedBranch(path: string, standing: BranchStanding): Promise<Finished | null> {
  const { branch, isCheckedOut, commit, upstream, isUpstreamGone } = standing;
  const remoteDefault = isCheckedOut && branch && commit ? await remoteDefaultBranch(path) : null;
  const defaultBranch = remoteDefault?.slice(remoteDefault.indexOf("/") + 1);
  if (!defaultBranch || defaultBranch === branch || upstream?.name === remoteDefault) return null;
  const [ahead, behind] = await countBetween(path, commit!, `refs/remotes/${remoteDefault}`);
  if (isUpstreamGone) return { reason: "deleted", defaultBranch, behind };
  return ahead === 0 && behind > 0 ? { reason: "merged", defaultBranch, behind } : null;
}

function syncState({ branch, upstream, ahead, behind }: BranchStanding, finished: Finished | null) {
  if (!branch) return "detached";
  if (finished) return "finished";
  if (!upstream) return "local-only";
  if (behind > 0) return ahead > 0 ? "diverged" : "behind";
  return ahead > 0 ? "ahead" : "up-to-date";
}

/** The person's own changes, when a copy takes the folder as it is for their sake. */
async function workTakenAlong(
  repo: RepoEntry,
  baseBranch: BaseBranch,
  options: { includeUntracked: boolean },
): Promise<FolderSyncRepo["uncommitted"]> {
  const state = await readRepository(repo, baseBranch);
  if (chooseSource(state, options).kind === "commit") return null;
  const paths = [...state.changed, ...(options.includeUntracked ? state.contents.untracked : [])].sort();
  return { count: paths.length, paths: paths.slice(0, MOST_LISTED_PATHS) };
}

function divergedSentence({ branch, upstream, ahead, behind }: BranchStanding): string {
  const commits = (count: number) => (count === 1 ? "1 commit" : `${count} commits`);
  return `${branch} has ${commits(ahead)} that ${upstream!.name} lacks, and lacks ${commits(behind)} of it, so it cannot be fast-forwarded. Merge or rebase it with Git. Nothing was changed.`;
}

/** Moves the branch to its upstream's commit. Answers why that was refused. */
async function moveForward(
  { git, scratchRoot }: Pulling,
  path: string,
  standing: BranchStanding,
): Promise<string | null> {
  const [branch, from, to] = [standing.branch!, standing.commit!, standing.upstream!.commit];
  if (!standing.isCheckedOut) {
    const env = await guardedEnvironment(path);
    const worktree = await otherWorktree(git, path, branch);
    if (worktree)
      return `${branch} is checked out in another worktree (${worktree}). Pull there or switch that worktree to another branch, then try again. Nothing was changed.`;
    return (await moveAlone({ git, repoRoot: path, target: branch, from, to, env }))
      ? null
      : `${branch} changed before the pull landed. Pull again. Nothing was forced.`;
  }

  const inProgress = await operationInProgress(git, path);
  if (inProgress) return inProgress;
  const incoming = await pathsBetween(path, from, to);
  const inTheWay = await obstructions(git, path, incoming);
  if (inTheWay.length > 0) return obstructedSentence(inTheWay, { incoming: "the new commits", action: "pull" });
  const filtered = await ownFiltered(path, incoming);
  if (filtered.length > 0)
    return `Your repository’s own filters change what its files hold, and run only when you pull with Git yourself. The new commits need them for ${pathList(filtered)}. Nothing was changed.`;
  const failure = await fastForward({ git, scratchRoot, repoRoot: path, target: branch, from, to, isGuarded: true });
  return failure?.message ?? null;
}

function detail({ stderr, stdout }: GitResult): string {
  const text = (stderr || stdout).trim().replace(/\n{2,}/g, "\n");
  return cutText(text, DETAIL_LENGTH) || "no reason given";
}
