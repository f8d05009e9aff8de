/*
 * Derives what the transcript shows about delivery from a thread's repositories and runs, as one
 * computed value that follows changes in either. Pull requests are flattened over the repositories
 * and joined with their status, then reduced to one label and one attention flag. Commits are
 * grouped under the run that is to show them: a commit stage where one fits, otherwise the run
 * named by the commit itself. The value is null while the thread has no repositories.
 */
import { computed, type Ref } from "vue";
import type { DeliveryCommit } from "#ipc/delivery.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { pullRequestDisplay } from "../../../transcript/stages/pull-request-display.ts";
import type { CommitEntry, PullRequestEntry, ThreadDelivery } from "../../../transcript/stages/thread-delivery.ts";
import type { StatusEntry } from "../pull-requests/pull-request-statuses.ts";
import type { WorkspaceRepo } from "../repos/workspace-repo.ts";
import type { LocalDelivery } from "./local-delivery.ts";

/** What the transcript tells of a thread's commits and pull requests. */
export function useStageDelivery(
  { busy, pullRequestStatus, refused, repos, showCommit }: LocalDelivery,
  runs: Readonly<Ref<readonly ConversationRun[]>>,
): Readonly<Ref<ThreadDelivery | null>> {
  return computed(() => {
    if (repos.value.length === 0) return null;
    const pullRequests = repos.value.flatMap((repo) =>
      pullRequestEntries(repo, (number) => pullRequestStatus(repo, number)),
    );
    // The first pull request gives the label for all, while a single one in need of attention is
    // enough to raise the flag.
    const displays = pullRequests.map(({ reading }) => pullRequestDisplay(reading));
    // A refusal in one repository is enough, but it stays hidden while a pull request is under
    // way, as the busy label is tried first.
    const failed = repos.value.some(({ repoId }) => refused("pull-request", repoId));
    return {
      commitsByRun: commitsByRun(repos.value, runs.value),
      repoNameById: new Map(repos.value.map(({ displayName, repoId }) => [repoId, displayName])),
      mergeOf: () => undefined,
      pullRequests,
      pullRequestsStatus: displays[0]?.label ?? null,
      pullRequestsNeedAttention: displays.some(({ tone }) => tone === "attention" || tone === "danger"),
      operation:
        busy.value?.verb === "pull-request"
          ? { label: busy.value.label, failed: false }
          : failed
            ? { label: "No pull request was opened", failed: true }
            : null,
      pendingBaseUpdate: null,
      baseUpdateBusy: false,
      openCommit: showCommit,
    };
  });
}

function pullRequestEntries(
  { prs, repoId }: WorkspaceRepo,
  entryOf: (number: number) => StatusEntry | undefined,
): PullRequestEntry[] {
  return prs.map(({ needsUpdate, number, repoFullName, status: prStatus, url }) => {
    // Without an entry the reading has neither status nor error, and does not count as loading
    // either.
    const { error = null, status = null } = entryOf(number) ?? {};
    return {
      repoId,
      number,
      url,
      ghRepoFullName: repoFullName,
      reading: { prStatus, needsUpdate, loading: false, status, error: error !== null },
    };
  });
}

/** By the stage that wrote a commit's message, else by the run whose work it holds. */
function commitsByRun(
  repos: readonly WorkspaceRepo[],
  runs: readonly ConversationRun[],
): ReadonlyMap<string, readonly CommitEntry[]> {
  const stages = runs
    .filter(({ botSlug }) => botSlug === "commit")
    .toSorted((one, other) => one.startedAt.getTime() - other.startedAt.getTime());
  // With stages begun at 10:00 and 10:30 for the same parent run, a commit made at 10:15 goes to
  // the first. findLast relies on the ascending sort above.
  const makerOf = ({ createdAt, runId }: DeliveryCommit) =>
    stages.findLast((stage) => stage.parentRunId === runId && stage.startedAt.getTime() <= Date.parse(createdAt))?.id ??
    runId;

  const commits = new Map<string, CommitEntry[]>();
  for (const { newCommitCount, repoId, state } of repos) {
    // Indexes are taken before the reversal so that the merged test below holds: with five commits
    // and newCommitCount 2, indexes 0 and 1 are new and 2 to 4 are merged.
    for (const [index, commit] of [...state.commits.entries()].reverse()) {
      const maker = makerOf(commit);
      if (maker === null) continue;
      const { additions, deletions, filesChanged, message, sha, shortSha } = commit;
      commits.set(maker, [
        ...(commits.get(maker) ?? []),
        {
          id: `${repoId}:${sha}`,
          repoId,
          sha,
          shortSha,
          message,
          merged: index >= newCommitCount,
          filesChanged,
          additions,
          deletions,
        },
      ]);
    }
  }
  return commits;
}
