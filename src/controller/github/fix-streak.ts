import type { PullRequestKey } from "../storage/github-watch.ts";
import type { Run } from "../storage/runs/run.ts";
import type { FollowUpContext } from "./run-context.ts";
import { parseFollowUpContext } from "./run-context.ts";

/** So many commits in a row may be repaired by themselves while none of them passes its checks. */
export const UNATTENDED_FIX_CAP = 10;

/** What went on by itself about the checks of a pull request since they passed, or the person wrote in the thread. */
export type FixStreak = {
  /** How many commits were to be repaired. */
  count: number;
  newest: { runId: string; context: FollowUpContext } | null;
};

/** Takes the thread's main runs with the newest first. */
export function summarizeFixStreak(
  runs: Iterable<Pick<Run, "id" | "githubContext" | "promptOrigin">>,
  { number, repoFullName }: PullRequestKey,
): FixStreak {
  const failing = new Set<string>();
  let newest: FixStreak["newest"] = null;
  for (const { githubContext, id: runId, promptOrigin } of runs) {
    if (promptOrigin === "manual") break;
    const context = parseFollowUpContext(githubContext);
    const isAboutChecks = context?.wake.failingHeadSha && context.prNumber === number;
    if (!isAboutChecks || context.repoFullName !== repoFullName) continue;
    if (context.wake.passedSince) break;
    newest ??= { runId, context };
    failing.add(context.wake.failingHeadSha!);
  }
  return { count: failing.size, newest };
}
