/*
 * Turns the state of a workspace's repositories into what the person reads: a badge and a next
 * step for each, and totals over all. Badge and step are decided by the first case that holds, so
 * the order of the cases is the rule. `countSteps` has to follow the order of `nextStep`,
 * otherwise the summary counts a repository for another step than the list shows. The first entry
 * of `prs` is taken as the current pull request throughout.
 */
import type { Tone } from "#kit/tones.ts";
import { counted, numberText } from "../../../shell/base/figure-texts.ts";
import { prStatusTone } from "../../../shell/base/status/status-tones.ts";
import type { DeliveryVerb } from "../delivery/work-places.ts";
import { isInConflict, isMergedElsewhere, needsPullRequest, type WorkspaceRepo } from "./workspace-repo.ts";

/**
 * A null `label` means there is no word to show; `kind` still tells the cases apart.
 */
export type RepoBadge = {
  kind: "conflict" | "pr_needs_update" | "dirty" | "pr_open" | "merged" | "committed" | "clean";
  label: string | null;
  tone: Tone;
  needsAttention: boolean;
};

const badge = (kind: RepoBadge["kind"], label: string | null, tone: Tone, needsAttention = false): RepoBadge => ({
  kind,
  label,
  tone,
  needsAttention,
});

/** How far a repository is, in a word: the first thing that holds decides. */
export function repoDeliveryBadge(repo: WorkspaceRepo): RepoBadge {
  const [current] = repo.prs;
  if (isInConflict(repo)) return badge("conflict", "conflict", "danger", true);
  if (current?.needsUpdate) return badge("pr_needs_update", "PR stale", prStatusTone("open", true), true);
  // Stands before the open pull request: with uncommitted changes and an open PR #7 the badge says
  // `uncommitted`, unless the PR is stale, which comes first.
  if (repo.hasChanges) return badge("dirty", "uncommitted", "attention", true);
  if (current?.status === "open") return badge("pr_open", `PR #${current.number}`, prStatusTone("open"));
  if (current?.status === "merged" || repo.projectGit === "merged")
    return badge("merged", "merged", prStatusTone("merged"));
  // Commits that no case above covers. The badge has no word but asks for attention.
  if (repo.commitCount > 0) return badge("committed", null, "success", true);
  return badge("clean", "unchanged", "neutral");
}

export function summarizeRepos(repos: readonly WorkspaceRepo[]) {
  // A repository without a branch adds nothing, and a name shared by several counts once. Three
  // repositories on `a`, `a` and none give one branch, and so the label `a`.
  const branches = new Set(repos.flatMap(({ branchName }) => branchName ?? []));
  // These totals may overlap: a repository with both commits and changes counts once in
  // `changedRepos` and again in `uncommittedRepos`.
  return {
    totalRepos: repos.length,
    changedRepos: repos.filter(({ commitCount, hasChanges }) => hasChanges || commitCount > 0).length,
    commitCount: repos.reduce((sum, { commitCount }) => sum + commitCount, 0),
    uncommittedRepos: repos.filter(({ hasChanges }) => hasChanges).length,
    conflictRepos: repos.filter(isInConflict).length,
    branchLabel: branches.size === 1 ? [...branches][0]! : null,
    branchCount: branches.size,
  };
}

/**
 * `blocked` means something has to be cleared first, `action` that the step can be taken, `ready`
 * that nothing is left to do.
 */
export type NextStep = {
  repoId: string;
  severity: "blocked" | "action" | "ready";
  title: string;
  detail: string | null;
  /** What does it; null when there is nothing to do. */
  verb: DeliveryVerb | null;
};

/**
 * Lower comes first in the sorted list.
 */
const RANKS = { blocked: 0, action: 1, ready: 2 };

/** What is to be done next in each repository, the most pressing first. */
export function repoNextSteps(repos: readonly WorkspaceRepo[]): NextStep[] {
  // Repositories without a step drop out through the empty array. `flatMap` makes a new list, so
  // the sort leaves the caller's order alone, and being stable it keeps that order among steps of
  // equal rank.
  return repos
    .flatMap((repo) => {
      const step = nextStep(repo);
      return step ? [{ repoId: repo.repoId, ...step }] : [];
    })
    .sort((one, other) => RANKS[one.severity] - RANKS[other.severity]);
}

/**
 * Each case relies on those above it having failed. A new one has to go to the right place here
 * and in `countSteps`.
 */
function nextStep(repo: WorkspaceRepo): Omit<NextStep, "repoId"> | null {
  const [current] = repo.prs;
  const step = (
    severity: NextStep["severity"],
    title: string,
    verb: NextStep["verb"] = null,
    detail: string | null = null,
  ) => ({ severity, title, detail, verb });
  if (isInConflict(repo)) return step("blocked", "resolve conflicts with the base branch", "merge");
  if (isMergedElsewhere(repo)) return step("action", "pull what was merged on GitHub", "pull");
  // Being behind matters only with commits of its own; without any, the later cases decide. It
  // also comes before uncommitted changes, so a repository with both is told to update first.
  if (repo.projectGit === "behind" && repo.commitCount > 0)
    return step("blocked", "update from base — the project moved on", "merge");
  if (repo.hasChanges) return step("action", "commit the changes", "commit", "not on a branch yet");
  const commits = counted(repo.commitCount, "commit");
  // With a pull request at hand the step is to update it, otherwise to open one. The merge into
  // the project is offered only where no pull request is needed.
  if (needsPullRequest(repo))
    return step(
      "action",
      current ? `update pull request #${current.number}` : "open a pull request",
      "pull-request",
      commits,
    );
  if (repo.projectGit === "ready" && repo.commitCount > 0)
    return step("action", "merge into the project", "merge", commits);
  if (isBlocked(repo)) return step("blocked", "something is in the way of the merge", "merge", commits);
  // Reached only when nothing is left to do, so these steps have no verb.
  if (current?.status === "open") return step("ready", `pull request #${current.number} is up to date`);
  if (current?.status === "merged" || repo.projectGit === "merged") return step("ready", "merged");
  // No commits to bring on, no changes and no pull request that is open or merged: such a
  // repository isn't listed.
  return null;
}

/** The thread's commits can't go into the project now, and nothing else brings them on. */
export const isBlocked = ({ commitCount, projectGit }: WorkspaceRepo): boolean =>
  projectGit === "blocked" && commitCount > 0;

/**
 * The numbers don't overlap, so together they are at most the number of repositories. One that is
 * up to date counts nowhere.
 */
export type StepCounts = {
  conflictRepos: number;
  projectGitBehindRepos: number;
  manualCommitRepos: number;
  prOpenRepos: number;
  prUpdateRepos: number;
  projectGitMergeableRepos: number;
  pullRepos: number;
  blockedRepos: number;
};

/** The steps of all repositories, in numbers. Each repository counts for the one that comes first. */
export function countSteps(repos: readonly WorkspaceRepo[]): StepCounts {
  const conflicting = repos.filter(isInConflict);
  const pulls = repos.filter((repo) => !conflicting.includes(repo) && isMergedElsewhere(repo));
  // Each group is taken out before the next is formed, which does the work of the early returns in
  // `nextStep`. A repository that is behind with two commits and has changes counts as behind, not
  // as one to commit.
  const others = repos.filter((repo) => !conflicting.includes(repo) && !pulls.includes(repo));
  const behind = others.filter(({ commitCount, projectGit }) => projectGit === "behind" && commitCount > 0);
  const dirty = others.filter((repo) => !behind.includes(repo) && repo.hasChanges);
  const clean = others.filter((repo) => !behind.includes(repo) && !dirty.includes(repo));
  // These split by `needsUpdate` below. Without a pull request there is no such mark, and the
  // repository counts as one to open.
  const proposed = clean.filter(needsPullRequest);
  return {
    conflictRepos: conflicting.length,
    projectGitBehindRepos: behind.length,
    manualCommitRepos: dirty.length,
    prOpenRepos: proposed.filter(({ prs }) => !prs[0]?.needsUpdate).length,
    prUpdateRepos: proposed.filter(({ prs }) => prs[0]?.needsUpdate).length,
    projectGitMergeableRepos: clean.filter(
      (repo) => !proposed.includes(repo) && repo.projectGit === "ready" && repo.commitCount > 0,
    ).length,
    pullRepos: pulls.length,
    blockedRepos: clean.filter((repo) => !proposed.includes(repo) && isBlocked(repo)).length,
  };
}

export function nextStepsSummary(counts: StepCounts): string {
  const pulls = (count: number) => (count === 1 ? "PR" : "PRs");
  // The order here is the order of the text, whatever the severity of the steps.
  const parts: [count: number, text: string][] = [
    [counts.conflictRepos, counts.conflictRepos === 1 ? "conflict" : "conflicts"],
    [counts.projectGitBehindRepos, "behind the project"],
    [counts.manualCommitRepos, "to commit"],
    [counts.prOpenRepos, `${pulls(counts.prOpenRepos)} to open`],
    [counts.prUpdateRepos, `${pulls(counts.prUpdateRepos)} to update`],
    [counts.projectGitMergeableRepos, "to merge"],
    [counts.pullRepos, "to pull"],
    [counts.blockedRepos, "can’t be merged yet"],
  ];
  // Groups with a count of zero are left out. With one pull request to open and two repositories
  // to pull, two parts remain, joined by a dot.
  const shown = parts.filter(([count]) => count > 0).map(([count, text]) => `${numberText(count)} ${text}`);
  // With no part left the joined text is empty, and the sentence takes its place.
  return shown.join(" · ") || "Everything is up to date";
}
