/*
 * One query gathers, for each repository branch with a recorded tip in the chosen threads, its
 * commit totals and at most one pull request. The rows then become states of delivery, grouped by
 * thread. A thread without such a branch has no entry in the map.
 */
import type { SQLInputValue } from "node:sqlite";
import type { DeliveredRepo } from "#ipc/threads.ts";
import type { Database } from "../database.ts";

/**
 * Refers to the alias branch of the query below. The comparison yields 1 for open, so an open pull
 * request wins over a later closed one; rowid settles equal times.
 */
const NEWEST_PULL = `
  SELECT rowid FROM thread_prs WHERE thread_id = branch.thread_id AND repo_dir = branch.repo_dir
  ORDER BY status = 'open' DESC, created_at DESC, rowid DESC LIMIT 1`;

/** What the threads that meet the condition committed and brought home, by thread and repository. */
export function selectDeliveredWork(
  { sqlite }: Database,
  condition: string,
  ...values: SQLInputValue[]
): Map<string, DeliveredRepo[]> {
  // The left joins keep a branch without commits, whose totals are 0 and whose startsAtOwn is
  // null. The pull request adds one row at most, so it cannot multiply the sums.
  const rows = sqlite
    .prepare(
      `SELECT branch.thread_id AS threadId, branch.tip_sha AS tip, branch.merged_at AS mergedAt,
         count(done.sha) AS commitCount, total(done.files_changed) AS filesChanged,
         total(done.additions) AS additions, total(done.deletions) AS deletions,
         max(done.sha = branch.base_sha) AS startsAtOwn,
         pull.status, pull.pr_number AS number, pull.pr_url AS url, pull.head_sha AS head
       FROM thread_branches AS branch
       LEFT JOIN thread_commits AS done ON done.thread_id = branch.thread_id AND done.repo_dir = branch.repo_dir
       LEFT JOIN thread_prs AS pull ON pull.rowid = (${NEWEST_PULL})
       WHERE branch.tip_sha IS NOT NULL AND branch.thread_id IN (SELECT id FROM threads WHERE ${condition})
       GROUP BY branch.thread_id, branch.repo_dir ORDER BY branch.thread_id, branch.repo_dir`,
    )
    .all(...values);
  const delivered = rows.map((row) => {
    const { additions, commitCount, deletions, filesChanged, head, mergedAt, number, startsAtOwn, status, tip, url } =
      row;
    // Once work is merged, the thread goes on from its own commit.
    const mergedToProject = mergedAt !== null || startsAtOwn === 1;
    // Without a pull request, newer commits are assumed when the branch's base is one of its own
    // commits and merged_at is null.
    const repo = {
      commitCount,
      filesChanged,
      additions,
      deletions,
      mergedToProject,
      hasNewerCommits: status === null ? mergedToProject && mergedAt === null : head !== tip,
      pullRequest: status === null ? null : { status, number, url },
    } as DeliveredRepo;
    return { threadId: row["threadId"] as string, repo };
  });
  const byThread = Map.groupBy(delivered, ({ threadId }) => threadId);
  return new Map([...byThread].map(([threadId, repos]) => [threadId, repos.map(({ repo }) => repo)]));
}
