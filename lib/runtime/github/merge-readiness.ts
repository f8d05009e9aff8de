import { BLOCKING_CONCLUSIONS } from "./conclusions.ts";

export type Check = {
  name: string;
  /** "completed", or how far it is. */
  status: string;
  conclusion: string | null;
  source: "check_run" | "status";
  url: string | null;
};

export type CheckSummary = {
  total: number;
  passed: number;
  failed: number;
  pending: number;
  /** How many more there are than GitHub gives at once. */
  unread: number;
  runs: Check[];
};

/** From the best to the worst. */
const OUTCOMES = ["passed", "other", "pending", "failed"] as const;

/** Counts the checks of a commit. Of those with one name the worst counts, and of equal ones the last. */
export function summarizeChecks(checks: readonly Check[], unread = 0): CheckSummary {
  const byName = new Map<string, Check>();
  for (const check of checks) {
    const known = byName.get(check.name);
    if (!known || badness(check) >= badness(known)) byName.set(check.name, check);
  }
  const runs = [...byName.values()];
  const count = (outcome: (typeof OUTCOMES)[number]) => runs.filter((run) => outcomeOf(run) === outcome).length;
  return {
    total: runs.length,
    passed: count("passed"),
    failed: count("failed"),
    pending: count("pending"),
    unread,
    runs,
  };
}

export type MergeState = {
  state: "open" | "closed";
  merged: boolean;
  /** Null while GitHub finds out. */
  mergeable: boolean | null;
  mergeableState: string | null;
};

/** What GitHub may call a pull request without conflicts that it will not merge yet. */
const BLOCKING_STATES: Readonly<Record<string, string>> = {
  blocked: "Blocked by branch protection",
  draft: "Still a draft",
  behind: "Behind its base branch",
};

/** Whether a pull request can be merged, and what keeps it from that. */
export function mergeReadiness(pull: MergeState & { checks: Omit<CheckSummary, "runs"> }): {
  canMerge: boolean;
  mergeBlockReason: string;
} {
  const mergeBlockReason = blockReason(pull);
  return { canMerge: !mergeBlockReason, mergeBlockReason };
}

function blockReason({ state, merged, mergeable, mergeableState, checks }: Parameters<typeof mergeReadiness>[0]) {
  if (merged) return "Already merged";
  if (state !== "open") return "PR is closed";
  if (mergeable === false) return "Merge conflicts";
  if (mergeable === null) return "Mergeability pending";
  if (checks.failed > 0) return `${checks.failed} check${checks.failed > 1 ? "s" : ""} failed`;
  if (checks.pending > 0) return "Checks still running";
  if (checks.unread > 0) return "Not all checks could be read";
  return (mergeableState && BLOCKING_STATES[mergeableState]) || "";
}

export function outcomeOf({ status, conclusion }: Check): (typeof OUTCOMES)[number] {
  if (status !== "completed") return "pending";
  if (BLOCKING_CONCLUSIONS.includes(conclusion)) return "failed";
  return conclusion === "success" || conclusion === "skipped" ? "passed" : "other";
}

function badness(check: Check): number {
  return OUTCOMES.indexOf(outcomeOf(check));
}
