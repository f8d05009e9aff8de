/*
 * Connects a window's delivery requests to the run side's delivery and GitHub services. Entries
 * that commit, merge, push, apply, or open or close a pull request use `whileOpen` and fail once
 * the run side closes; the others use `forWindow`. Merging and applying also report that the
 * thread's folder changed.
 */
import { forWindow, whileOpen } from "./entry.ts";

export const deliveryOperations = {
  deliveryCommits: forWindow("delivery.commits", ({ delivery }, { threadId, repoDir }) =>
    delivery.commits(threadId, repoDir),
  ),
  deliveryCommitFiles: forWindow("delivery.commitFiles", ({ delivery }, commit) => delivery.commitFiles(commit)),
  deliveryCommitDiff: forWindow("delivery.commitDiff", ({ delivery }, commit) => delivery.commitDiff(commit)),
  deliveryCommitFileContent: forWindow("delivery.commitFileContent", ({ delivery }, commit) =>
    delivery.commitFileContent(commit),
  ),
  deliveryState: forWindow("delivery.state", ({ delivery }, { threadId }) =>
    delivery.state(threadId, { isFollowed: true }),
  ),
  deliveryCommit: whileOpen("delivery.commit", ({ delivery }, { threadId, repoDirs }) =>
    delivery.commit(threadId, { repoDirs }),
  ),
  deliveryMerge: whileOpen("delivery.merge", async (execution, { threadId, repoDir, target }) => {
    const result = await execution.delivery.merge(threadId, repoDir, target);
    // A merge can resolve with another status instead of throwing, so the result has to be checked
    // before a change is reported.
    if (result.status === "merged") execution.folderChanged(threadId);
    return result;
  }),
  deliveryPush: whileOpen("delivery.push", ({ delivery }, { threadId, repoDirs }) =>
    delivery.push(threadId, { repoDirs }),
  ),
  deliveryPullRequest: whileOpen("delivery.pullRequest", ({ delivery }, { threadId, ...options }) =>
    delivery.pullRequest(threadId, options),
  ),
  deliverySyncPullRequests: forWindow("delivery.syncPullRequests", ({ delivery, github }, { threadId }) => {
    // Comes before the sync, so the watcher learns of the view even if syncing fails.
    github.watcher.viewed(threadId);
    return delivery.syncPullRequests(threadId);
  }),
  deliveryPullRequestStatus: forWindow("delivery.pullRequestStatus", ({ github }, pull) =>
    github.pullRequests.status(pull),
  ),
  deliveryClosePullRequest: whileOpen("delivery.closePullRequest", ({ github }, pull) =>
    github.pullRequests.close(pull),
  ),
  deliveryApply: whileOpen("delivery.apply", async (execution, { threadId, entries }) => {
    const result = await execution.delivery.apply(threadId, entries);
    // Reported whatever the result says, but skipped if `apply` throws.
    execution.folderChanged(threadId);
    return result;
  }),
};
