import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";
import { PROJECTS_WITHOUT_FOLDER } from "./projects.ts";

/** A pull request as GitHub names it: the repository as "owner/name", and the number there. */
export type PullRequestKey = { repoFullName: string; number: number };

/** How far what happened on a pull request was handled. */
export type WatchMarks = {
  /** The highest id of a review, and of a review comment. */
  reviewMark: number;
  commentMark: number;
  /** When the last of them appeared, by GitHub's clock, in milliseconds since the epoch. */
  handledUntil: number;
  /** The commit whose failing checks were handled. */
  ciHandledSha: string | null;
};

/** What a pull request looked like when all of it was handled; null has the next look read it whole. */
export type WatchState = { fingerprint: string | null; marks: WatchMarks };

export type WatchedPullRequest = {
  threadId: string;
  /** The repository's folder in that of the thread's project; empty for the project's own. */
  repoDir: string;
  headBranch: string;
  key: PullRequestKey;
  /** Null before the first look, which only sets the marks. */
  watch: WatchState | null;
};

/** Something that was written on GitHub in the person's name. */
export type PostedComment = {
  kind: "review_comment" | "issue_comment" | "review";
  id: number;
  key: PullRequestKey;
  threadId: string;
  runId: string | null;
};

/** What the watch over pull requests remembers from one look to the next, and across restarts. */
export class GithubWatchStore {
  // `updated_at` holds until when reviewers' words were handled: a row is updated by that.
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /**
   * The open pull requests of threads with a copy that are not archived, the oldest first. What is written while their
   * project is removed is looked at once it is back: until then nobody could answer.
   */
  watched(): WatchedPullRequest[] {
    return this.#sqlite
      .prepare(
        `SELECT pr.thread_id AS threadId, pr.repo_dir AS repoDir, pr.head_branch AS headBranch,
           pr.repo_full_name AS repoFullName, pr.pr_number AS number, watch.baselined, watch.fingerprint,
           watch.review_mark AS reviewMark, watch.comment_mark AS commentMark, watch.ci_handled_sha AS ciHandledSha,
           watch.updated_at AS handledUntil
         FROM thread_prs AS pr
         JOIN threads ON threads.id = pr.thread_id AND threads.archived_at IS NULL AND threads.place = 'sandbox'
         LEFT JOIN github_pr_watch AS watch ON watch.thread_id = pr.thread_id AND watch.repo_dir = pr.repo_dir
           AND watch.repo_full_name = pr.repo_full_name AND watch.pr_number = pr.pr_number
         WHERE pr.status = 'open' AND threads.project_id NOT IN (${PROJECTS_WITHOUT_FOLDER})
           AND threads.project_id NOT IN (SELECT id FROM projects WHERE removed_at IS NOT NULL)
         ORDER BY pr.created_at, pr.rowid`,
      )
      .all()
      .map((row) => {
        const { threadId, repoDir, headBranch, repoFullName, number, baselined, fingerprint, ...marks } = row;
        const handledUntil = Date.parse(marks["handledUntil"] as string);
        const watch = baselined === null ? null : { fingerprint, marks: { ...marks, handledUntil } };
        return { threadId, repoDir, headBranch, key: { repoFullName, number }, watch } as WatchedPullRequest;
      });
  }

  /** How many pull requests of the thread are open. */
  openCount(threadId: string): number {
    const count = "SELECT count(*) AS count FROM thread_prs WHERE thread_id = ? AND status = 'open'";
    return this.#sqlite.prepare(count).get(threadId)!["count"] as number;
  }

  save(
    { threadId, repoDir, key }: WatchedPullRequest,
    { fingerprint, marks: { handledUntil, ...marks } }: WatchState,
  ): void {
    this.#sqlite
      .prepare(
        `INSERT INTO github_pr_watch (thread_id, repo_dir, repo_full_name, pr_number, fingerprint, review_mark,
           comment_mark, ci_handled_sha, baselined, last_checked_at, updated_at)
         VALUES (:threadId, :repoDir, :repoFullName, :number, :fingerprint, :reviewMark,
           :commentMark, :ciHandledSha, 1, :now, :handledUntil)
         ON CONFLICT DO UPDATE SET fingerprint = excluded.fingerprint, review_mark = excluded.review_mark,
           comment_mark = excluded.comment_mark, ci_handled_sha = excluded.ci_handled_sha, baselined = 1,
           last_checked_at = excluded.last_checked_at, updated_at = excluded.updated_at`,
      )
      .run({
        threadId,
        repoDir,
        ...key,
        fingerprint,
        ...marks,
        handledUntil: new Date(handledUntil).toISOString(),
        now: new Date().toISOString(),
      });
  }

  /** GitHub was asked, and nothing had changed. */
  touch({ threadId, repoDir, key }: WatchedPullRequest): void {
    this.#sqlite
      .prepare(
        `UPDATE github_pr_watch SET last_checked_at = ?
         WHERE thread_id = ? AND repo_dir = ? AND repo_full_name = ? AND pr_number = ?`,
      )
      .run(new Date().toISOString(), threadId, repoDir, key.repoFullName, key.number);
  }

  recordPosted({ kind, id, key, threadId, runId }: PostedComment): void {
    this.#sqlite
      .prepare(
        `INSERT INTO github_posted_comments (kind, comment_id, repo_full_name, pr_number, thread_id, run_id, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      )
      .run(kind, id, key.repoFullName, key.number, threadId, runId, new Date().toISOString());
  }

  /** What was written on a pull request in the person's name, each as "kind:id". */
  posted({ repoFullName, number }: PullRequestKey): ReadonlySet<string> {
    const rows = this.#sqlite
      .prepare(
        `SELECT kind || ':' || comment_id AS item FROM github_posted_comments
         WHERE repo_full_name = ? COLLATE NOCASE AND pr_number = ?`,
      )
      .all(repoFullName, number);
    return new Set(rows.map(({ item }) => item as string));
  }
}
