import { z } from "zod";
import { commitDiffPayloadSchema } from "#shared/delivery/commit-diff.ts";
import { uuidSchema } from "#shared/ids.ts";
import { WORKSPACE_PATH_MAX, workspacePathSchema } from "#shared/workspace/paths.ts";
import { operation } from "./envelope.ts";
import {
  applyActionSchema,
  applyCountsSchema,
  changeStatusSchema,
  copyHashSchema,
  exclusionReasonSchema,
} from "./workspace.ts";

/** How many files a merge state names; it counts the rest. */
export const MERGE_PATHS_LISTED = 1_000;

/**
 * What else a reply carries at most: items of a list, characters of a text. A thread's work can outgrow each of them,
 * and a reply beyond one reaches no window, so whoever makes the reply cuts to these and keeps the newest.
 */
export const DELIVERY_LIMITS = {
  repositories: 1_000,
  /** In the list of a repository's commits; its state has fewer. */
  commits: 5_000,
  stateCommits: 500,
  commitFiles: 5_000,
  skippedFiles: 5_000,
  pullRequests: 100,
  /** The files in the way of a merge. */
  obstructions: 5_000,
  applyEntries: 2_000,

  commitMessage: 20_000,
  /** A name, or an e-mail address. */
  author: 500,
  message: 32_000,
  hookOutput: 5_000,
  pullRequestTitle: 1_000,
} as const;

const count = z.int().min(0);
/** A branch, a remote, or a repository of GitHub as "owner/name". */
const name = z.string().max(300);
const path = z.string().max(WORKSPACE_PATH_MAX);
const message = z.string().max(DELIVERY_LIMITS.message);
const author = z.string().max(DELIVERY_LIMITS.author);
const sha = z.string().regex(/^[0-9a-f]{40,64}$/);

/** A repository of the thread's folder: empty for the folder's own, else the name of a first-level folder. */
export const repoDirSchema = z
  .string()
  .regex(/^(?!\.)[^/\\\u0000-\u001f\u007f]{0,255}$/, "must be a first-level repository directory");

/** A commit that was made on a thread's branch. */
export const deliveryCommitSchema = z.strictObject({
  sha,
  shortSha: z.string().max(64),
  message: z.string().max(DELIVERY_LIMITS.commitMessage),
  branchName: name,
  parentSha: sha,
  /** The thread's latest run at that time; null for a commit that updated the branch from its base. */
  runId: uuidSchema.nullable(),
  authorName: author,
  authorEmail: author,
  filesChanged: count,
  additions: count,
  deletions: count,
  files: z
    .array(z.strictObject({ path, status: changeStatusSchema, additions: count, deletions: count }))
    .max(DELIVERY_LIMITS.commitFiles),
  createdAt: z.string().max(64),
});
export type DeliveryCommit = z.infer<typeof deliveryCommitSchema>;

/** A file of one commit, against the commit's first parent. */
export const commitFileSchema = z.strictObject({
  path,
  /** The path before, when the file was renamed or copied. */
  oldPath: path.nullable(),
  status: z.enum([...changeStatusSchema.options, "renamed"]),
  additions: count,
  deletions: count,
  binary: z.boolean(),
});
export type CommitFile = z.infer<typeof commitFileSchema>;

export const commitFileContentSchema = z.discriminatedUnion("kind", [
  z.strictObject({
    kind: z.literal("text"),
    /** Null when the commit adds the file. */
    oldContent: z.string().nullable(),
    /** Null when the commit deletes it. */
    newContent: z.string().nullable(),
  }),
  z.strictObject({ kind: z.enum(["not-found", "too-large"]) }),
]);
export type CommitFileContent = z.infer<typeof commitFileContentSchema>;

export const mergeRefusalSchema = z.enum([
  /** The folder is on no branch, and the thread names none. */
  "detached",
  /** The target moved on since the thread's copy was made. */
  "behind",
  /** The target has no history in common with the thread's branch. */
  "unrelated",
  /** The folder has work of its own where the merge would write. */
  "dirty",
  /** The folder is in the middle of a Git operation. */
  "in-progress",
  /** Somebody else changed the thread's branch, or the target while merging. */
  "branch-moved",
  /** The folder is on another branch than the one that was confirmed. */
  "switched",
  /** The target is checked out in another worktree. */
  "checked-out",
  "failed",
]);
export type MergeRefusal = z.infer<typeof mergeRefusalSchema>;

const mergePaths = {
  paths: z.array(path).max(MERGE_PATHS_LISTED),
  morePaths: count,
  /** How many commits the target lacks. */
  newCommits: count,
  /** The files of which the target has newer work that the thread's commits would undo: conflicts were resolved so. */
  undone: z.array(path).max(MERGE_PATHS_LISTED),
};

/** Whether a thread's commits can go into the target branch, and what that would change. */
export const mergeStateSchema = z.discriminatedUnion("state", [
  /** There is no commit yet. */
  z.strictObject({ state: z.literal("none") }),
  /** The target can be moved forward to the commits; the paths are the files that change in the folder. */
  z.strictObject({ state: z.literal("ready"), target: name, ...mergePaths }),
  /** The thread must first be updated from the target; the paths are the files that the thread changed. */
  z.strictObject({ state: z.literal("behind"), target: name, ...mergePaths }),
  /** A run resolves the conflicts of that update; when it ends well, the merge lands by itself. */
  z.strictObject({ state: z.literal("resolving"), target: name, message }),
  z.strictObject({ state: z.literal("merged"), target: name, sha }),
  z.strictObject({ state: z.literal("blocked"), reason: mergeRefusalSchema, target: name.nullable(), message }),
]);
export type MergeState = z.infer<typeof mergeStateSchema>;

export const pushRefusalSchema = z.enum([
  "not-git",
  "no-commits",
  "no-remote",
  /** The person's Git could not sign in by itself; it never asks. */
  "sign-in",
  /** The remote's branch holds commits that are not the thread's. */
  "rejected",
  /** Somebody else changed the thread's branch. */
  "branch-moved",
  "failed",
]);
export type PushRefusal = z.infer<typeof pushRefusalSchema>;

export const pullRequestSchema = z.strictObject({
  repoFullName: name,
  /** Where its head branch lives: the same repository or a fork. */
  headRepoFullName: name,
  headBranch: name,
  baseBranch: name,
  number: z.int().min(1),
  url: z
    .string()
    .max(500)
    .regex(/^https:\/\/github\.com\/[^/\s]+\/[^/\s]+\/pull\/\d+$/, "must be a GitHub pull request URL"),
  title: z.string().max(DELIVERY_LIMITS.pullRequestTitle),
  /** As last read from GitHub. */
  status: z.enum(["open", "closed", "merged"]),
  draft: z.boolean(),
  /** The newest of the thread's commits that it has. */
  headSha: sha.nullable(),
});
export type PullRequest = z.infer<typeof pullRequestSchema>;

/** Where a thread's branch is pushed. */
export const deliveryRemoteSchema = z.strictObject({
  name,
  /** Without credentials. */
  url: z.string().max(2_000),
  /** The repository in which a pull request can open, or null when none can. */
  github: name.nullable(),
  /** The repository that the branch is pushed to: the same one or a fork. */
  githubPush: name.nullable(),
  /** What the last push left there. */
  pushedSha: sha.nullable(),
  /** The branch has commits that no push took there. */
  ahead: z.boolean(),
  /** Why the last push failed, which may have been made by itself; null since one succeeded. */
  refusal: message.nullable(),
});
export type DeliveryRemote = z.infer<typeof deliveryRemoteSchema>;

export const commitRefusalSchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("hook-failed"),
    dir: repoDirSchema,
    /** The hook, as in "pre-commit hook", or "git". */
    blockedBy: z.string().max(100),
    /** Other files could satisfy the hook. */
    fixable: z.boolean(),
    output: z.string().max(DELIVERY_LIMITS.hookOutput),
    /** The run that was queued to fix it. */
    followUpRunId: uuidSchema.nullable(),
  }),
  z.strictObject({ status: z.literal("refused"), dir: repoDirSchema, reason: z.string().max(64), message }),
]);
export type CommitRefusal = z.infer<typeof commitRefusalSchema>;

/** Changes of the copy that a commit left out. */
const skipped = z.array(z.strictObject({ path, reason: exclusionReasonSchema })).max(DELIVERY_LIMITS.skippedFiles);

/** How far the work of a thread in one repository has got. */
export const repoDeliveryStateSchema = z.strictObject({
  dir: repoDirSchema,
  name: z.string().max(255),
  /** The thread's branch in the person's repository; null before the first commit. */
  branch: name.nullable(),
  /** What the thread's copy was made from. */
  baseSha: sha,
  tipSha: sha.nullable(),
  /** Who the commits are by. */
  identity: z.strictObject({ name: author, email: author, source: z.enum(["settings", "profile", "fallback"]) }),
  uncommitted: z.boolean(),
  isCommitting: z.boolean(),
  leftOut: skipped,
  /** Why the last try to commit it came to nothing; null since one succeeded. */
  refusal: commitRefusalSchema.nullable(),
  /** Newest first, as are the pull requests. */
  commits: z.array(deliveryCommitSchema).max(DELIVERY_LIMITS.stateCommits),
  merge: mergeStateSchema,
  /** Null when there is none: the work can then be committed and merged, not pushed. */
  remote: deliveryRemoteSchema.nullable(),
  pullRequests: z.array(pullRequestSchema).max(DELIVERY_LIMITS.pullRequests),
});
export type RepoDeliveryState = z.infer<typeof repoDeliveryStateSchema>;

export const deliveryStateSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("not-materialized") }),
  /** No repository: the changes leave the copy by being applied. */
  z.strictObject({ kind: z.literal("folder"), unapplied: applyCountsSchema.optional() }),
  z.strictObject({
    kind: z.literal("git"),
    repos: z.array(repoDeliveryStateSchema).max(DELIVERY_LIMITS.repositories),
    /** Where changes lie in none of them: they leave the copy by being applied. */
    unapplied: applyCountsSchema.optional(),
  }),
]);
export type DeliveryState = z.infer<typeof deliveryStateSchema>;

export const commitResultSchema = z.discriminatedUnion("status", [
  z.strictObject({ status: z.literal("committed"), dir: repoDirSchema, commit: deliveryCommitSchema, skipped }),
  z.strictObject({ status: z.literal("no-changes"), dir: repoDirSchema, skipped }),
  ...commitRefusalSchema.options,
]);
export type CommitResult = z.infer<typeof commitResultSchema>;

export const mergeResultSchema = z.discriminatedUnion("status", [
  z.strictObject({ status: z.enum(["merged", "already-merged"]), target: name, sha }),
  /** The target had moved on, and a run resolves the conflicts; when it ends well, the merge lands by itself. */
  z.strictObject({ status: z.literal("resolving"), message }),
  z.strictObject({
    status: z.literal("refused"),
    reason: z.enum([...mergeRefusalSchema.options, "no-commits", "update-failed"]),
    message,
    /** For "dirty": the files in the way. */
    paths: z.array(path).max(DELIVERY_LIMITS.obstructions).optional(),
  }),
]);
export type MergeResult = z.infer<typeof mergeResultSchema>;

export const pushResultSchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("pushed"),
    dir: repoDirSchema,
    remote: name,
    branch: name,
    sha,
    /** The push replaced what an earlier one of the same thread had left. */
    forced: z.boolean(),
  }),
  z.strictObject({ status: z.literal("refused"), dir: repoDirSchema, reason: pushRefusalSchema, message }),
]);
export type PushResult = z.infer<typeof pushResultSchema>;

export const pullRequestResultSchema = z.discriminatedUnion("status", [
  z.strictObject({ status: z.enum(["created", "existing"]), dir: repoDirSchema, pullRequest: pullRequestSchema }),
  z.strictObject({
    status: z.literal("refused"),
    dir: repoDirSchema,
    /** "gh" is GitHub's command-line tool; "no-target": no branch for the pull request to go into. */
    reason: z.enum([...pushRefusalSchema.options, "not-github", "gh-missing", "gh-signed-out", "no-target"]),
    message,
  }),
]);
export type PullRequestResult = z.infer<typeof pullRequestResultSchema>;

/** A clean entry of the apply plan, as the person confirmed it. */
export const confirmedApplyEntrySchema = z.strictObject({
  path: workspacePathSchema,
  action: applyActionSchema,
  copyHash: copyHashSchema,
});
export type ConfirmedApplyEntry = z.infer<typeof confirmedApplyEntrySchema>;
/** A file that both changed and of which the person keeps theirs: the thread goes on from that. */
const keptApplyEntrySchema = z.strictObject({ path: workspacePathSchema, action: z.literal("keep") });
export type ApplyRequestEntry = ConfirmedApplyEntry | z.infer<typeof keptApplyEntrySchema>;

export const applyResultSchema = z.strictObject({
  applied: z.array(z.strictObject({ path, action: applyActionSchema })).max(DELIVERY_LIMITS.applyEntries),
  /** Confirmed and not written. "changed": the copy or the folder is no longer what was confirmed. */
  skipped: z
    .array(z.strictObject({ path, reason: z.enum(["changed", "failed"]), message: z.string().max(500) }))
    .max(DELIVERY_LIMITS.applyEntries),
  /** The changes that could not be confirmed, since they were not clean. */
  notApplied: z
    .array(
      z.strictObject({
        path,
        category: z.enum(["already-applied", "conflict", "excluded", "folder-missing", "unverified"]),
      }),
    )
    .max(DELIVERY_LIMITS.applyEntries),
});
export type ApplyResult = z.infer<typeof applyResultSchema>;

const CHECKS_LISTED = 200;
const REVIEW_THREADS_LISTED = 100;

/** What stands between an open pull request and its merge, as GitHub has it now. */
export const pullRequestStatusSchema = z.strictObject({
  state: z.enum(["open", "closed"]),
  merged: z.boolean(),
  /** Null while GitHub works it out. */
  mergeable: z.boolean().nullable(),
  canMerge: z.boolean(),
  /** Empty when nothing is in the way. */
  mergeBlockReason: z.string().max(200),
  checks: z.strictObject({
    passed: count,
    failed: count,
    pending: count,
    /** Those that failed or still run, the failed ones first. */
    open: z
      .array(z.strictObject({ name: z.string().max(255), url: z.string().max(2_000).nullable(), failed: z.boolean() }))
      .max(CHECKS_LISTED),
  }),
  review: z.strictObject({
    decision: z.enum(["APPROVED", "CHANGES_REQUESTED", "REVIEW_REQUIRED"]).nullable(),
    /** The threads that nobody resolved. */
    threads: z
      .array(
        z.strictObject({
          commentId: z.number(),
          excerpt: z.string().max(200),
          author: z.string().max(255).nullable(),
          path: z.string().max(4_096).nullable(),
          line: count.nullable(),
        }),
      )
      .max(REVIEW_THREADS_LISTED),
  }),
});
export type PullRequestStatus = z.infer<typeof pullRequestStatusSchema>;

const thread = z.strictObject({ threadId: uuidSchema });
const repo = thread.extend({ repoDir: repoDirSchema });
const commit = repo.extend({ sha });
const pullRequest = repo.extend({ number: z.int().min(1) });
/** Every repository of the thread, or those that are named. */
const repos = thread.extend({ repoDirs: z.array(repoDirSchema).max(DELIVERY_LIMITS.repositories).optional() });

function results<Result extends z.ZodType>(result: Result) {
  return z.strictObject({ results: z.array(result).max(DELIVERY_LIMITS.repositories) });
}

export const delivery = {
  "delivery.commits": operation(
    repo,
    z.strictObject({ commits: z.array(deliveryCommitSchema).max(DELIVERY_LIMITS.commits) }),
  ),
  "delivery.commitFiles": operation(
    commit,
    z.strictObject({ files: z.array(commitFileSchema).max(DELIVERY_LIMITS.commitFiles) }),
  ),
  "delivery.commitDiff": operation(
    commit.extend({ path: workspacePathSchema.optional(), ignoreWhitespace: z.boolean().optional() }),
    commitDiffPayloadSchema,
  ),
  "delivery.commitFileContent": operation(commit.extend({ path: workspacePathSchema }), commitFileContentSchema),
  "delivery.state": operation(thread, deliveryStateSchema),
  "delivery.commit": operation(repos, results(commitResultSchema)),
  /** With `target` nothing is merged into another branch than the one that the person confirmed. */
  "delivery.merge": operation(repo.extend({ target: name.optional() }), mergeResultSchema),
  "delivery.push": operation(repos, results(pushResultSchema)),
  "delivery.pullRequest": operation(repos.extend({ draft: z.boolean().optional() }), results(pullRequestResultSchema)),
  "delivery.syncPullRequests": operation(thread, z.strictObject({ changed: z.boolean() })),
  "delivery.pullRequestStatus": operation(pullRequest, pullRequestStatusSchema),
  /** Its branch stays. */
  "delivery.closePullRequest": operation(pullRequest, z.strictObject({ closed: z.literal(true) })),
  "delivery.apply": operation(
    thread.extend({
      entries: z
        .array(z.union([confirmedApplyEntrySchema, keptApplyEntrySchema]))
        .min(1)
        .max(DELIVERY_LIMITS.applyEntries),
    }),
    applyResultSchema,
  ),
};
