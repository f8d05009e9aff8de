import { PhCheckCircle, PhCircleNotch, PhGitMerge, PhGitPullRequest, PhWarning } from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { Tone } from "#kit/tones.ts";
import { prStatusTone, runStatusTone } from "../../shell/base/status/status-tones.ts";

/** What the host of a pull request says of it. */
export type PullRequestChecks = {
  canMerge: boolean;
  /** Null while it is being worked out. */
  mergeable?: boolean | null;
  checks: { failed: number; pending: number };
  review?: { decision?: string | null } | undefined;
  /** Empty when nothing is in the way. */
  mergeBlockReason: string;
};

export type PullRequestReading = {
  prStatus: "open" | "closed" | "merged";
  mergeRetry?: "retrying" | "resolving" | "waiting" | "blocked" | undefined;
  /** The thread has commits that it lacks. */
  needsUpdate: boolean;
  loading: boolean;
  status: PullRequestChecks | null;
  error: boolean;
};

export type PullRequestDisplay = {
  label: string;
  shortLabel: string;
  icon: Component;
  tone: Tone;
  /** Something is under way. */
  spinning: boolean;
};

const REVIEWS: Record<string, string> = {
  CHANGES_REQUESTED: "Changes requested",
  REVIEW_REQUIRED: "Review required",
};

const shown = (label: string, shortLabel: string, icon: Component, tone: Tone): PullRequestDisplay => ({
  label,
  shortLabel,
  icon,
  tone,
  spinning: icon === PhCircleNotch,
});

/** Where a pull request stands, in a word. What became of it counts more than what is tried with it. */
export function pullRequestDisplay(reading: PullRequestReading): PullRequestDisplay {
  const { prStatus, mergeRetry, needsUpdate, loading, status, error } = reading;
  const running = runStatusTone("running");
  const waiting = runStatusTone("awaiting");
  if (prStatus === "merged") return shown("Merged", "Merged", PhGitMerge, prStatusTone("merged"));
  if (prStatus === "closed") return shown("Closed", "Closed", PhGitPullRequest, prStatusTone("closed"));
  if (mergeRetry === "retrying") return shown("Retrying merge", "Merging…", PhCircleNotch, running);
  if (mergeRetry === "blocked") return shown("Merge not retried", "Not retried", PhWarning, waiting);
  if (mergeRetry) return shown("Resolving conflicts", "Resolving…", PhCircleNotch, running);
  if (needsUpdate) return shown("Needs update", "Update", PhGitPullRequest, prStatusTone("open", true));
  if (loading) return shown("Being checked", "Checking…", PhCircleNotch, running);
  if (!status) return shown("Open", "Open", PhGitPullRequest, error ? "neutral" : prStatusTone("open"));
  if (status.canMerge) return shown("Ready to merge", "Ready", PhCheckCircle, prStatusTone("open"));
  if (status.checks.failed > 0 || status.mergeable === false) {
    return shown("Needs attention", "Attention", PhWarning, runStatusTone("failed"));
  }
  if (status.checks.pending > 0 || status.mergeable == null) {
    return shown("Being checked", "Checking…", PhCircleNotch, running);
  }
  const review = REVIEWS[status.review?.decision ?? ""];
  return review ? shown(review, review, PhWarning, waiting) : shown("Not ready", "Not ready", PhWarning, waiting);
}

/** Whether a pull request can be merged, with what is in the way. */
export function mergeabilityBadge({ canMerge, mergeable, mergeBlockReason }: PullRequestChecks): {
  label: string;
  variant: Tone;
  title?: string;
} {
  if (canMerge) return { label: "Mergeable", variant: prStatusTone("open") };
  const title = mergeBlockReason && { title: mergeBlockReason };
  if (mergeable === false) return { label: "Not mergeable", variant: "danger", ...title };
  if (mergeable == null) return { label: "Checking mergeability", variant: "neutral", ...title };
  return { label: "Not ready", variant: "attention", ...title };
}
