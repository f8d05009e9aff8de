import type { ResponseDecisions } from "#lib/agent-runs/remaining-attention-need.ts";
import type { Database } from "./database.ts";

/** What became of a thread's pull requests and branches, as far as it settles what a response asked for. */
export function responseDecisions(database: Database, threadId: string): ResponseDecisions {
  return decisionsReader(database)(threadId);
}

/** Reads the decisions of many threads one by one. */
export function decisionsReader({ sqlite }: Database): (threadId: string) => ResponseDecisions {
  // A time at which the application only noticed the decision says nothing about what came first.
  const pullRequests = sqlite.prepare(
    `SELECT pr_url, iif(decided_at_from_github, merged_at, NULL) AS merged_at,
       iif(decided_at_from_github, closed_at, NULL) AS closed_at
     FROM thread_prs WHERE thread_id = ?`,
  );
  const merges = sqlite.prepare("SELECT merged_at FROM thread_branches WHERE thread_id = ? AND merged_at IS NOT NULL");
  return (threadId) => ({
    prDecisions: pullRequests.all(threadId) as ResponseDecisions["prDecisions"],
    projectMergedAt: merges.all(threadId).map((branch) => branch["merged_at"] as string),
  });
}
