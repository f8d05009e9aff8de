import type { SQLInputValue } from "node:sqlite";
import type { DeliveryCommit, PullRequest } from "#ipc/delivery.ts";
import { DELIVERY_LIMITS } from "#ipc/delivery.ts";
import { FORUM_AGENT_SLUGS } from "#shared/forum-agents/roster.ts";
import { replaceRepoCheckpoint } from "../../workspace/copies/repo-checkpoint.ts";
import type { Checkpoint } from "../../workspace/records.ts";
import type { Database } from "../database.ts";
import type { Workspaces } from "../workspaces.ts";
import type {
  CommittedFiles,
  NewCommit,
  PendingMerge,
  SeenPullRequest,
  ThreadBranch,
  ThreadPullRequest,
  ThreadPush,
} from "./delivery-records.ts";
import {
  BRANCH_COLUMNS,
  COMMIT_COLUMNS,
  PULL_REQUEST_COLUMNS,
  toBranch,
  toCommit,
  toPullRequest,
} from "./delivery-records.ts";

type Stores = { database: Database; workspaces: Workspaces };

/** What the copy of one repository counts as its start, after delivery moved it. */
export type MovedStart = { workspaceId: string; checkpoint: Checkpoint };

type AwaitedRun = { threadId: string; repoDir: string; runId: string };

/**
 * What delivery has done to one repository of each thread's folder, and what it still waits for. All of it outlives the
 * controller. Several changes can be made one: `database.atomically` takes them in.
 */
export class Delivery {
  readonly #stores: Stores;
  readonly #sqlite: Database["sqlite"];
  readonly #repoDir: string;

  constructor(stores: Stores, repoDir = "") {
    this.#stores = stores;
    this.#sqlite = stores.database.sqlite;
    this.#repoDir = repoDir;
  }

  /** The same for another repository of the threads' folders; empty for the folder's own. */
  forRepo(repoDir: string): Delivery {
    return repoDir === this.#repoDir ? this : new Delivery(this.#stores, repoDir);
  }

  /** The thread's branches in all repositories, by their folders. */
  branches(threadId: string): ThreadBranch[] {
    return this.#sqlite
      .prepare(`SELECT ${BRANCH_COLUMNS} FROM thread_branches WHERE thread_id = ? ORDER BY repo_dir`)
      .all(threadId)
      .map(toBranch);
  }

  branch(threadId: string): ThreadBranch | null {
    const row = this.#sqlite
      .prepare(`SELECT ${BRANCH_COLUMNS} FROM thread_branches WHERE thread_id = ? AND repo_dir = ?`)
      .get(threadId, this.#repoDir);
    return row ? toBranch(row) : null;
  }

  /** The thread's commits, the newest first, cut to what a reply can hold. */
  commits(threadId: string, limit: number = DELIVERY_LIMITS.commits): DeliveryCommit[] {
    return this.#sqlite
      .prepare(
        `SELECT ${COMMIT_COLUMNS} FROM thread_commits WHERE thread_id = ? AND repo_dir = ?
         ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      )
      .all(threadId, this.#repoDir, limit)
      .map(toCommit);
  }

  ownsCommit(threadId: string, sha: string): boolean {
    const commit = "SELECT 1 FROM thread_commits WHERE thread_id = ? AND repo_dir = ? AND sha = ?";
    return this.#sqlite.prepare(commit).get(threadId, this.#repoDir, sha) !== undefined;
  }

  /** The last push, or null before the first. */
  push(threadId: string): ThreadPush | null {
    const row = this.#sqlite
      .prepare(
        `SELECT branch_name AS branchName, remote, remote_url AS remoteUrl, sha, pushed_at AS pushedAt
         FROM thread_pushes WHERE thread_id = ? AND repo_dir = ?`,
      )
      .get(threadId, this.#repoDir);
    return (row as ThreadPush | undefined) ?? null;
  }

  /** The newest first. */
  pullRequests(threadId: string): ThreadPullRequest[] {
    return this.#sqlite
      .prepare(
        `SELECT ${PULL_REQUEST_COLUMNS} FROM thread_prs WHERE thread_id = ? AND repo_dir = ?
         ORDER BY created_at DESC, rowid DESC`,
      )
      .all(threadId, this.#repoDir)
      .map(toPullRequest);
  }

  /** Those that the thread's agents can reach, of all repositories. Forum specialists are asked about any of the project. */
  reachablePullRequests(threadId: string): ThreadPullRequest[] {
    return this.#sqlite
      .prepare(
        `SELECT ${PULL_REQUEST_COLUMNS} FROM thread_prs
         WHERE thread_id = ?1 OR thread_id IN (
           SELECT id FROM threads WHERE project_id = (
             SELECT project_id FROM threads WHERE id = ?1 AND agent_slug IN (SELECT value FROM json_each(?2))))
         ORDER BY created_at DESC, rowid DESC`,
      )
      .all(threadId, JSON.stringify(FORUM_AGENT_SLUGS))
      .map(toPullRequest);
  }

  /** The runs of all threads after whose end a refused commit is tried again. */
  pendingRecommits(): AwaitedRun[] {
    return this.#awaitedRuns("recommit_run_id");
  }

  /** The runs of all threads that resolve conflicts. */
  pendingMergeResolutions(): AwaitedRun[] {
    return this.#awaitedRuns("merging_run_id");
  }

  /** Gives the thread's branch as it is, or else a new one of this name on the commit that the copy was made from. */
  reserveBranch(threadId: string, branchName: string, baseSha: string): ThreadBranch {
    const now = new Date().toISOString();
    this.#sqlite
      .prepare(
        `INSERT INTO thread_branches (thread_id, repo_dir, branch_name, base_sha, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      )
      .run(threadId, this.#repoDir, branchName, baseSha, now, now);
    return this.#reserved(threadId);
  }

  /** Gives the branch another name, unless it has a commit. */
  renameUncommitted(threadId: string, branchName: string): ThreadBranch {
    this.#change(threadId, { branch_name: branchName }, "tip_sha IS NULL");
    return this.#reserved(threadId);
  }

  /** Has the thread's branch begin anew on this commit, with all that the copy changed. */
  restartBranch(threadId: string, baseSha: string): void {
    this.#change(threadId, {
      base_sha: baseSha,
      tip_sha: null,
      committed_json: "{}",
      merged_sha: null,
      merged_into: null,
      merged_at: null,
    });
  }

  /** Remembers what files looked like of which there was nothing to commit. */
  recordSeen(threadId: string, files: CommittedFiles): void {
    const branch = this.branch(threadId);
    if (branch) this.#change(threadId, { committed_json: withFiles(branch, files) });
  }

  /** Records a commit that is now the branch's tip. The pending merge that it completes is over. */
  recordCommit(threadId: string, commit: NewCommit, files: CommittedFiles): void {
    this.#stores.database.atomically(() => {
      const branch = this.#reserved(threadId);
      this.#change(threadId, {
        tip_sha: commit.sha,
        committed_json: withFiles(branch, files),
        merged_sha: null,
        merged_into: null,
        merged_at: null,
        recommit_attempt: 0,
      });
      if (branch.merging && branch.merging.sha === commit.merged) this.#finishMerging(threadId, commit.merged);
      this.#insertCommit(branch, commit);
    });
  }

  /** Records that the branch and the copy were brought up to date with a newer base. */
  recordBaseUpdate(
    threadId: string,
    { commit, files, baseSha, ...start }: MovedStart & { commit: NewCommit; files: CommittedFiles; baseSha: string },
  ): void {
    this.#stores.database.atomically(() => {
      this.#moveStart(start);
      this.recordCommit(threadId, commit, files);
      this.#change(threadId, { base_sha: baseSha });
    });
  }

  /** Records that such an update left conflicts in the copy, and where the work is to go once they are resolved. */
  recordConflict(
    threadId: string,
    { merging, landingInto, ...start }: MovedStart & { merging: PendingMerge; landingInto: string | null },
  ): void {
    this.#stores.database.atomically(() => {
      this.#moveStart(start);
      this.setMerging(threadId, merging);
      this.setLanding(threadId, landingInto);
    });
  }

  setMerging(threadId: string, { sha, into, paths, runId }: PendingMerge): void {
    this.#change(threadId, {
      merging_sha: sha,
      merging_into: into,
      merging_paths_json: JSON.stringify(paths),
      merging_run_id: runId,
    });
  }

  /** Whether the pending merge waited for this run. It does so no longer. */
  takeMergingRun(threadId: string, runId: string): boolean {
    return this.#change(threadId, { merging_run_id: null }, "merging_run_id = :runId", { runId });
  }

  setRecommit(threadId: string, runId: string, attempt: number): void {
    this.#change(threadId, { recommit_run_id: runId, recommit_attempt: attempt });
  }

  /** How often a refused commit went back to the agent, when the thread waited for this run to commit again; else null. */
  takeRecommit(threadId: string, runId: string): number | null {
    const waited = this.#change(threadId, { recommit_run_id: null }, "recommit_run_id = :runId", { runId });
    return waited ? this.#reserved(threadId).recommitAttempt : null;
  }

  setLanding(threadId: string, target: string | null): void {
    this.#change(threadId, { landing_into: target });
  }

  /** The branch that the thread's work was to go into by itself, for the one who asks first. */
  takeLanding(threadId: string): string | null {
    const target = this.branch(threadId)?.landingInto ?? null;
    if (target !== null) this.setLanding(threadId, null);
    return target;
  }

  /** Records a merge into the target, and that the copy now starts from there where it does. */
  recordMerge(threadId: string, { sha, target, start }: { sha: string; target: string; start?: MovedStart }): void {
    this.#stores.database.atomically(() => {
      if (start) this.#moveStart(start);
      this.#change(threadId, {
        ...(start && { base_sha: start.checkpoint.head }),
        merged_sha: sha,
        merged_into: target,
        merged_at: new Date().toISOString(),
      });
    });
  }

  /**
   * Records that the copy goes on from another commit, with these files: of the branch that all of its work was merged
   * into, or else of the thread's own.
   */
  recordCatchUp(
    threadId: string,
    { files, mergedInto, ...start }: MovedStart & { files: CommittedFiles; mergedInto: string | null },
  ): void {
    this.#stores.database.atomically(() => {
      const branch = this.branch(threadId);
      const sha = start.checkpoint.head;
      this.#moveStart(start);
      if (!branch) return;
      this.recordSeen(threadId, files);
      this.#finishMerging(threadId, sha);
      this.setLanding(threadId, null);
      if (branch.tipSha && mergedInto !== null) this.recordMerge(threadId, { sha, target: mergedInto });
    });
  }

  /** Records what Git says of commits that are not merged: the newest one that the target has of their history. */
  recordUnmerged(threadId: string, baseSha: string): void {
    this.#change(threadId, { base_sha: baseSha, merged_sha: null, merged_into: null, merged_at: null });
  }

  recordPush(threadId: string, { branchName, remote, remoteUrl, sha }: Omit<ThreadPush, "pushedAt">): void {
    this.#sqlite
      .prepare(
        `INSERT OR REPLACE INTO thread_pushes (thread_id, repo_dir, branch_name, remote, remote_url, sha, pushed_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(threadId, this.#repoDir, branchName, remote, remoteUrl, sha, new Date().toISOString());
  }

  /** Records a pull request that was opened, in the place of an earlier one from the same branch. */
  upsertPullRequest(threadId: string, pullRequest: Omit<PullRequest, "status">): void {
    this.#sqlite
      .prepare(
        `INSERT INTO thread_prs (thread_id, repo_dir, repo_full_name, head_repo_full_name, head_branch, base_branch,
           pr_number, pr_url, title, status, draft, head_sha, last_synced_at, created_at, updated_at)
         VALUES (:threadId, :repoDir, :repoFullName, :headRepoFullName, :headBranch, :baseBranch,
           :number, :url, :title, 'open', :draft, :headSha, :now, :now, :now)
         ON CONFLICT DO UPDATE SET head_repo_full_name = excluded.head_repo_full_name,
           base_branch = excluded.base_branch, pr_number = excluded.pr_number, pr_url = excluded.pr_url,
           title = excluded.title, status = 'open', draft = excluded.draft, head_sha = excluded.head_sha,
           merged_at = NULL, closed_at = NULL, decided_at_from_github = 0,
           last_synced_at = excluded.last_synced_at, updated_at = excluded.updated_at`,
      )
      .run({
        ...pullRequest,
        draft: Number(pullRequest.draft),
        threadId,
        repoDir: this.#repoDir,
        now: new Date().toISOString(),
      });
  }

  /**
   * Records what a push brought to the open pull requests from a branch, and has GitHub asked again about them. Letter case
   * does not count in `headRepoFullName`.
   */
  recordPushedHead(threadId: string, headRepoFullName: string, headBranch: string, headSha: string): void {
    this.#sqlite
      .prepare(
        `UPDATE thread_prs SET head_sha = ?, last_synced_at = NULL WHERE thread_id = ? AND repo_dir = ?
           AND status = 'open' AND head_repo_full_name = ? COLLATE NOCASE AND head_branch = ?`,
      )
      .run(headSha, threadId, this.#repoDir, headRepoFullName, headBranch);
  }

  /** Records what GitHub says of a pull request. False when another one has taken its place meanwhile. */
  syncPullRequest(
    threadId: string,
    { repoFullName, headBranch, number }: Pick<PullRequest, "repoFullName" | "headBranch" | "number">,
    { title, status, draft, headSha, mergedAt, closedAt }: SeenPullRequest,
  ): boolean {
    const decidedAt = { open: null, merged: mergedAt, closed: closedAt }[status];
    // Each right-hand side reads the row as it was. A time that was only noticed here is kept until GitHub tells its own.
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE thread_prs SET title = :title, status = :status, draft = :draft, head_sha = ifnull(:headSha, head_sha),
           decided_at_from_github = CASE
             WHEN :status = 'open' THEN 0
             WHEN :decidedAt IS NOT NULL THEN 1
             WHEN iif(:status = 'merged', merged_at, closed_at) IS NOT NULL THEN decided_at_from_github
             ELSE 0 END,
           merged_at = iif(:status = 'merged', coalesce(:decidedAt, merged_at, :now), NULL),
           closed_at = iif(:status = 'closed', coalesce(:decidedAt, closed_at, :now), NULL),
           last_synced_at = :now, updated_at = :now
         WHERE thread_id = :threadId AND repo_dir = :repoDir AND repo_full_name = :repoFullName
           AND head_branch = :headBranch AND pr_number = :number`,
      )
      .run({
        threadId,
        repoDir: this.#repoDir,
        repoFullName,
        headBranch,
        number,
        title,
        status,
        draft: Number(draft),
        headSha,
        decidedAt,
        now: new Date().toISOString(),
      });
    return changes > 0;
  }

  #reserved(threadId: string): ThreadBranch {
    const branch = this.branch(threadId);
    if (!branch) throw new Error("The thread branch is not reserved.");
    return branch;
  }

  /** Leaves out those that failed until somebody sends them again. */
  #awaitedRuns(column: "recommit_run_id" | "merging_run_id"): AwaitedRun[] {
    return this.#sqlite
      .prepare(
        `SELECT thread_id AS threadId, repo_dir AS repoDir, ${column} AS runId FROM thread_branches
         WHERE ${column} IS NOT NULL AND NOT EXISTS (
           SELECT 1 FROM runs WHERE id = ${column} AND status IN ('error', 'cancelled')
             AND NOT EXISTS (SELECT 1 FROM runs AS again WHERE again.replaces = runs.id))
         ORDER BY thread_id, repo_dir`,
      )
      .all() as AwaitedRun[];
  }

  /** Sets columns of the thread's branch while the condition holds, and tells whether it did. */
  #change(
    threadId: string,
    values: Record<string, SQLInputValue>,
    condition = "TRUE",
    params: Record<string, SQLInputValue> = {},
  ): boolean {
    const assignments = Object.keys(values).map((column) => `${column} = :${column}`);
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE thread_branches SET ${assignments.join(", ")}, updated_at = :now
         WHERE thread_id = :threadId AND repo_dir = :repoDir AND ${condition}`,
      )
      .run({ ...values, ...params, threadId, repoDir: this.#repoDir, now: new Date().toISOString() });
    return changes > 0;
  }

  #finishMerging(threadId: string, baseSha: string): void {
    this.#change(threadId, {
      base_sha: baseSha,
      merging_sha: null,
      merging_into: null,
      merging_paths_json: "[]",
      merging_run_id: null,
    });
  }

  #insertCommit({ threadId, branchName }: ThreadBranch, commit: NewCommit): void {
    const { sha, parent, message, files, additions, deletions, runId, author } = commit;
    this.#sqlite
      .prepare(
        `INSERT INTO thread_commits (thread_id, repo_dir, sha, short_sha, run_id, message, branch_name, parent_sha,
           author_name, author_email, files_changed, additions, deletions, files_json, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      )
      .run(
        threadId,
        this.#repoDir,
        sha,
        sha.slice(0, 7),
        runId,
        message,
        branchName,
        parent,
        author.name,
        author.email,
        files.length,
        additions,
        deletions,
        JSON.stringify(files),
        new Date().toISOString(),
      );
  }

  #moveStart({ workspaceId, checkpoint }: MovedStart): void {
    this.#stores.workspaces.moveStart(workspaceId, (whole) => replaceRepoCheckpoint(whole, this.#repoDir, checkpoint));
  }
}

function withFiles({ committed }: ThreadBranch, files: CommittedFiles): string {
  return JSON.stringify({ ...committed, ...files });
}
