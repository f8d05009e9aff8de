import type { SQLOutputValue } from "node:sqlite";
import { z } from "zod";
import type { DeliveryCommit, PullRequest } from "#ipc/delivery.ts";
import { DELIVERY_LIMITS } from "#ipc/delivery.ts";
import type { Identity } from "#lib/auth/commit-identity.ts";
import { cutText } from "#shared/cut-text.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";

type Row = Record<string, SQLOutputValue>;

/** By path in the repository, what the file looked like when it was last committed or seen; null for none. */
export type CommittedFiles = Readonly<Record<string, string | null>>;

/** A merge from the thread's base whose conflicts lie in the copy. */
export type PendingMerge = {
  /** The commit that is merged in. */
  sha: string;
  /** The branch it was taken from. */
  into: string;
  /** The files with conflicts, by path in the repository. */
  paths: string[];
  /** The run that resolves them, until its end was taken note of. */
  runId: string | null;
};

/** A thread's branch in one repository of the person's. */
export type ThreadBranch = {
  threadId: string;
  repoDir: string;
  branchName: string;
  /** The commit that the thread's work sits on. */
  baseSha: string;
  /** Null before the first commit. */
  tipSha: string | null;
  committed: CommittedFiles;
  /** The last merge, until the thread commits again. */
  mergedSha: string | null;
  mergedInto: string | null;
  mergedAt: string | null;
  /** The run that repairs what a commit hook refused; when it ends well, the thread commits again. */
  recommitRunId: string | null;
  recommitAttempt: number;
  merging: PendingMerge | null;
  /** The branch that the work goes into by itself once it is committed. */
  landingInto: string | null;
};

/** A commit that was made on a thread's branch. */
export type NewCommit = {
  sha: string;
  /** The first one. */
  parent: string;
  /** The second one, of a merge. */
  merged: string | null;
  message: string;
  files: DeliveryCommit["files"];
  additions: number;
  deletions: number;
  /** Null for a commit that updated the branch from its base. */
  runId: string | null;
  author: Identity;
};

/** What a push left on a remote. */
export type ThreadPush = {
  branchName: string;
  remote: string;
  remoteUrl: string;
  sha: string;
  pushedAt: string;
};

export type ThreadPullRequest = PullRequest & {
  mergedAt: string | null;
  closedAt: string | null;
  /** Null when GitHub is to be asked again. */
  lastSyncedAt: string | null;
  createdAt: string;
};

/** A pull request as GitHub has it now. */
export type SeenPullRequest = Pick<PullRequest, "title" | "status" | "draft" | "headSha"> & {
  /** As GitHub tells them. */
  mergedAt: string | null;
  closedAt: string | null;
};

const committedSchema = z.record(z.string(), z.string().nullable()).catch({});
const pathsSchema = z.array(z.string()).catch([]);
const count = z.int().min(0);
const filesSchema = z
  .array(
    z.object({
      path: z.string(),
      status: z.enum(["added", "modified", "deleted"]),
      additions: count,
      deletions: count,
    }),
  )
  .catch([]);

export const BRANCH_COLUMNS = `thread_id AS threadId, repo_dir AS repoDir, branch_name AS branchName,
  base_sha AS baseSha, tip_sha AS tipSha, committed_json AS committed,
  merged_sha AS mergedSha, merged_into AS mergedInto, merged_at AS mergedAt,
  recommit_run_id AS recommitRunId, recommit_attempt AS recommitAttempt, landing_into AS landingInto,
  merging_sha AS mergingSha, merging_into AS mergingInto, merging_paths_json AS mergingPaths,
  merging_run_id AS mergingRunId`;

export function toBranch(row: Row): ThreadBranch {
  const { committed, mergingSha, mergingInto, mergingPaths, mergingRunId, ...branch } = row;
  return {
    ...branch,
    committed: committedSchema.parse(JSON.parse(committed as string)),
    merging: mergingSha
      ? {
          sha: mergingSha,
          into: mergingInto ?? "",
          paths: pathsSchema.parse(JSON.parse(mergingPaths as string)),
          runId: mergingRunId,
        }
      : null,
  } as ThreadBranch;
}

export const COMMIT_COLUMNS = `sha, short_sha AS shortSha, message, branch_name AS branchName, parent_sha AS parentSha,
  run_id AS runId, author_name AS authorName, author_email AS authorEmail, files_changed AS filesChanged,
  additions, deletions, files_json AS files, created_at AS createdAt`;

/** Cut to what a reply to a window can hold. The counts stay whole. */
export function toCommit(row: Row): DeliveryCommit {
  const text = (column: string, length: number) => cutText(row[column] as string, length);
  return {
    ...row,
    message: text("message", DELIVERY_LIMITS.commitMessage),
    authorName: text("authorName", DELIVERY_LIMITS.author),
    authorEmail: text("authorEmail", DELIVERY_LIMITS.author),
    files: filesSchema
      .parse(JSON.parse(row["files"] as string))
      .filter(({ path }) => path.length <= WORKSPACE_PATH_MAX)
      .slice(0, DELIVERY_LIMITS.commitFiles),
  } as DeliveryCommit;
}

export const PULL_REQUEST_COLUMNS = `repo_full_name AS repoFullName, head_repo_full_name AS headRepoFullName,
  head_branch AS headBranch, base_branch AS baseBranch, pr_number AS number, pr_url AS url, title, status, draft,
  head_sha AS headSha, merged_at AS mergedAt, closed_at AS closedAt, last_synced_at AS lastSyncedAt,
  created_at AS createdAt`;

export function toPullRequest(row: Row): ThreadPullRequest {
  return { ...row, draft: row["draft"] === 1 } as ThreadPullRequest;
}
