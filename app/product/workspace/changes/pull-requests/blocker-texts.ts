import type { PullRequestStatus } from "#ipc/delivery.ts";

/** What reviewers still have to do; null when nothing waits for them. */
export function reviewBlock({ review: { decision } }: PullRequestStatus): { label: string; help: string } | null {
  if (decision === "CHANGES_REQUESTED")
    return {
      label: "Changes requested",
      help: "A review still requests changes. Ask the reviewer to review again, or dismiss the review on GitHub.",
    };
  if (decision === "REVIEW_REQUIRED")
    return { label: "Review required", help: "A reviewer needs to approve this PR on GitHub." };
  return null;
}

/** Who opened a review thread, and where. */
export function threadPlace({ author, line, path }: PullRequestStatus["review"]["threads"][number]): string {
  const location = path && line !== null ? `${path}:${line}` : path;
  return [author, location].filter(Boolean).join(" · ");
}
